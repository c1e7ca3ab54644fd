// Messages by their level, to the platform's log and the standard streams.
#include "kestrix2/core/logging.hpp"

#include <atomic>
#include <cstdio>
#include <string>

#include "core/src/system/singleton.hpp"
#include "core/src/system/system.hpp"
#include "kestrix2/core/configuration.hpp"
#include "kestrix2/core/tls.hpp"
#include "kestrix2/core/version.hpp"

namespace kx::utils::logging {

namespace {

// Keeps one log level for the process and writes messages as lines. The level is an atomic in a
// singleton, so the environment is read once, when the level is first asked for or set. The writer
// does not consult that level: it turns away only values outside the range of levels, so a message
// too detailed for the current level has to be held back before the call.
LogLevel levelFromEnvironment() {
    static constexpr struct {
        const char* word;
        LogLevel level;
    } words[] = {
        {"0", LogLevel::Disabled},        {"OFF", LogLevel::Disabled},      {"off", LogLevel::Disabled},
        {"DISABLED", LogLevel::Disabled}, {"disabled", LogLevel::Disabled}, {"FATAL", LogLevel::Fatal},
        {"fatal", LogLevel::Fatal},       {"ERROR", LogLevel::Error},       {"error", LogLevel::Error},
        {"WARNING", LogLevel::Warning},   {"warning", LogLevel::Warning},   {"WARNINGS", LogLevel::Warning},
        {"warnings", LogLevel::Warning},  {"WARN", LogLevel::Warning},      {"warn", LogLevel::Warning},
        {"INFO", LogLevel::Info},         {"info", LogLevel::Info},         {"DEBUG", LogLevel::Debug},
        {"debug", LogLevel::Debug},       {"VERBOSE", LogLevel::Verbose},   {"verbose", LogLevel::Verbose},
    };
    const std::string value = getConfigurationParameterString("KESTRIX_LOG_LEVEL", "WARNING");
    for (const auto& w : words)
        if (value == w.word) return w.level;
    // The words are compared exactly, so a mixed-case "Warning" ends up here and gives Info, which
    // lets more through than the default word WARNING.
    std::fprintf(stderr, "ERROR: Unexpected logging level value: %s\n", value.c_str());
    return LogLevel::Info;
}

struct Level {
    std::atomic<LogLevel> value{levelFromEnvironment()};
};
std::atomic<LogLevel>& currentLevel() { return lazySingleton<Level>().value; }

}  // namespace

LogLevel getLogLevel() { return currentLevel(); }
// The exchange returns the old level in the same atomic step, so a caller can restore it later.
LogLevel setLogLevel(LogLevel level) { return currentLevel().exchange(level); }

void internal::writeLogMessage(LogLevel level, const char* message) {
    static constexpr const char* prefixes[] = {"", "[FATAL:", "[ERROR:", "[ WARN:", "[ INFO:", "[DEBUG:", ""};
    // What passes is 1 to 6, which are valid indices of the seven prefixes.
    if (level <= LogLevel::Disabled || level > LogLevel::Verbose) return;
    const int number = static_cast<int>(level);
    std::string line = prefixes[number];
    // Verbose has an empty prefix, so its lines carry no thread number either.
    if (!line.empty()) line += std::to_string(getThreadID()) + "] ";
    line.append(message).append("\n");

    // The platform's priorities fall from 7, fatal, to 2, verbose.
    writePlatformLog(8 - number, "Kestrix/" KX_VERSION, line.c_str());
    std::fputs(line.c_str(), level <= LogLevel::Warning ? stderr : stdout);
    if (level <= LogLevel::Warning) std::fflush(stderr);
}

}  // namespace kx::utils::logging
