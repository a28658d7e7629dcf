#pragma once

#include <functional>

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxObject;

// What goes where an object goes. Whoever moves, writes or packs objects asks here.

/// Calls the function with each object that is connected into this one or into one of its properties, with
/// its implementations, and with what a geometry has without a connection: its shapes, and the textures and
/// materials of its layers. Of a document only its properties count: its members are no belongings. Neither
/// is what an implementation shades.
void ForEachBelonging(const KNyxObject& object, const std::function<void(KNyxObject&)>& function);

/// Whether the object stays in its document when something that it belongs to leaves: as the root node of the
/// scene, as the child, attribute or material of a node there, or as the implementation of any object there.
/// What leaves for a target also stays in a library for the nodes of a scene around it.
bool IsNeededAtHome(const KNyxObject& object, const KNyxDocument* target = nullptr);

/// Moves the object, with its belongings unless they are needed at home. Constraints, characters, poses, sets
/// and containers go after the last of their nodes. Whoever leaves for no document goes alone.
void MoveToDocument(KNyxObject& object, KNyxDocument* document);

/// Whether the object was made from another one in its document, and a move has parted the two since. Nobody
/// has asked for a link between their files then, unless the original lies in a library: these are there for
/// others.
bool HasLeftOriginal(const KNyxObject& object);
/// Before the object leaves its document.
void NoteParting(KNyxObject& object, const KNyxDocument& home);

/// For a node that has joined the document by itself. What it left behind in another one, when it was taken
/// out there, follows: its children would be lost.
void FetchBelongings(KNyxObject& node, KNyxDocument& document);

/// Before a document ends or is emptied: what nodes, attributes, materials and textures of other documents
/// use goes there, with all its belongings but for nodes. Poses, characters, sets and containers go after
/// those of their nodes that live elsewhere, but take no other members along.
void HandOverMembers(KNyxDocument& document);

} // namespace nyxsdk_cm_infra
