#pragma once

#include "nyxfilesdk/objects/weak_pointer.h"
#include "nyxfilesdk/scene/nodes/node.h"
#include "nyxfilesdk/scene/nodes/node_walk.h"
#include "nyxfilesdk/scene/scene.h"

#include <string>
#include <vector>

namespace nyxsdk_cm_infra
{

/// When it ends, the objects of the scene have the names and namespaces again that they had when it was made.
/// For writers that rename what they write.
class KKeptNames
{
public:
    explicit KKeptNames(KNyxScene& scene)
    {
        mNames.reserve(size_t(scene.GetMemberCount()));
        for (int i = 0; KNyxObject* member = scene.GetMember(i); ++i)
            Keep(*member);
        // Namespaces are renamed along the tree, which may hold nodes of other documents.
        if (KNyxNode* root = scene.GetRootNode()) {
            for (KNyxNodeWalk walk(*root); KNyxNode* node = walk.Next();) {
                if (node->GetDocument() != &scene)
                    Keep(*node);
            }
        }
    }
    KKeptNames(const KKeptNames&) = delete;
    KKeptNames& operator=(const KKeptNames&) = delete;
    ~KKeptNames()
    {
        for (const KKept& kept : mNames) {
            if (kept.object) {
                kept.object->SetName(kept.name.c_str());
                kept.object->SetNameSpace(kept.nameSpace);
            }
        }
    }

private:
    struct KKept
    {
        KNyxWeakPointer<KNyxObject> object;
        std::string name; // a short one needs no block of its own
        KString nameSpace;
    };

    void Keep(KNyxObject& object)
    {
        mNames.push_back({&object, object.GetName(), object.GetNameSpaceOnly()});
    }

    std::vector<KKept> mNames;
};

} // namespace nyxsdk_cm_infra
