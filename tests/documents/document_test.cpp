/*
 * Checks a document as the owner of its members, in contrast to a plain collection. Root members
 * are members that are listed a second time, documents nest but may not form a circle, and each
 * document has its own information record and may share a peripheral for its content. Ownership
 * shows in destruction, which takes members and nested documents along. The reference queries
 * follow clones back to the objects they were made from and name the documents holding these.
 */
#include "nyxfilesdk/documents/document.h"
#include "nyxfilesdk/documents/document_info.h"
#include "tests/objects/manager_test.h"
#include "tests/objects/test_peripheral.h"

using namespace nyxsdk_cm_infra;

namespace
{

class Document : public ManagerTest
{
protected:
    KNyxDocument* MakeDocument(const char* name) { return KNyxDocument::Create(mManager, name); }

    KNyxDocument* mDocument = MakeDocument("scene");
};

} // namespace

TEST_F(Document, RootMembersAreMembersListedApart)
{
    KNyxObject* root = Make("root");
    // The leaf is an ordinary member and must never appear among the root members.
    mDocument->AddMember(Make("leaf"));
    mDocument->AddRootMember(root);
    // Adding the root again, either way, and adding null must leave one entry in each list.
    mDocument->AddRootMember(root);
    mDocument->AddRootMember(nullptr);
    mDocument->AddMember(root);
    EXPECT_EQ(SourceNames(*mDocument), "leaf root");
    EXPECT_EQ(mDocument->GetRootMemberCount(), 1);
    EXPECT_EQ(mDocument->GetRootMember(0), root);
    EXPECT_TRUE(mDocument->IsRootMember(root));

    // Takes the object out of both lists in one step.
    mDocument->RootRootRemoveMember(root);
    EXPECT_FALSE(mDocument->IsMember(root) || mDocument->IsRootMember(root));
}

TEST_F(Document, IsFoundBehindManyOtherDestinations)
{
    KNyxObject* shared = Make("shared");
    // Puts a hundred destinations that are no documents in front of the one that is, so the search
    // may not stop at the first ones.
    for (int i = 0; i < 100; ++i)
        Make("user")->ConnectSrcObject(shared);
    EXPECT_EQ(shared->GetDocument(), nullptr);
    mDocument->AddMember(shared);
    EXPECT_EQ(shared->GetDocument(), mDocument);
    EXPECT_EQ(shared->GetScene(), nullptr);
    mDocument->RemoveMember(shared);
    EXPECT_EQ(shared->GetDocument(), nullptr);
}

TEST_F(Document, OwnsItsMembersAndItsInformation)
{
    // The null pointer serves only to choose the overload for the document type. The fixture's
    // document is already included in this count.
    int before = mManager->GetSrcObjectCount((const KNyxDocument*)nullptr);
    KNyxDocument* inner = MakeDocument("inner");
    KNyxDocument* other = MakeDocument("other");
    mDocument->AddMember(inner);
    KNyxObject* shared = Make("shared");
    // Connected to two documents, the object reports the first one as its own.
    shared->ConnectDstObject(mDocument);
    shared->ConnectDstObject(other);
    EXPECT_EQ(shared->GetDocument(), mDocument);

    // Information belongs to one document at a time, and may end by itself.
    KNyxDocumentInfo* info = mDocument->GetDocumentInfo();
    // Handing the record to another document takes it away from the first, so two documents never
    // hold the same one.
    other->SetDocumentInfo(info);
    EXPECT_EQ(mDocument->GetDocumentInfo(), nullptr);
    info->Destroy();
    EXPECT_EQ(other->GetDocumentInfo(), nullptr);
    other->SetDocumentInfo(KNyxDocumentInfo::Create(mManager, ""));
    // Setting the record it already has must not destroy it on the way.
    other->SetDocumentInfo(other->GetDocumentInfo());
    EXPECT_NE(other->GetDocumentInfo(), nullptr);
    // Clear drops the information but keeps the member "shared".
    other->Clear();
    EXPECT_EQ(other->GetDocumentInfo(), nullptr);
    EXPECT_EQ(other->GetMemberCount(), 1);

    mDocument->Destroy();
    // Two documents were made after the count, inner and other, and two are gone, the fixture's
    // own and inner inside it, so the number is the same again. The shared object went too,
    // although other also listed it.
    EXPECT_EQ(mManager->GetSrcObjectCount((const KNyxDocument*)nullptr), before) << "without inner";
    EXPECT_EQ(other->GetMemberCount(), 0);
}

TEST_F(Document, NestsButNeverInItself)
{
    KNyxDocument* library = MakeDocument("library");
    KNyxDocument* chairs = MakeDocument("chairs");
    library->AddMember(chairs);
    chairs->AddMember(mDocument);
    EXPECT_EQ(mDocument->GetPathToRootDocument(), "library::chairs::scene");
    EXPECT_TRUE(library->IsARootDocument());
    EXPECT_FALSE(mDocument->IsARootDocument());

    KArrayTemplate<KNyxDocument*> path;
    chairs->GetDocumentPathToRootDocument(path, true);
    // The second call keeps what the first one found: two documents for chairs and three for the
    // scene make five.
    mDocument->GetDocumentPathToRootDocument(path, false);
    ASSERT_EQ(path.GetCount(), 5);
    EXPECT_EQ(path[2], mDocument);
    EXPECT_EQ(path[4], chairs);

    // From either side, through a second parent, and by a move.
    KNyxDocument* otherParent = MakeDocument("other");
    library->ConnectDstObject(otherParent);
    // chairs now has two parents, library and other, and library lies in other as well, so the
    // search for circles has to follow more than one path upwards.
    chairs->ConnectDstObject(otherParent);
    // A connection is refused if the new member is the document itself or lies above it. The four
    // calls try the document itself, a grandparent, the same from the destination's side, and a
    // parent reached through the second path.
    EXPECT_FALSE(mDocument->ConnectSrcObject(mDocument));
    EXPECT_FALSE(mDocument->ConnectSrcObject(library));
    EXPECT_FALSE(library->ConnectDstObject(chairs));
    EXPECT_FALSE(mDocument->ConnectSrcObject(otherParent));
    mDocument->AddRootMember(library);
    EXPECT_EQ(mDocument->GetRootMemberCount(), 0);
    // Moving chairs below its own member would close a circle too. The path shows that nothing
    // moved: it is the old one with "other" in front.
    chairs->SetDocument(mDocument);
    EXPECT_EQ(mDocument->GetPathToRootDocument(), "other::library::chairs::scene");

    // SetDocument moves the document: the connection to chairs is gone and only the one to library
    // is left.
    mDocument->SetDocument(library);
    EXPECT_EQ(mDocument->GetDocument(), library);
    EXPECT_EQ(mDocument->GetDstObjectCount(), 1);
    // Adding it elsewhere moves it as well. GetDocument gives the first of several documents, so
    // library would still be the answer if the old connection had stayed.
    chairs->AddMember(mDocument);
    EXPECT_EQ(mDocument->GetDocument(), chairs);
    mDocument->SetDocument(nullptr);
    EXPECT_TRUE(mDocument->IsARootDocument());
}

TEST_F(Document, MovesTheContentOfItsMembers)
{
    TestPeripheral peripheral;
    // An empty document has nothing to unload, so the lack of a peripheral is no error yet. It
    // becomes one below, as soon as there are members.
    EXPECT_EQ(mDocument->UnloadContent(), 0);
    EXPECT_EQ(mDocument->GetLastErrorID(), KNyxDocument::eNoError) << "nothing to do";
    for (const char* name : {"a", "locked", "b"})
        mDocument->AddMember(Make(name));
    // Member 1 is "locked", and its lock keeps the content from being unloaded.
    mDocument->GetMember(1)->ContentIncrementLockCount();
    EXPECT_EQ(mDocument->UnloadContent(), 0);
    EXPECT_EQ(mDocument->GetLastErrorID(), KNyxDocument::eNoPeripheral);
    mDocument->SetPeripheral(&peripheral);
    // One failing member does not stop the others: a and b are unloaded and counted, and the error
    // records that the third was not.
    EXPECT_EQ(mDocument->UnloadContent(), 2);
    EXPECT_EQ(mDocument->GetLastErrorID(), KNyxDocument::eContentFailed);
    EXPECT_EQ(mDocument->LoadContent(), 2);
}

TEST_F(Document, KnowsWhatIsMadeFromWhat)
{
    // "scene" holds "room" with an instance of "chair", and an instance of one of its own objects.
    KNyxDocument* library = MakeDocument("library");
    KNyxDocument* room = MakeDocument("room");
    KNyxObject* chair = Make("chair");
    KNyxObject* lamp = Make("lamp");
    library->AddMember(chair);
    mDocument->AddMember(lamp);
    mDocument->AddMember(room);
    KNyxObject* chairInRoom = chair->Clone(room, KNyxObject::eCloneInstance);
    // A second instance of the same chair lets the queries show what they count once and what they
    // count per instance.
    chair->Clone(room, KNyxObject::eCloneInstance);
    lamp->Clone(mDocument, KNyxObject::eCloneInstance);

    KArrayTemplate<KNyxDocument*> documents;
    // Left in the array to show that the query replaces old content instead of appending to it.
    documents.Add(room);
    // library is found through the chair instances in the nested room and is listed once despite
    // there being two of them.
    EXPECT_EQ(mDocument->GetReferencedDocuments(documents), 2);
    EXPECT_EQ(documents[0], library);
    EXPECT_EQ(documents[1], mDocument) << "a reference within the document";
    EXPECT_EQ(library->GetReferencedDocuments(documents), 0);
    // The answer is room, the document that holds the instances directly, and not the scene around
    // it.
    EXPECT_EQ(library->GetReferencingDocuments(documents), 1);
    EXPECT_EQ(documents[0], room);

    KArrayTemplate<KNyxObject*> objects;
    // Asking for the originals gives the chair once, while the opposite question below gives both
    // instances.
    EXPECT_EQ(mDocument->GetReferencedObjects(library, objects), 1);
    EXPECT_EQ(objects[0], chair);
    EXPECT_EQ(library->GetReferencingObjects(mDocument, objects), 2);
    EXPECT_EQ(objects[0], chairInRoom);
    EXPECT_EQ(mDocument->GetReferencedObjects(nullptr, objects), 0);

    // A document may itself be made from another one.
    KNyxDocument* newRoom = room->TypedClone(library, KNyxObject::eCloneInstance);
    // Now the clone of a whole document is the reference: newRoom lies in library and was made
    // from room, a member of the scene.
    EXPECT_EQ(mDocument->GetReferencingObjects(library, objects), 1);
    // The document asked counts as an original itself, so room finds its own instance.
    EXPECT_EQ(room->GetReferencingObjects(library, objects), 1);
    EXPECT_EQ(objects[0], newRoom);
    // newRoom has no members, so its one reference comes from itself. It leads to the scene, which
    // holds room, and not to room.
    EXPECT_EQ(newRoom->GetReferencedDocuments(documents), 1);
    EXPECT_EQ(documents[0], mDocument);
}

TEST_F(Document, ClonesTakeThePeripheralAndTheInformation)
{
    TestPeripheral peripheral;
    mDocument->SetPeripheral(&peripheral);
    mDocument->GetDocumentInfo()->mTitle = "Kitchen";
    mDocument->AddMember(Make("lamp"));
    KNyxDocument* instance = mDocument->TypedClone(nullptr, KNyxObject::eCloneInstance);
    KNyxDocument* copy = mDocument->TypedClone(nullptr, KNyxObject::eCloneCopy);
    // An instance takes over the content of the information record, while a copy has a record of
    // its own with an empty title.
    EXPECT_EQ(instance->GetDocumentInfo()->mTitle, "Kitchen");
    EXPECT_EQ(copy->GetDocumentInfo()->mTitle, "");
    for (KNyxDocument* clone : {instance, copy}) {
        EXPECT_STREQ(clone->GetName(), "scene");
        // Neither kind of clone takes the members along, but both use the very same peripheral as
        // the original.
        EXPECT_EQ(clone->GetMemberCount(), 0);
        EXPECT_EQ(clone->GetPeripheral(), &peripheral);
    }
}
