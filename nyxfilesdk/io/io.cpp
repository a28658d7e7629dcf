#include "nyxfilesdk/io/io.h"

#include "nyxfilesdk/objects/object_internal.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxIO)

void KNyxIO::GetCurrentVersion(int& major, int& minor, int& revision)
{
    major = 6;
    minor = 1;
    revision = 0;
}

bool KNyxIO::IsAtWork() const { return KNyxObjectInternal::Of(const_cast<KNyxIO&>(*this)).mIsInUse; }

bool KNyxIO::RefuseAtWork()
{
    return IsAtWork() && !Fail(eUnidentifiedError, "It is at work on another file: make a new one");
}

bool KNyxIO::Initialize(const char* fileName)
{
    mFileName = fileName;
    return true;
}

} // namespace nyxsdk_cm_infra
