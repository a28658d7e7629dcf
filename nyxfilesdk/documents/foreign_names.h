#pragma once

#include "nyxfilesdk/base/text/text.h"

#include <cstdint>
#include <vector>

// What a scene's file names may be any file of the machine, such as a key, and must not leave it with what
// the scene is turned into. So a file that lies elsewhere than the one that names it goes along only if it is
// a medium by its name or its first bytes, or lies in a project of the host. What a program names itself
// always does.

namespace nyxsdk_cm_infra
{

class KNyxDocument;
class KNyxObject;

/// Once after each read, for what is new in the document: the ids of its objects begin with the given one.
/// The file may lie in any of the folders, where its media do. The manager remembers which files, of those
/// that are there by then, are strangers' choice, whatever becomes of the objects.
void NoteForeignFiles(const KNyxDocument& document, uint64_t firstNewId, const std::vector<KString>& folders);
/// Whether the file, which the object names, may be copied or embedded with it.
bool MayGoAlong(const KNyxObject& user, const KString& path);
/// The same for a file that a shader includes. It lies beside that, or is called like a part of shaders.
bool MayGoAlongWithShader(const KString& shader, const KString& path);

/// Whether it is called like a picture, or like anything else that scenes are made of.
bool IsCalledLikeMedium(const KString& name);
/// Whether it is called like a shader, or like what these include.
bool IsPartOfShader(const KString& path);

} // namespace nyxsdk_cm_infra
