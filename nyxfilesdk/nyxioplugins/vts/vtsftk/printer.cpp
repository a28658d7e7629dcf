/*
 * Writes formatted text to a stream one character at a time: Print walks the format and takes the
 * values in order, while PrintMatrix and PrintMapInfo only build formats and pass them back to it.
 */
#include "nyxfilesdk/nyxioplugins/vts/vtsftk/printer.h"

#include "nyxfilesdk/base/text/number_text.h"

namespace nyxsdk_cm_infra::vtsftk
{

void KPrinter::Print(std::string_view format, std::span<const KPrinted> values)
{
    for (size_t i = 0, used = 0; i < format.size(); ++i) {
        // The flag outlives the call, so a line built by several calls is indented once. A newline
        // inside a %s value does not reset it.
        if (!std::exchange(mIsInLine, format[i] != '\n'))
            std::fputs(mIndent, mStream);
        if (format[i] != '%' || format[++i] == '%') {
            std::fputc(format[i], mStream);
            continue;
        }
        // There must be a value for each conversion; surplus values are ignored.
        const KPrinted& value = values[used++];
        if (format[i] == 's') {
            Write(value.mText);
        } else if (format[i] == 'f') {
            Write(KNumberText(value.mNumber));
        } else if (format[i] == '.') {
            Write(KNumberText::Fixed(value.mNumber, format[i + 1] - '0'));
            i += 2;
        } else {
            // Going through int64_t keeps the bits of a large uint32_t: 4294967295 becomes -1,
            // which %x prints as ffffffff.
            const char conversion[] = {'%', format[i], 0};
            std::fprintf(mStream, conversion, int(int64_t(value.mNumber)));
        }
    }
}

void KPrinter::PrintMatrix(const float* matrix)
{
    for (int i = 0; i < 12; i += 3)
        (*this)("[%i] %f [%i] %f [%i] %f\n", {i, matrix[i], i + 1, matrix[i + 1], i + 2, matrix[i + 2]});
}

void KPrinter::PrintMapInfo(const meshmapvts& map)
{
    (*this)("Map Type of %i\nX Tiling of %f\nY Tiling of %f\nIcon position of %f, %f, %f\n",
            {map.maptype, map.tilex, map.tiley, map.cenx, map.ceny, map.cenz});
    PrintMatrix(map.matrix);
    (*this)("Scaling Value of %f\nPlanar Icon Width of %f\nPlanar Icon Height of %f\nCylinder Icon Height of "
            "%f\n",
            {map.scale, map.pw, map.ph, map.ch});
}

} // namespace nyxsdk_cm_infra::vtsftk
