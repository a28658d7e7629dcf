#pragma once

#include "nyxfilesdk/base/containers/array.h"
#include "nyxfilesdk/base/text/small_text.h"
#include "nyxfilesdk/base/text/text.h"

#include <unordered_map>

namespace nyxsdk_cm_infra
{

/// An object's name: the one given first, the one it bears now, and the namespaces in front of it.
class NYXSDK_API KName
{
public:
    explicit KName(const char* name = nullptr)
    {
        if (name && *name)
            mInitialName.Set(name);
    }
    // The namespace is not copied.
    KName(const KName& other) { *this = other; }
    KName& operator=(const KName& other);

    /// Sets the current name too.
    void SetInitialName(const char* name);
    const char* GetInitialName() const { return mInitialName.Get(); }
    void SetCurrentName(const char* name);
    const char* GetCurrentName() const { return (mCurrentName.IsSet() ? mCurrentName : mInitialName).Get(); }
    /// Despite its name, true while the current name is the initial one.
    bool IsRenamed() const { return KString::ViewOf(GetCurrentName()) == GetInitialName(); }

    void SetNameSpace(const char* nameSpace) { mNameSpace.Set(nameSpace); }
    const char* GetNameSpace() const { return mNameSpace.Get(); }
    /// The parts of the namespace, the innermost first. The caller deletes the texts.
    KArrayTemplate<KString*> GetNameSpaceArray(char separator) const;

private:
    KSmallText mInitialName;
    KSmallText mCurrentName; // not set while it is the initial one
    KSmallText mNameSpace;
};

/// Decides, name by name, which names have to change.
class NYXSDK_API KRenamingStrategy
{
public:
    virtual ~KRenamingStrategy() = default;
    /// Forgets the names seen.
    virtual void Clear() = 0;
    /// Whether the current name was changed.
    virtual bool Rename(KName& name) = 0;
    /// A new strategy of this kind that has seen no name; the caller deletes it.
    virtual KRenamingStrategy* Clone() = 0;
};

/// Appends to a repeated name how often it came before: "Box", "Box1", "Box2". Names made so do not count as
/// seen.
class NYXSDK_API KNumberRenamingStrategy : public KRenamingStrategy
{
public:
    void Clear() override { mRepetitions.clear(); }
    bool Rename(KName& name) override;
    KRenamingStrategy* Clone() override { return new KNumberRenamingStrategy; }

private:
    std::unordered_map<KString, int> mRepetitions;
};

} // namespace nyxsdk_cm_infra
