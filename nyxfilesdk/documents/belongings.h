#pragma once

#include <functional>

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxObject;

// Belongings go where their object goes: the objects that are connected into it or into its properties, its
// implementations, and the shapes of a geometry with the textures and materials of its layers.
//
//   along with an object go ...                        ... unless, in the former document,
//   its belongings, with their own belongings          a node has them as child, attribute or material
//   its implementations                                they also shade another object
//   the followers of a node: constraints, characters,  they also refer to another node
//     poses, sets and containers that refer to it
//
// The root node of a scene always stays. An object that leaves its document without joining another goes
// without its belongings.

/// Calls the function with each belonging. The members of a document are not among its belongings, nor are
/// the objects that an implementation shades.
void ForEachBelonging(const KNyxObject& object, const std::function<void(KNyxObject&)>& function);

/// Whether a belonging stays in its document when its object moves to the target: the first two rows above.
/// For a belonging in a library inside a scene, the nodes of that scene count as well.
bool IsNeededAtHome(const KNyxObject& object, const KNyxDocument* target = nullptr);

/// Moves the object, with all that goes along.
void MoveToDocument(KNyxObject& object, KNyxDocument* document);

/// Whether the object is an instance whose original was in the same document until one of the two moved.
/// Files have no link to such an original, unless it lies in a library, which exists to be linked to.
bool HasLeftOriginal(const KNyxObject& object);
/// Prepares HasLeftOriginal. Must be called before an object leaves its document.
void NoteParting(KNyxObject& object, const KNyxDocument& home);

/// For a node that was taken out of its former document alone, and has joined this one: what should have gone
/// along follows now, such as its children.
void FetchBelongings(KNyxObject& node, KNyxDocument& document);

/// Must be called before a document ends or is emptied. Members that other documents use, and followers of
/// nodes there, move to the one of these documents that was created first. Nodes never go along.
void HandOverMembers(KNyxDocument& document);

} // namespace nyxsdk_cm_infra
