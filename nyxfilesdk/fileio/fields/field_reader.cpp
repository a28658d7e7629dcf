#include "nyxfilesdk/fileio/fields/field_list.h"

#include "nyxfilesdk/base/text/base64.h"
#include "nyxfilesdk/base/time/nearest_time.h"
#include "nyxfilesdk/fileio/fields/field_array_reader.h"
#include "nyxfilesdk/fileio/fields/field_file_state.h"
#include "nyxfilesdk/fileio/fields/field_value.h"

#include <algorithm>
#include <climits>
#include <vector>

namespace nyxsdk_cm_infra
{
namespace
{

/// A number of the binary form. The caller decides whether an integer has a sign; a number of another width
/// is converted. Integers and others do not read as each other.
template <class Number>
Number NumberOf(char code, std::string_view data, bool isSwapped)
{
    auto load = [&]<class Stored>(Stored) {
        return data.size() < sizeof(Stored) ? Number() : Number(LoadNumber<Stored>(data.data(), isSwapped));
    };
    if constexpr (std::is_same_v<Number, char>)
        return code == 'C' ? load(char()) : 0;
    else if constexpr (std::is_floating_point_v<Number>)
        return FlushedTiny(code == 'D' ? load(double()) : code == 'F' ? load(float()) : 0);
    else {
        constexpr bool isSigned = std::is_signed_v<Number>;
        switch (code) {
        case 'C':
        case 'Z':
            return load(std::conditional_t<isSigned, int8_t, uint8_t>());
        case 'Y':
            return load(std::conditional_t<isSigned, int16_t, uint16_t>());
        case 'I':
            return load(std::conditional_t<isSigned, int32_t, uint32_t>());
        case 'L':
            return load(std::conditional_t<isSigned, int64_t, uint64_t>());
        default:
            return 0;
        }
    }
}

/// What a number is stored as when it is a value of its own.
template <class T>
using KStoredAlone = std::conditional_t<sizeof(T) == 1, int, T>;

} // namespace

template <class Number>
Number KNyxFieldList::Read()
{
    constexpr size_t kSize = 1 + sizeof(Number);
    const bool isPlain = mIsBinary && mRemainingCount > 0 && *mNextValue == KFieldType<Number>::kCode &&
                         size_t(mRecord->mValues + mRecord->mValuesLength - mNextValue) >= kSize;
    if (isPlain) {
        --mRemainingCount;
        mNextValue += kSize;
        Number value = LoadNumber<Number>(mNextValue - sizeof(Number), mIsSwapped);
        if constexpr (std::is_floating_point_v<Number>)
            value = FlushedTiny(value);
        return value;
    }
    KValue value = mRecord && mRecord->mRest ? TakeWholeValue() : TakeValue();
    return mIsBinary ? NumberOf<Number>(value.mCode, value.mData, mIsSwapped)
                     : ParseFieldText<Number>(value.mData);
}

/// As long as the values have the type that is wanted, nothing else needs a look. Returns the count of items
/// that are filled.
template <class T>
size_t KNyxFieldList::ReadPlain(const char* values, T* items, size_t count, int size, int width) const
{
    using Stored = KStoredAlone<T>;
    const bool isSwapped = mIsSwapped;
    for (size_t done = 0; done < count; ++done, items += width) {
        bool isPlain = true;
        for (int i = 0; i < size; ++i, values += 1 + sizeof(Stored)) {
            isPlain &= *values == KFieldType<Stored>::kCode;
            items[i] = T(LoadNumber<Stored>(values + 1, isSwapped));
            if constexpr (std::is_floating_point_v<T>)
                items[i] = FlushedTiny(items[i]);
        }
        if (!isPlain)
            return done;
        for (int i = size; i < width; ++i)
            items[i] = T();
    }
    return count;
}

template <class T>
void KNyxFieldList::ReadRun(T* items, size_t count, int size, int width)
{
    using Stored = KStoredAlone<T>;
    constexpr size_t kValueSize = 1 + sizeof(Stored);
    T* item = items;
    T* const end = items + count * size_t(width);
    const size_t itemSize = size_t(size) * kValueSize;
    auto take = [&](const char* values, size_t itemCount) {
        const size_t done = ReadPlain(values, item, itemCount, size, width);
        item += done * size_t(width);
        mRemainingCount -= int(done) * size;
        return done;
    };
    if (mIsBinary && mRecord && mRecord->mRest && *mNextValue == KFieldType<Stored>::kCode) {
        const size_t taken = size_t(mRecord->mValueCount - mRemainingCount);
        KFieldPlace rest{mRecord->mRest->mBegin - 1 + long(taken * kValueSize), mRecord->mRest->mEnd};
        std::vector<char> piece(std::min(std::max(kFieldPieceSize / itemSize, size_t(1)), count) * itemSize);
        for (size_t left = std::min(count, size_t(mRemainingCount / size)), next; left > 0; left -= next) {
            next = std::min(left, piece.size() / itemSize);
            Load(rest, std::span(piece).first(next * itemSize));
            if (take(piece.data(), next) < next)
                break;
        }
    } else if (mIsBinary && mRecord && !mRecord->mRest) {
        const size_t available =
            std::min(size_t(mRecord->mValues + mRecord->mValuesLength - mNextValue) / kValueSize,
                     size_t(mRemainingCount));
        mNextValue += take(mNextValue, std::min(count, available / size_t(size))) * itemSize;
    }
    for (; item < end; item += width) {
        for (int i = 0; i < width; ++i)
            item[i] = i < size ? T(Read<Stored>()) : T();
    }
}

template <class T>
bool ReadFieldValues(KNyx& file, T* items, size_t count, int size, int width)
{
    return KNyxImpl::Of(file).ReadFromBlock(false, [&](KNyxFieldList& block) {
        block.ReadRun(items, count, size, width);
        return true;
    });
}

#define NYX_INSTANTIATE(T) template bool ReadFieldValues(KNyx&, T*, size_t, int, int);
NYX_FOR_EACH_ARRAY_TYPE(NYX_INSTANTIATE)
#undef NYX_INSTANTIATE

const char* KNyxFieldList::ReadText()
{
    constexpr size_t kHeadSize = 1 + sizeof(uint32_t);
    KValue value;
    const size_t left =
        mIsBinary && mRemainingCount > 0 ? size_t(mRecord->mValues + mRecord->mValuesLength - mNextValue) : 0;
    if (left >= kHeadSize && *mNextValue == 'S' && !mRecord->mRest) {
        value = {'S',
                 {mNextValue + kHeadSize,
                  std::min<size_t>(LoadNumber<uint32_t>(mNextValue + 1, mIsSwapped), left - kHeadSize)}};
        --mRemainingCount;
        mNextValue += kHeadSize + value.mData.size();
    } else {
        value = TakeWholeValue();
    }
    if (value.mCode && !mIsBinary)
        return value.mData.data();
    if (value.mCode != 'S' || value.mData.empty())
        return "";
    char* text = Allocate(value.mData.size() + 1);
    RestoreText(value.mData, text);
    return text;
}

void* KNyxFieldList::ReadRaw(int& size)
{
    size = 0;
    KValue value = TakeWholeValue();
    if (value.mData.empty() || value.mData.size() > INT_MAX)
        return nullptr;
    if (mIsBinary) {
        if (value.mCode != 'R' && value.mCode != 'S')
            return nullptr;
        size = int(value.mData.size());
        return const_cast<char*>(value.mData.data());
    }
    size_t capacity = value.mData.size() / 4 * 3;
    char* bytes = Allocate(capacity);
    size = std::max(
        0, KNyxBase64Decoder().Decode(value.mData.data(), int(value.mData.size()), bytes, int(capacity)));
    return size > 0 ? bytes : nullptr;
}

// The interface.

namespace
{

template <class Number>
Number ReadNumber(KNyxImpl& file)
{
    return file.ReadFromBlock(Number(), [](KNyxFieldList& block) { return block.Read<Number>(); });
}

template <class Number>
void ReadNumbers(KNyxImpl& file, Number* values, unsigned int count)
{
    for (unsigned int i = 0; i < count; ++i)
        values[i] = ReadNumber<Number>(file);
}

template <class Number>
void ReadNumbers(KNyx& file, const char* name, Number* values, const Number* defaultValues,
                 unsigned int count)
{
    if (file.FieldReadBegin(name)) {
        ReadNumbers(KNyxImpl::Of(file), values, count);
        file.FieldReadEnd();
    } else if (defaultValues) {
        std::copy_n(defaultValues, count, values);
    }
}

/// Hosts get a pointer for an empty array, too, and may try one type after the other.
template <class T>
const T* ReadArray(KNyx& file, int& count)
{
    static const T kEmpty[1] = {};
    const bool isOther = file.IsBinary() && file.FieldReadGetType() != KFieldType<T>::kArrayCode;
    const std::span<T> elements = isOther ? std::span<T>() : ReadFieldArray<T>(file).value_or(std::span<T>());
    count = int(elements.size());
    return count > 0 ? elements.data() : kEmpty;
}

/// Reads the first value of the next record of the name, which is then ended.
template <class Value>
Value ReadRecord(KNyx& file, const char* name, Value (KNyx::*read)(),
                 std::type_identity_t<Value> defaultValue)
{
    if (!file.FieldReadBegin(name))
        return defaultValue;
    Value value = (file.*read)();
    file.FieldReadEnd();
    return value;
}

} // namespace

bool KNyx::FieldReadBegin(const char* name)
{
    KNyxFieldList* block = mImpl->mBlock;
    return block && block->Begin(block->FindField(KString::ViewOf(name)));
}

bool KNyx::FieldReadBegin(const char* name, int instance)
{
    KNyxFieldList* block = mImpl->mBlock;
    return block && block->Begin(block->FindField(KString::ViewOf(name)), instance);
}

bool KNyx::FieldReadBegin(int index, int instance)
{
    KNyxFieldList* block = mImpl->mBlock;
    return block && block->Begin(block->GetField(index), instance);
}

void KNyx::FieldReadEnd()
{
    if (mImpl->mBlock)
        mImpl->mBlock->End();
}

void KNyx::FieldReadResetPosition()
{
    if (mImpl->mBlock)
        mImpl->mBlock->ResetPosition();
}

bool KNyx::FieldReadIsBlock() const
{
    const KNyxFieldInstance* record = mImpl->mBlock ? mImpl->mBlock->GetCurrent() : nullptr;
    return record && record->mBlock.mBegin;
}

bool KNyx::FieldReadBlockBegin() { return mImpl->BeginBlock(nullptr); }

bool KNyxImpl::BeginBlock(KPassedRecords* passed)
{
    if (!mFile.FieldReadIsBlock())
        return false;
    KNyxFieldList* none = nullptr;
    KNyxFieldList* child =
        ReadFromBlock(none, [=](KNyxFieldList& block) { return block.CreateChildFieldList(passed); });
    if (child)
        mBlock = child;
    else
        SetError(KNyx::eFileCorrupted);
    return child;
}

void KNyx::FieldReadBlockEnd()
{
    KNyxFieldList* parent = mImpl->mBlock ? mImpl->mBlock->GetParentFieldList() : nullptr;
    if (parent) {
        mImpl->mBlock = parent;
        parent->DeleteChildFieldList();
    }
}

int KNyx::FieldGetCount() const { return mImpl->mBlock ? mImpl->mBlock->GetFieldCount() : 0; }

int KNyx::FieldGetInstanceCount(const char* name) const
{
    const KNyxField* field = mImpl->mBlock ? mImpl->mBlock->FindField(KString::ViewOf(name)) : nullptr;
    return field ? field->GetInstanceCount() : 0;
}

const char* KNyx::FieldGetName(int index) const
{
    const KNyxField* field = mImpl->mBlock ? mImpl->mBlock->GetField(index) : nullptr;
    return field ? field->mName.data() : "";
}

int KNyx::FieldReadGetCount() const
{
    const KNyxFieldInstance* record = mImpl->mBlock ? mImpl->mBlock->GetCurrent() : nullptr;
    return record ? record->mValueCount : 0;
}

int KNyx::FieldReadGetRemain() const { return mImpl->mBlock ? mImpl->mBlock->GetRemainingCount() : 0; }

char KNyx::FieldReadGetType() const { return mImpl->mBlock ? mImpl->mBlock->GetValueType() : 'S'; }

// clang-format off
char KNyx::FieldReadCH() { return ReadNumber<char>(*mImpl); }
signed char KNyx::FieldReadByte() { return ReadNumber<signed char>(*mImpl); }
unsigned char KNyx::FieldReadUByte() { return ReadNumber<unsigned char>(*mImpl); }
short KNyx::FieldReadShort() { return ReadNumber<short>(*mImpl); }
unsigned short KNyx::FieldReadUShort() { return ReadNumber<unsigned short>(*mImpl); }
bool KNyx::FieldReadB() { return ReadNumber<int>(*mImpl) != 0; }
int KNyx::FieldReadI() { return ReadNumber<int>(*mImpl); }
unsigned int KNyx::FieldReadUI() { return ReadNumber<unsigned int>(*mImpl); }
long long KNyx::FieldReadLL() { return ReadNumber<long long>(*mImpl); }
unsigned long long KNyx::FieldReadULL() { return ReadNumber<unsigned long long>(*mImpl); }
float KNyx::FieldReadF() { return ReadNumber<float>(*mImpl); }
double KNyx::FieldReadD() { return ReadNumber<double>(*mImpl); }
const char* KNyx::FieldReadS() { return FieldReadC(); }

char KNyx::FieldReadCH(const char* name, char none) { return ReadRecord(*this, name, &KNyx::FieldReadCH, none); }
signed char KNyx::FieldReadByte(const char* name, signed char none) { return ReadRecord(*this, name, &KNyx::FieldReadByte, none); }
unsigned char KNyx::FieldReadUByte(const char* name, unsigned char none) { return ReadRecord(*this, name, &KNyx::FieldReadUByte, none); }
short KNyx::FieldReadShort(const char* name, short none) { return ReadRecord(*this, name, &KNyx::FieldReadShort, none); }
unsigned short KNyx::FieldReadUShort(const char* name, unsigned short none) { return ReadRecord(*this, name, &KNyx::FieldReadUShort, none); }
bool KNyx::FieldReadB(const char* name, bool none) { return ReadRecord(*this, name, &KNyx::FieldReadB, none); }
int KNyx::FieldReadI(const char* name, int none) { return ReadRecord(*this, name, &KNyx::FieldReadI, none); }
unsigned int KNyx::FieldReadUI(const char* name, unsigned int none) { return ReadRecord(*this, name, &KNyx::FieldReadUI, none); }
long long KNyx::FieldReadLL(const char* name, long long none) { return ReadRecord(*this, name, &KNyx::FieldReadLL, none); }
unsigned long long KNyx::FieldReadULL(const char* name, unsigned long long none) { return ReadRecord(*this, name, &KNyx::FieldReadULL, none); }
float KNyx::FieldReadF(const char* name, float none) { return ReadRecord(*this, name, &KNyx::FieldReadF, none); }
double KNyx::FieldReadD(const char* name, double none) { return ReadRecord(*this, name, &KNyx::FieldReadD, none); }
const char* KNyx::FieldReadC(const char* name, const char* none) { return ReadRecord(*this, name, &KNyx::FieldReadC, none); }
const char* KNyx::FieldReadS(const char* name, const char* none) { return FieldReadC(name, none); }
KTime KNyx::FieldReadT(const char* name) { return ReadRecord(*this, name, &KNyx::FieldReadT, KTime()); }
KTimeSpan KNyx::FieldReadTS(const char* name) { return ReadRecord(*this, name, &KNyx::FieldReadTS, KTimeSpan()); }

void KNyx::FieldReadFn(float* values, unsigned int count) { ReadNumbers(*mImpl, values, count); }
void KNyx::FieldReadFn(const char* name, float* values, const float* none, unsigned int count) { ReadNumbers(*this, name, values, none, count); }
void KNyx::FieldReadDn(double* values, unsigned int count) { ReadNumbers(*mImpl, values, count); }
void KNyx::FieldReadDn(const char* name, double* values, const double* none, unsigned int count) { ReadNumbers(*this, name, values, none, count); }

const bool* KNyx::FieldReadArrayB(int& count) { return ReadArray<bool>(*this, count); }
const signed char* KNyx::FieldReadArraySBytes(int& count) { return ReadArray<signed char>(*this, count); }
const unsigned char* KNyx::FieldReadArrayBytes(int& count) { return ReadArray<unsigned char>(*this, count); }
const short* KNyx::FieldReadArrayShort(int& count) { return ReadArray<short>(*this, count); }
const unsigned short* KNyx::FieldReadArrayUShort(int& count) { return ReadArray<unsigned short>(*this, count); }
const int* KNyx::FieldReadArrayI(int& count) { return ReadArray<int>(*this, count); }
const unsigned int* KNyx::FieldReadArrayUI(int& count) { return ReadArray<unsigned int>(*this, count); }
const long long* KNyx::FieldReadArrayLL(int& count) { return ReadArray<long long>(*this, count); }
const unsigned long long* KNyx::FieldReadArrayULL(int& count) { return ReadArray<unsigned long long>(*this, count); }
const float* KNyx::FieldReadArrayF(int& count) { return ReadArray<float>(*this, count); }
const double* KNyx::FieldReadArrayD(int& count) { return ReadArray<double>(*this, count); }
// clang-format on

const char* KNyx::FieldReadC()
{
    return mImpl->ReadFromBlock("", [](KNyxFieldList& block) { return block.ReadText(); });
}

KTime KNyx::FieldReadT()
{
    if (mImpl->mIsBinary ? FieldReadGetType() == 'L' : mImpl->GetSectionVersion() >= 2001)
        return FieldReadLL();
    return GetNearestTime(FieldReadD());
}

KTimeSpan KNyx::FieldReadTS()
{
    KTime start = FieldReadT();
    return {start, FieldReadT()};
}

void* KNyx::FieldReadR(int* size)
{
    int length = 0;
    void* none = nullptr;
    void* bytes = mImpl->ReadFromBlock(none, [&](KNyxFieldList& block) { return block.ReadRaw(length); });
    if (size)
        *size = bytes ? length : 0;
    return bytes;
}

void* KNyx::FieldReadR(const char* name, int* size)
{
    if (size)
        *size = 0;
    if (!FieldReadBegin(name))
        return nullptr;
    void* bytes = FieldReadR(size);
    FieldReadEnd();
    return bytes;
}

} // namespace nyxsdk_cm_infra
