/* Allocation, messages and timing. */
#ifndef ZEPH_REPORT_H
#define ZEPH_REPORT_H

#include <sys/time.h>

#include "veldris/records.h"

#define ZEPH_PRINTF(text, first) __attribute__((format(printf, text, first)))

VELDRIS_BEGIN_C

/* Like malloc, calloc and realloc for n elements, but never NULL: a failure prints a line and a backtrace and ends the
 * process with status 7. */
void* _zeph_malloc(size_t n, size_t size);
void* _zeph_calloc(size_t n, size_t size);
void* _zeph_realloc(void* ptr, size_t n, size_t size);

/* The message level of the process. 0: silent; 1, the default: errors, warnings and statistics; 2: everything. */
extern int _zeph_debug_level;
void zeph_debug_set_level(int level);
int zeph_debug_get_level(void);

/* Append one line with the prefix "[VELDRIS/ML]>> " to ./veldris-ml.out or, failing that, to standard error. */
void _zeph_print_error_msg(const char* format, ...) ZEPH_PRINTF(1, 2);
void _zeph_print_warn_msg(const char* format, ...) ZEPH_PRINTF(1, 2);
void _zeph_print_stat_msg(const char* format, ...) ZEPH_PRINTF(1, 2);
void _zeph_print_iter_msg(const char* format, ...) ZEPH_PRINTF(1, 2); /* level 2 */
/* Appends the text as it is, without prefix or newline; level 2. */
void _zeph_print_debug_msg(const char* format, ...) ZEPH_PRINTF(1, 2);
/* Replaces the log file by an empty one. */
void zeph_log_init(void);

/* Notes the time of day; the seconds that have passed since. */
void start_timing(struct timeval* start);
double get_time_span(const struct timeval* start);

/* At most 16 frames of the calling thread, on standard output. */
void print_trace(void);
/* Logs "Function not implemented." and ends the process with status 7. */
void zeph_not_implemented(void);

VELDRIS_END_C
#endif
