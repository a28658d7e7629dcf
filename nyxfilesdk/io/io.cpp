#include "nyxfilesdk/io/io.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxIO)

void KNyxIO::GetCurrentVersion(int& major, int& minor, int& revision)
{
    major = 6;
    minor = 1;
    revision = 0;
}

bool KNyxIO::Initialize(const char* fileName)
{
    mFileName = fileName;
    return true;
}

} // namespace nyxsdk_cm_infra
