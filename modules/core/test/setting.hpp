#pragma once

#include <cstdlib>
#include <string>

namespace kx::test {

// Sets a variable of the environment for the duration of a scope.
class Setting {
public:
    Setting(const char* name, const std::string& value) : name_(name) { setenv(name, value.c_str(), 1); }
    ~Setting() { unsetenv(name_); }

private:
    const char* name_;
};

}  // namespace kx::test
