#include "core/log.h"
#include "oslib/user.h"
#include <cstdarg>

void CLogFile::Open()
{
    if (!file && !oslib::HasMoreRightsThanUser()) file = std::fopen(name, "ae");
}

void WriteTrace(CLogFile &log, const char *format, ...)
{
    if (!log.IsOpen()) return;
    char line[1024];
    std::va_list values;
    va_start(values, format);
    std::vsnprintf(line, sizeof line, format, values);
    va_end(values);
    std::lock_guard lock(log.writing);
    std::fprintf(log.file, "%s\n", line);
    std::fflush(log.file);
}
