#include "core/log.h"
#include "oslib/user.h"
#include <cstdarg>

constinit CLogFile apiLog{"VOD2Avudad-Api.log"}, errorLog{"VOD2Avudad-Error.log"},
    boardIoLog{"VOD2Avudad-BoardIO.log"}, displayLog{"VOD2Avudad-DirectX.log"};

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
    if (const std::time_t now = std::time(nullptr); now != log.lastTime) {
        std::tm utc{};
        char time[32];
        std::strftime(time, sizeof time, "%d/%m/%Y, %H:%M:%S", ::gmtime_r(&now, &utc));
        std::fprintf(log.file, "%s\n", time);
        log.lastTime = now;
    }
    std::fprintf(log.file, "%s\n", line);
    std::fflush(log.file);
}
