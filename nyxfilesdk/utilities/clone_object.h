#pragma once

#include "nyxfilesdk/objects/object.h"

namespace nyxsdk_cm_infra
{

/// Clones an object, and with it what is connected into it, such as the curves that animation layers hold for
/// it, down to a depth of 1 (the object alone) to 255 (all, however deep it lies); with any other depth
/// nothing is cloned. All clones are made in the container, which may be null.
///
/// The policies take the flags of KNyxCloneManager. For the sources that meet the criteria, the clone is
/// connected to the originals, to their clones, or to both; for the destinations only to the originals.
/// Returns null when the object can't be cloned.
///
/// This duplicates a character, with bones, skins, materials and motion of its own. The hero is the node
/// above both its mesh and its bones. Bones that lie elsewhere come along without the nodes above them, so
/// the mesh may stand in another place or have another size. A camera's target comes along, too. To copy the
/// camera alone, take its target off first, and then give it to both.
///
///     KNyxObject* twin = KCloneNyxObject(hero, scene, KNyxCloneManager::sConnectToClone, 0,
///                                        KNyxObject::eCloneCopy, {}, 255);
///     scene->GetRootNode()->AddChild(KNyxCast<KNyxNode>(twin));
///
/// A scene is copied with all that it holds, for an undo say, but things of libraries don't follow them in
/// the copy.
NYXSDK_API KNyxObject* KCloneNyxObject(KNyxObject* object, KNyxObject* container, int srcPolicy,
                                       int dstPolicy, KNyxObject::ECloneType type, KNyxCriteria criteria,
                                       int depth);

} // namespace nyxsdk_cm_infra
