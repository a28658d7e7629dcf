#pragma once

#include "nyxfilesdk/base/error_record.h"
#include "nyxfilesdk/documents/collection.h"

#include <vector>

namespace nyxsdk_cm_infra
{

class KNamePlaces;
class KNyxDocumentInfo;
class KNyxTakeInfo;

/// A collection that owns its members: they end with it. Scenes and libraries are documents. A document may
/// be a member of another one, but not of itself or of what it holds.
class NYXSDK_API KNyxDocument : public KNyxCollection
{
    NYX_OBJECT_CLASS(KNyxDocument, KNyxCollection)

public:
    enum EError {
        eNoError = -1,
        eTakeError,
        eObjectIsNull,
        eObjectIsAlreadyOwned,
        eObjectIsNotOwned,
        eNoPeripheral,
        eContentFailed,
    };

    /// Instances and copies have no members.
    KNyxObject* Clone(KNyxObject* container, ECloneType type) const override;
    /// Destroys the document's information and nothing else.
    void Clear() override;

    // Root members are members that the document lists apart.
    void AddRootMember(KNyxObject* member);
    /// Takes the object out of the document, not only off the list.
    void RootRootRemoveMember(KNyxObject* member);
    virtual bool IsRootMember(KNyxObject* object) const;
    int GetRootMemberCount(const KNyxCriteria& criteria = {}) const
    {
        return mRootMembers.GetSrcObjectCount(criteria);
    }
    // Null when the index is out of range.
    KNyxObject* GetRootMember(int index) const { return mRootMembers.GetSrcObject(index); }
    KNyxObject* GetRootMember(const KNyxCriteria& criteria, int index) const
    {
        return mRootMembers.GetSrcObject(criteria, index);
    }

    // The documents around this one. GetDocument gives the next one.
    bool IsARootDocument() const { return !GetDocument(); }
    /// Moves the document into another one; null takes it out.
    void SetDocument(KNyxDocument* parent) override;
    /// The names from the outermost document down to this one: "Library::Chairs".
    KString GetPathToRootDocument() const;
    /// Puts the same documents in front of what the array holds.
    void GetDocumentPathToRootDocument(KArrayTemplate<KNyxDocument*>& path, bool clear);

    /// May be null. The document owns it.
    KNyxDocumentInfo* GetDocumentInfo() const { return mDocumentInfo; }
    /// Takes the information over, also from another document, and destroys the one that was there.
    void SetDocumentInfo(KNyxDocumentInfo* info);

    // The peripheral stores the content of members away and brings it back. It is not owned.
    void SetPeripheral(KNyxPeripheral* peripheral) { mPeripheral = peripheral; }
    KNyxPeripheral* GetPeripheral() override { return mPeripheral; }
    // Both go on after a failure and return how many members' content was moved.
    int UnloadContent();
    int LoadContent();

    // A document refers to another one when it, or something that it holds, was made from an object there;
    // the other one is referenced. Each function replaces what the array holds and returns the count.
    int GetReferencedDocuments(KArrayTemplate<KNyxDocument*>& documents) const;
    int GetReferencingDocuments(KArrayTemplate<KNyxDocument*>& documents) const;
    /// Objects of the other document that something here was made from.
    int GetReferencedObjects(const KNyxDocument* document, KArrayTemplate<KNyxObject*>& objects) const;
    /// Objects of the other document that were made from something here.
    int GetReferencingObjects(const KNyxDocument* document, KArrayTemplate<KNyxObject*>& objects) const;

    // Takes. Each member that can be animated has its own, which these keep in step by name. They go on after
    // a failure and return false when there was one. Keys in the take "Default" are in no native file.

    /// Where the document has an animation stack of that name, the new takes begin with the keys of its first
    /// layer.
    bool CreateTake(const char* name);
    /// An animation stack of that name ends as well, with all its motion.
    bool RemoveTake(const char* name);
    /// The name is kept even when not all members have such a take.
    bool SetCurrentTake(const char* name);
    char* GetCurrentTakeName() { return mCurrentTakeName.Buffer(); }
    const char* GetCurrentTakeName() const { return mCurrentTakeName; }
    /// Replaces what the array holds, and deletes it, by new texts: the names in the order in which they come
    /// up. The array's owner deletes them.
    void FillTakeNameArray(KArrayTemplate<KString*>& names) const;
    /// Null when nothing was set for that take. The information stays when the take is removed.
    KNyxTakeInfo* GetTakeInfo(const KString& name) const;
    /// Keeps a copy, whose spans count for the stack of that name, too. False when no member has such a take.
    bool SetTakeInfo(const KNyxTakeInfo& info);

    /// Gives a video to each texture and to each node with a light that name a file and have none.
    void ConnectVideos();

    KError& GetError() { return mError; }
    EError GetLastErrorID() const { return EError(mError.GetLastErrorID()); }
    const char* GetLastErrorString() const { return mError.GetLastErrorString(); }

    bool ConnecNotify(const KNyxConnectEvent& event) override;

protected:
    KNyxDocument(KNyxSdkManager& manager, const char* name);
    ~KNyxDocument() override;
    /// Copies the peripheral, the name of the current take and the take infos, but neither the document's
    /// name nor its properties.
    KNyxDocument& operator=(const KNyxDocument& other);

    using KNyxCollection::Construct;
    /// Also makes the document's information, from that of the other document if there is one.
    void Construct(const KNyxObject* from) override;
    void Destruct(bool recursive, bool dependents) override;
    bool ConstructProperties(bool forceSet) override;

    /// Whether any member has such a take.
    bool FindTakeName(const KString& name) const;

    KString mCurrentTakeName;
    std::vector<std::unique_ptr<KNyxTakeInfo>> mTakeInfos;

private:
    friend class KNyxDocumentInfo;
    friend class KStacksAsTakes;

    int MoveContent(int (KNyxObject::*move)());
    /// GetTakeInfo for callers that don't change the take's name.
    KNyxTakeInfo* FindTakeInfo(const KString& name) const;

    KNyxProperty mRootMembers;
    mutable std::unique_ptr<KNamePlaces> mTakeInfoPlaces;
    mutable bool mMayRenameTakeInfos = false; // a caller of GetTakeInfo
    KNyxPeripheral* mPeripheral = nullptr;
    KError mError;
    KNyxDocumentInfo* mDocumentInfo = nullptr;
};

} // namespace nyxsdk_cm_infra
