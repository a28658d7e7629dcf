/*
 * Gives deformers and their parts two separate bases of the same build: an error record, a
 * multi-layer flag and neutral answers to the type queries, which subclasses override. KNyxSkin
 * derives from the first and KNyxCluster from the second, and a cluster belongs to a skin by
 * connection, not by inheritance. The bases share no code of their own, so a change to one usually
 * has to be made in the other as well.
 */
#pragma once

#include "nyxfilesdk/animation/takes/take_node_container.h"
#include "nyxfilesdk/base/error_record.h"

namespace nyxsdk_cm_infra
{

/// Changes the shape of a geometry over time. Deformers hold the data for it; nothing here deforms.
class NYXSDK_API KNyxDeformer : public KNyxTakeNodeContainer
{
    NYX_OBJECT_CLASS(KNyxDeformer, KNyxTakeNodeContainer)

public:
    enum EDeformerType { eUnidentified, eSkin, eVertexCache };
    // eError is 0, its place in the table of one message that the constructor gives to the record;
    // -1 lies outside that table.
    enum EError { eNoError = -1, eError };

    virtual EDeformerType GetDeformerType() const { return eUnidentified; }
    /// Only kept for files.
    void SetMultiLayer(bool multiLayer) { mMultiLayer = multiLayer; }
    bool GetMultiLayer() const { return mMultiLayer; }

    KString GetTypeName() const override { return ""; }
    KStringList GetTypeFlags() const override { return {}; }

    KError& GetError() { return mError; }
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

protected:
    KNyxDeformer(KNyxSdkManager& manager, const char* name);
    // KNyxSkin does not call this but copies the flag in CopySettingsFrom, so a field added here
    // needs a line there.
    KNyxDeformer& operator=(const KNyxDeformer& other) = default;

private:
    KError mError;
    bool mMultiLayer = false;
};

/// A part of a deformer.
class NYXSDK_API KNyxSubDeformer : public KNyxTakeNodeContainer
{
    NYX_OBJECT_CLASS(KNyxSubDeformer, KNyxTakeNodeContainer)

public:
    enum ESubDeformerType { eUnidentified, eCluster };
    enum EError { eNoError = -1, eError };

    virtual ESubDeformerType GetSubDeformerType() const { return eUnidentified; }
    /// Only kept for files.
    void SetMultiLayer(bool multiLayer) { mMultiLayer = multiLayer; }
    bool GetMultiLayer() const { return mMultiLayer; }

    KString GetTypeName() const override { return ""; }
    KStringList GetTypeFlags() const override { return {}; }

    KError& GetError() { return mError; }
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

protected:
    KNyxSubDeformer(KNyxSdkManager& manager, const char* name);
    // KNyxCluster assigns the flag itself too, so a new field must also be copied in its
    // operator=.
    KNyxSubDeformer& operator=(const KNyxSubDeformer& other) = default;

private:
    KError mError;
    bool mMultiLayer = false;
};

} // namespace nyxsdk_cm_infra
