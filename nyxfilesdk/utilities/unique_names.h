#pragma once

#include "nyxfilesdk/base/ascii.h"
#include "nyxfilesdk/base/text.h"

#include <unordered_map>

namespace nyxsdk_cm_infra
{

/// Names that are taken, each with the number that was last put behind it.
class KUniqueNames
{
public:
    enum ECase { eExactCase, eAnyCase };

    /// Null when no name is the same, or the same but for its case.
    const KString* Find(const KString& name, ECase comparison) const;
    /// A name that is taken stays once.
    void Add(const KString& name);
    /// Adds and returns the name with the mark and the next number that makes it a new one: "Arm_ncl1_3".
    KString AddNumbered(const KString& name, const char* mark, ECase comparison);
    void Clear() { mNumbers.clear(); }

private:
    struct KFoldedHash
    {
        size_t operator()(const KString& name) const;
    };
    struct KFoldedEqual
    {
        bool operator()(const KString& a, const KString& b) const { return EqualNoCase(a, b); }
    };

    std::unordered_multimap<KString, int, KFoldedHash, KFoldedEqual> mNumbers;
};

} // namespace nyxsdk_cm_infra
