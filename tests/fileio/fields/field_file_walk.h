/*
 * Walks through a field file recursively and reads each record over and over, each time as another
 * type, whatever it really holds. The text that it returns lets a test see that real content was
 * found; the other reads serve to provoke crashes, endless loops and bad sizes.
 */
#pragma once

#include "nyxfilesdk/base/time/time_value.h"
#include "nyxfilesdk/fileio/fields/field_file.h"

#include <string>
#include <vector>

/// Reads all that a field file has, each value as every type, as a careless reader might. Returns what the
/// texts of the values, in the order of the names.
inline void WalkBlock(nyxsdk_cm_infra::KNyx& file, std::string& text)
{
    for (int field = 0; field < file.FieldGetCount(); ++field) {
        // Instances are counted per name, so the inner index runs over the records that share this
        // name.
        const int count = file.FieldGetInstanceCount(file.FieldGetName(field));
        for (int instance = 0; instance < count; ++instance) {
            // Begins the record afresh for each type. The loop ends because each read uses up at
            // least one value.
            auto readAll = [&](auto read) {
                file.FieldReadBegin(field, instance);
                while (file.FieldReadGetRemain() > 0)
                    read();
            };
            // The argument serves for its type alone, which selects the overload of
            // FieldReadArray.
            auto readArrays = [&](auto type) {
                readAll([&] {
                    int size = 0;
                    const auto* elements = file.FieldReadArray(size, &type);
                    // Copying touches each element, so a size that is too large shows up under a
                    // memory checker.
                    std::vector copy(elements, elements + size);
                    // An empty result may leave the position where it was. Skipping one value
                    // keeps the loop from running forever.
                    if (size == 0)
                        file.FieldReadCH();
                });
            };

            // No blank at the start or after a brace, which gives text such as "Model
            // Model::A{Array".
            text += text.empty() || text.back() == '{' ? "" : " ";
            text += file.FieldGetName(field);
            readAll([&] { (text += ' ') += file.FieldReadC(); });
            readAll([&] {
                int size = 0;
                const void* bytes = file.FieldReadR(&size);
                std::string copy(static_cast<const char*>(bytes), size_t(size));
            });
            readAll([&] { file.FieldReadLL(); });
            readAll([&] { file.FieldReadI(); });
            readAll([&] { file.FieldReadShort(); });
            readAll([&] { file.FieldReadUByte(); });
            readAll([&] { file.FieldReadF(); });
            readAll([&] { file.FieldReadD(); });
            readAll([&] { file.FieldReadT(); });
            readArrays(bool());
            readArrays((signed char)(0));
            readArrays(short());
            readArrays(int());
            readArrays((long long)(0));
            readArrays(float());
            readArrays(double());
            // Relies on the record that the last readArrays began.
            if (file.FieldReadBlockBegin()) {
                text += '{';
                WalkBlock(file, text);
                text += '}';
                file.FieldReadBlockEnd();
            }
        }
    }
}
