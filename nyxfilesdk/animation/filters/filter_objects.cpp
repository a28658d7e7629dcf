/*
 * Registers the filter object classes, the base class and the concrete ones alike, with the object
 * system of the library.
 */
#include "nyxfilesdk/animation/filters/filter_objects.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxKFCurveFilters)
NYX_REGISTER_CLASS(KNyxKFCurveFilterConstantKeyReducer)
NYX_REGISTER_CLASS(KNyxKFCurveFilterMatrixConverter)
NYX_REGISTER_CLASS(KNyxKFCurveFilterResample)
NYX_REGISTER_CLASS(KNyxKFCurveFilterUnroll)
NYX_REGISTER_CLASS(KNyxKFCurveFilterTSS)

} // namespace nyxsdk_cm_infra
