// Reading the environment: every kind of setting has a parser, and all share one road to their errors.
#include "kestrix2/core/configuration.hpp"

#include <charconv>
#include <cstdlib>
#include <optional>
#include <string_view>

#include "kestrix2/core/error.hpp"

namespace kx {

namespace {

// What a text stands for; nothing if it is malformed.
template <class T>
std::optional<T> parse(const std::string& value);

// Only these eight spellings count. Others, such as "yes", "tRUE" or an empty text, are malformed
// and make read() raise an error.
template <>
std::optional<bool> parse(const std::string& value) {
    for (const char* yes : {"1", "True", "true", "TRUE"})
        if (value == yes) return true;
    for (const char* no : {"0", "False", "false", "FALSE"})
        if (value == no) return false;
    return {};
}

// Digits and a unit; no digits are 0.
template <>
std::optional<size_t> parse(const std::string& value) {
    // from_chars leaves this 0 when it finds no digits, so "MB" and an empty text both give 0.
    size_t number = 0;
    const char* const end = value.data() + value.size();
    // No sign or leading space is accepted: "-1" stays whole as the unit and is refused below.
    const auto [digitsEnd, error] = std::from_chars(value.data(), end, number);
    const std::string_view unit(digitsEnd, end - digitsEnd);
    int shift = 0;
    if (unit == "KB" || unit == "Kb" || unit == "kb")
        shift = 10;
    else if (unit == "MB" || unit == "Mb" || unit == "mb")
        shift = 20;
    else if (!unit.empty())
        return {};
    // Tested before the shift, which would silently drop high bits. "64MB" passes and gives 64 <<
    // 20 = 67108864.
    if (error == std::errc::result_out_of_range || number > SIZE_MAX >> shift) return {};
    return number << shift;
}

template <>
std::optional<std::string> parse(const std::string& value) {
    return value;
}

template <>
std::optional<std::vector<std::string>> parse(const std::string& value) {
    std::vector<std::string> paths;
    // Empty parts are skipped: "/a::/b" gives "/a" and "/b". Without a further colon, min() turns
    // npos into the end of the text, which also ends the loop.
    for (size_t start = 0, end; start < value.size(); start = end + 1) {
        end = std::min(value.find(':', start), value.size());
        if (end > start) paths.push_back(value.substr(start, end - start));
    }
    return paths;
}

template <class T>
T read(const std::string& name, const T& defaultValue) {
    const char* const value = std::getenv(name.c_str());
    // Only an unset variable takes the default. One that is set but empty goes to the parser: an
    // error for a bool, 0 for a size, no paths for a list.
    if (!value) return defaultValue;
    const std::optional<T> parsed = parse<T>(value);
    KX_Require(parsed, Error::BadArgument, "Invalid value for parameter " + name + ": " + value);
    return *parsed;
}

}  // namespace

bool utils::getConfigurationParameterBool(const char* name, bool defaultValue) { return read(name, defaultValue); }

size_t utils::getConfigurationParameterSizeT(const char* name, size_t defaultValue) { return read(name, defaultValue); }

std::string utils::getConfigurationParameterString(const char* name, const char* defaultValue) {
    // A std::string cannot be made from a null pointer, so a null default becomes an empty text.
    return read(name, std::string(defaultValue ? defaultValue : ""));
}

std::vector<std::string> utils::getConfigurationParameterPaths(const char* name,
                                                               const std::vector<std::string>& defaultValue) {
    return read(name, defaultValue);
}

}  // namespace kx
