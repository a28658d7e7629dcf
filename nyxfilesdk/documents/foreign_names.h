#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <cstdint>
#include <vector>

// A scene file may come from a stranger and name any file of the machine, such as a key. That file must not
// be copied or embedded when the scene is saved. So a file outside the folder of the scene file goes along
// only if its name or its first bytes are those of a medium, or if it lies in a project of the host. A file
// that the program itself has named always goes along.

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxObject;

/// Must be called after each read, for the new objects of the document: their ids begin with the given one.
/// Files in the given folders count as media of the scene file. The manager remembers all other files that
/// the new objects name and that exist by now, also when the objects change.
void NoteForeignFiles(const KNyxDocument& document, uint64_t firstNewId, const std::vector<KString>& folders);
/// Whether the file, which the object names, may be copied or embedded with it.
bool MayGoAlong(const KNyxObject& user, const KString& path);
/// The same for a file that a shader includes: it lies beside the shader, or is a medium or shader by its
/// name.
bool MayGoAlongWithShader(const KString& shader, const KString& path);

/// Whether the extension is that of a picture or another medium, or that of a shader.
bool IsCalledLikeMedium(const KString& name);
/// Whether the extension is that of a shader, or of a file that shaders include.
bool IsPartOfShader(const KString& path);

} // namespace nyxsdk_cm_infra
