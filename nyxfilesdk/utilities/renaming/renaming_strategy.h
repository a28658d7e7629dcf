#pragma once

#include "nyxfilesdk/base/text/name.h"
#include "nyxfilesdk/utilities/renaming/unique_names.h"

namespace nyxsdk_cm_infra
{

class KNyxNode;

/// Turns the names of another program or format, one after the other, into names that the native format takes
/// and that are unique, or turns such names back.
class NYXSDK_API KNyxRenamingStrategy : public KRenamingStrategy
{
public:
    enum EMode : int { eToNYX, eFromNYX };
    /// Which names count as the same when they are made unique.
    enum EClashType : int {
        eAllClashes,
        eRepetitions,     // equal ones
        eCaseDifferences, // those that differ in case alone
    };

    /// The flag changes nothing.
    explicit KNyxRenamingStrategy(EMode mode, bool = false) : mMode(mode) {}

    bool Rename(KName& name) override;
    /// Does nothing. To forget the names seen, change the type of clashes or make a new strategy.
    void Clear() override {}
    /// Null: it can't be cloned.
    KRenamingStrategy* Clone() override { return nullptr; }

    void SetClashSoverType(EClashType type);
    /// The namespace of the name that was last turned back.
    virtual const char* GetNameSpace() { return mNameSpace; }
    // What stands between a namespace and a name: ":" on both sides.
    virtual void SetInNameSpaceSymbol(KString symbol) { mInNameSpaceSymbol = symbol; }
    virtual void SetOutNameSpaceSymbol(KString symbol) { mOutNameSpaceSymbol = symbol; }
    /// With true, names that differ in case alone don't clash. False at first.
    virtual void SetCaseSensibility(bool on) { mIsCaseSensitive = on; }
    /// Replaces what is neither a letter nor a digit of ASCII by "_". True at first.
    virtual void SetReplaceNonAlphaNum(bool on) { mReplaceNonAlphaNum = on; }
    /// Puts "_" in front of a digit that a name begins with. False at first.
    virtual void SetFirstNotNum(bool on) { mFirstNotNum = on; }

    // Branches of a scene may use the same namespace for different things. These work on a node and all below
    // it; those that return something return false.

    /// Gives each namespace that another branch has used before a name of its own: "ns_NSclash1". With
    /// clearRecords, the branches of earlier calls don't count.
    virtual bool RenameUnparentNameSpace(KNyxNode* node, bool clearRecords);
    /// Gives them their names back.
    virtual bool RemoveImportNameSpaceClash(KNyxNode* node);
    /// Adds the parts of the namespaces above the node that the list does not hold yet, the nearest ones
    /// first. The caller deletes them.
    virtual void GetParentsNameSpaceList(KNyxNode* node, KArrayTemplate<KString*>& list);
    /// Replaces one part of the namespaces.
    virtual bool PropagateNameSpaceChange(KNyxNode* node, KString oldNameSpace, KString newNameSpace);

    /// What follows the first "::", valid until the next call.
    static const char* NoPrefixName(const char* name);

protected:
    virtual bool RenameToNYX(KName& name);
    virtual bool RenameFromNYX(KName& name);
    /// Unless it gets a whole name, splits off the namespace first.
    virtual KString& ReplaceNonAlphaNum(KString& name, const char* replacement, bool wholeName);

private:
    char GetSeparator() const { return mOutNameSpaceSymbol.Buffer()[0]; }
    /// Sets a node's name, and its namespace to what the name says.
    void SetNodeName(KNyxNode& node, const KString& name) const;
    void ReplaceInSymbol(KString& name) const;

    EMode mMode;
    EClashType mClashType = eAllClashes;
    KUniqueNames mNames;
    KUniqueNames mNameSpaces;
    bool mIsCaseSensitive = false;
    bool mReplaceNonAlphaNum = true;
    bool mFirstNotNum = false;
    KString mNameSpace;
    KString mInNameSpaceSymbol = ":";
    KString mOutNameSpaceSymbol = ":";
};

} // namespace nyxsdk_cm_infra
