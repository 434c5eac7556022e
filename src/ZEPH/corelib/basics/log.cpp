#include "ZEPH/corelib/basics/log.hpp"

#include <cstdarg>
#include <cstdio>
#include <utility>

#include "common/export.hpp"
#include "common/files.hpp"
#include "common/inherited.hpp"

int _zeph_debug_level = 1;

namespace veldris::zeph {
namespace {

constexpr char log_file[] = "./veldris-ml.out";

void append(const char* prefix, const char* format, va_list arguments, const char* suffix) {
    char buffer[BUFSIZ];  // of our own, or else the C library asks for the file's status first, line by line
    const TextFile file(log_file, "a");
    if (file) std::setvbuf(file, buffer, _IOFBF, sizeof buffer);
    std::FILE* const out = file ? file : stderr;
    std::fputs(prefix, out);
    std::vfprintf(out, format, arguments);
    std::fputs(suffix, out);
}

}  // namespace

bool logs(int level) { return (inherited.log_level ? *inherited.log_level : _zeph_debug_level) >= level; }

LogLevel::LogLevel(int level) : outer_(std::exchange(inherited.log_level, level)) {}

LogLevel::~LogLevel() { inherited.log_level = outer_; }

// Variable arguments cannot be handed on, so each printer has these lines.
#define APPEND_ARGUMENTS(level, prefix, suffix)    \
    if (logs(level)) {                             \
        va_list arguments;                         \
        va_start(arguments, format);               \
        append(prefix, format, arguments, suffix); \
        va_end(arguments);                         \
    }
#define APPEND_ERROR() APPEND_ARGUMENTS(1, "[VELDRIS/ML]>> ERROR: ", "\n")

#define PRINTER(name, level, prefix, suffix) \
    void name(const char* format, ...) { APPEND_ARGUMENTS(level, prefix, suffix) }
#define EXPORTED_PRINTER(...) VELDRIS_EXPORT PRINTER(__VA_ARGS__)
#define LINE_PRINTER(inner, exported, level, label)      \
    PRINTER(inner, level, "[VELDRIS/ML]>> " label, "\n") \
    EXPORTED_PRINTER(exported, level, "[VELDRIS/ML]>> " label, "\n")

EXPORTED_PRINTER(_zeph_print_debug_msg, 2, "", "")
LINE_PRINTER(log_error, _zeph_print_error_msg, 1, "ERROR: ")
LINE_PRINTER(log_warning, _zeph_print_warn_msg, 1, "WARNING: ")
LINE_PRINTER(log_statistics, _zeph_print_stat_msg, 1, "")
LINE_PRINTER(log_iteration, _zeph_print_iter_msg, 2, "")

void log_blank_line() { log_statistics("%s", ""); }

void Source::debug(const char* format, ...) const {
    if (!logs(2)) return;
    char prefix[160];
    std::snprintf(prefix, sizeof prefix, "[VELDRIS/ML]>> \t%s: ", source);
    APPEND_ARGUMENTS(2, prefix, "")
}

void clear_log() {
    std::remove(log_file);
    if (!TextFile(log_file, "w")) std::printf("Error while opening file %s", log_file);
}

void give_up(Ending ending, const char* format, ...) {
    APPEND_ERROR()
    stop(ending);
}

void refuse(const char* format, ...) {
    APPEND_ERROR()
    throw Refusal();
}

void refuse(Refusal refusal, const char* format, ...) {
    APPEND_ERROR()
    throw refusal;
}

void not_implemented() { give_up(Ending::not_implemented, "Function not implemented."); }

}  // namespace veldris::zeph

using namespace veldris;

void* _zeph_malloc(size_t n, size_t size) { return checked_malloc(n, size); }
void* _zeph_calloc(size_t n, size_t size) { return checked_calloc(n, size); }
void* _zeph_realloc(void* ptr, size_t n, size_t size) { return checked_realloc(ptr, n, size); }

void zeph_debug_set_level(int level) { _zeph_debug_level = level; }
int zeph_debug_get_level() { return _zeph_debug_level; }
void zeph_log_init() { zeph::clear_log(); }

void start_timing(timeval* start) { gettimeofday(start, nullptr); }

double get_time_span(const timeval* start) {
    timeval now;
    gettimeofday(&now, nullptr);
    return (double(now.tv_sec - start->tv_sec) * 1e6 + double(now.tv_usec - start->tv_usec)) / 1e6;
}

void print_trace() { print_backtrace(); }
void zeph_not_implemented() { zeph::not_implemented(); }
