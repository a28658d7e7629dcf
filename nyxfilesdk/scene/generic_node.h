#pragma once

#include "nyxfilesdk/animation/takes/take_node_container.h"

namespace nyxsdk_cm_infra
{

/// An object of a file whose type the library has no class for: a name, properties and takes.
class NYXSDK_API KNyxGenericNode : public KNyxTakeNodeContainer
{
    NYX_OBJECT_CLASS(KNyxGenericNode, KNyxTakeNodeContainer)

public:
    enum EError { eNoError = -1, eError };

    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override;

    KError& GetError() { return mError; }
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

protected:
    KNyxGenericNode(KNyxSdkManager& manager, const char* name);
    KNyxGenericNode& operator=(const KNyxGenericNode& other);

private:
    KError mError;
};

} // namespace nyxsdk_cm_infra
