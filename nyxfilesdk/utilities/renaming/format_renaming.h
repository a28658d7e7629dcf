#pragma once

#include "nyxfilesdk/base/text/name.h"
#include "nyxfilesdk/utilities/renaming/unique_names.h"

namespace nyxsdk_cm_infra
{

class KNyxScene;

/// Gives names the form that one program or format needs, and takes it off again.
class NYXSDK_API KNyxRenamingStrategyBase
{
public:
    explicit KNyxRenamingStrategyBase(char nameSpaceSymbol = ':') : mNameSpaceSymbol(nameSpaceSymbol) {}
    virtual ~KNyxRenamingStrategyBase() = default;

    virtual bool DecodeScene(KNyxScene* scene) = 0;
    virtual bool EncodeScene(KNyxScene* scene) = 0;
    virtual bool DecodeString(KName& name) = 0;
    virtual bool EncodeString(KName& name) = 0;
    /// Forgets the names that were encoded.
    virtual void CleanUp() { mNames.Clear(); }

protected:
    char mNameSpaceSymbol;
    KUniqueNames mNames;
};

/// What most formats need: names that are unique among nodes, materials, textures and all others together.
/// The results tell whether a mark was added or removed.
class NYXSDK_API KNyxRenamingStrategyCommon : public KNyxRenamingStrategyBase
{
public:
    /// Leaves the objects without namespaces.
    bool DecodeScene(KNyxScene* scene) override;
    bool EncodeScene(KNyxScene* scene) override;
    /// Removes the mark of a repetition or else a number in brackets, then the mark of another case.
    bool DecodeString(KName& name) override;
    /// Numbers a name that it has seen before, and sets the namespace that the name tells.
    bool EncodeString(KName& name) override;
};

// clang-format off
class NYXSDK_API KNyxRenamingStrategyAmc : public KNyxRenamingStrategyCommon {};
class NYXSDK_API KNyxRenamingStrategyAsf : public KNyxRenamingStrategyCommon {};
class NYXSDK_API KNyxRenamingStrategyBvh : public KNyxRenamingStrategyCommon {};
class NYXSDK_API KNyxRenamingStrategyC3d : public KNyxRenamingStrategyCommon {};
class NYXSDK_API KNyxRenamingStrategyHtr : public KNyxRenamingStrategyCommon {};
class NYXSDK_API KNyxRenamingStrategyTrc : public KNyxRenamingStrategyCommon {};
class NYXSDK_API KNyxRenamingStrategyNyx5 : public KNyxRenamingStrategyCommon {};
class NYXSDK_API KNyxRenamingStrategyNyx6 : public KNyxRenamingStrategyCommon {};
// clang-format on

/// Leaves the marks of another case in the names.
class NYXSDK_API KNyxRenamingStrategyGestalor : public KNyxRenamingStrategyCommon
{
public:
    bool DecodeString(KName& name) override;
};

/// Also escapes a digit in front, and all but letters, digits, "_" and ":". The results tell of repetitions
/// alone.
class NYXSDK_API KNyxRenamingStrategyZarn : public KNyxRenamingStrategyCommon
{
public:
    bool DecodeString(KName& name) override;
    bool EncodeString(KName& name) override;
};

/// Escapes all but letters, digits, "_" and ".", in single names alone. Always answers true.
class NYXSDK_API KNyxRenamingStrategyPelmo : public KNyxRenamingStrategyBase
{
public:
    bool DecodeScene(KNyxScene*) override { return true; }
    bool EncodeScene(KNyxScene*) override { return true; }
    bool DecodeString(KName& name) override;
    bool EncodeString(KName& name) override;
};

/// Version 7 takes all names as they are.
class NYXSDK_API KNyxRenamingStrategyNyx7 : public KNyxRenamingStrategyBase
{
public:
    bool DecodeScene(KNyxScene*) override { return true; }
    bool EncodeScene(KNyxScene*) override { return true; }
    bool DecodeString(KName&) override { return true; }
    bool EncodeString(KName&) override { return true; }
};

} // namespace nyxsdk_cm_infra
