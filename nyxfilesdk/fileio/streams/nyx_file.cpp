/*
 * Holds the few functions for hosts that are not inline, built on KPrintedText and the platform
 * layer.
 */
#include "nyxfilesdk/fileio/streams/nyx_file.h"

#include "nyxfilesdk/fileio/streams/printed_text.h"
#include "nyxfilesdk/platform/file_system.h"

namespace nyxsdk_cm_infra
{

// The arguments cannot be handed on to another variadic function, so the text is printed here and
// written through KFile.
void KNyxFile::Format(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    KPrintedText text(format, arguments);
    va_end(arguments);
    Write(text.Buffer(), text.GetLen());
}

KString KNyxGetApplicationDirectory()
{
    KString folder = ExtractDirectory(platform::GetExecutablePath());
    if (!folder.IsEmpty() && !folder.View().ends_with('/'))
        folder += '/';
    return folder;
}

uint64_t KGetProcessVirtualMemoryAvailSize() { return platform::GetAvailableMemory(); }

} // namespace nyxsdk_cm_infra
