#pragma once

#include "nyxfilesdk/base/containers/array.h"
#include "nyxfilesdk/base/text/text.h"

#include <deque>

namespace nyxsdk_cm_infra
{

class KConfigFile;

/// A named value, kept as text.
class NYXSDK_API KNyxUserParamEntry
{
public:
    /// The kind is 0 for a truth, 1 for a number and 2 for a text. Nobody checks the value against it.
    KNyxUserParamEntry(KString name, int kind, KString value, int number)
        : mName(std::move(name)), mKind(kind), mValue(std::move(value)), mNumber(number)
    {}
    KString GetName() const { return mName; }
    int GetKind() const { return mKind; }
    KString GetValue() const { return mValue; }
    int GetNumber() const { return mNumber; }
    void SetValue(KString value) { mValue = std::move(value); }

private:
    KString mName;
    int mKind;
    KString mValue;
    int mNumber;
};

/// Base of what a host's dialogs for import and export keep between two runs. Parameters go by their numbers,
/// which are those of the table in the source file. For a number that no parameter has, the answer is false,
/// 0 or the empty text, and setting does nothing.
class NYXSDK_API KNyxUserParams
{
public:
    enum ELoadMode { kExclusiveMerge, kMerge, kCreate };
    enum EQuaternionMode { kQuaternion, kEuler, kResample };

    KNyxUserParams(const KNyxUserParams&) = delete;
    KNyxUserParams& operator=(const KNyxUserParams&) = delete;
    virtual ~KNyxUserParams() = default;

    /// Brings the defaults back and removes what AddUserParams has added.
    virtual void Reset();
    int GetNbParameters() const { return int(mEntries.size()); }

    // One section of the file has them all, but for a few that only count while the program runs. What the
    // section lacks stays as it is.
    void Load(KConfigFile& file, const char* section);
    void Save(KConfigFile& file, const char* section) const;

    bool GetBoolParam(unsigned int number) const;
    double GetDoubleParam(unsigned int number) const;
    KString GetStringParam(unsigned int number) const;
    void SetBoolParam(unsigned int number, bool value);
    void SetDoubleParam(unsigned int number, double value);
    void SetStringParam(unsigned int number, KString value);

    // The units and frame rates of the host's scene, for import or for export.
    /// Two lines that tell a user what was detected.
    virtual KString GetMasterUnitStr(bool import);
    virtual double GetMasterScale(bool import) const;
    virtual void SetMasterScale(double scale, bool import);
    virtual KString GetMasterFrameRateStr();
    virtual double GetResamplingRate(bool import) const;
    virtual void SetResamplingRate(double rate, bool import);

    // The numbers of the unit and the frame rate are those of the tables in the source file.
    virtual int GetDetectedUnit(bool import) = 0;
    /// How many of the unit one unit of the scene is.
    virtual double GetDetectedUnitScale(int unit) = 0;
    virtual int GetDetectedFrameRate(bool import) = 0;

    // Modes and their names. An unknown mode has no name; an unknown name stands for kMerge and kQuaternion.
    static KString LoadModeToString(ELoadMode mode);
    static ELoadMode StringToLoadMode(const KString& name);
    static KString QuaternionModeModeToString(EQuaternionMode mode);
    static EQuaternionMode StringToQuaternionMode(const KString& name);

protected:
    KNyxUserParams();

    // Bring the defaults of one side back.
    virtual void ResetExport();
    virtual void ResetImport();

    /// Copies the entries. Of several with one number, the first counts.
    void AddUserParams(const KArrayTemplate<KNyxUserParamEntry*>& entries);
    /// Null when there is none.
    KNyxUserParamEntry* Entry(unsigned int number);
    const KNyxUserParamEntry* Entry(unsigned int number) const;

    /// Describes the detected unit for the user and, unless textOnly, sets the master scale to it.
    void ComputeMasterScale(bool import, bool textOnly);
    /// Describes the detected frame rate for the user. Only for import.
    void ComputeMasterFrameRate(bool import);

    // Values as texts.
    static bool GetBool(const char* text);
    static double GetDouble(const char* text);
    static void GetString(bool value, KString& text);
    static void GetString(double value, KString& text);

private:
    void ResetRange(int first, int last);

    std::deque<KNyxUserParamEntry> mEntries; // those of the table stand at their numbers
};

} // namespace nyxsdk_cm_infra
