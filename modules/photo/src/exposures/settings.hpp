// Algorithms whose settings storages keep.
#pragma once

#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "kestrix2/core/persistence.hpp"

namespace kx {

// Implements `write` and `read` of an interface from a list of what there is, in this order.
template <class Interface>
class WithSettings : public Interface {
public:
    WithSettings(const WithSettings&) = delete;
    WithSettings& operator=(const WithSettings&) = delete;

    using Interface::write;
    void write(FileStorage& fs) const final {
        this->writeFormat(fs);
        fs << "name" << name_;
        for (const auto& [key, value] : settings_) {
            fs << key;
            std::visit([&](const auto* v) { fs << +*v; }, value);  // a bool as an int
        }
    }
    void read(const FileNode& node) final {
        const FileNode n = node["name"];
        KX_Check(n.isString() && n.string() == name_, "n.isString() && String(n) == name");
        for (const auto& [key, value] : settings_)
            if (const FileNode stored = node[key]; !stored.empty())
                std::visit([&](auto* v) { *v = static_cast<decltype(+*v)>(stored); }, value);
    }

protected:
    using Settings = std::vector<std::pair<const char*, std::variant<int*, float*, bool*>>>;
    WithSettings(const char* name, Settings settings) : name_(name), settings_(std::move(settings)) {}

private:
    const std::string name_;
    const Settings settings_;
};

}  // namespace kx
