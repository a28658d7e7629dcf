#pragma once

namespace nyxsdk_cm_infra
{

class KFile;

// The version that a file of the native format names, such as 7000, also when nothing here can read it. 0 for
// other files.

int GetNyxFileVersion(const char* fileName);
/// Leaves the stream open, at its beginning.
int GetNyxFileVersion(KFile& stream);

} // namespace nyxsdk_cm_infra
