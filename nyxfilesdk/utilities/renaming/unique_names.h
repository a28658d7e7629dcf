#pragma once

#include "nyxfilesdk/base/text/ascii.h"
#include "nyxfilesdk/base/text/text.h"

#include <cstdint>
#include <unordered_map>

namespace nyxsdk_cm_infra
{

/// Names that are taken, each with the number that was last put behind it.
class NYXSDK_API KUniqueNames
{
public:
    enum ECase { eExactCase, eAnyCase };

    /// The taken name that is the same or, with any case, else one that differs in case alone; null for none.
    const KString* Find(const KString& name, ECase comparison) const;
    /// A name that is taken stays once.
    void Add(const KString& name) { FindOrAdd(name); }
    /// Adds and returns the name with the mark and the next number that makes it a new one: "Arm_ncl1_3".
    KString AddNumbered(const KString& name, const char* mark, ECase comparison);
    void Clear() { mNumbers.clear(); }

private:
    struct KFoldedHash
    {
        size_t operator()(const KString& name) const
        {
            uint64_t hash = 14695981039346656037u;
            for (char c : name.View())
                hash = (hash ^ (unsigned char)ToAsciiLower(c)) * 1099511628211u;
            return hash;
        }
    };
    struct KFoldedEqual
    {
        bool operator()(const KString& a, const KString& b) const { return EqualNoCase(a, b); }
    };

    using KTable = std::unordered_multimap<KString, int, KFoldedHash, KFoldedEqual>;

    KTable::iterator FindOrAdd(const KString& name);

    KTable mNumbers;
};

} // namespace nyxsdk_cm_infra
