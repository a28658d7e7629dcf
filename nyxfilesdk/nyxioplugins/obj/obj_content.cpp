#include "nyxfilesdk/nyxioplugins/obj/obj_content.h"

#include "nyxfilesdk/geometry/area_normal.h"

namespace nyxsdk_cm_infra
{
namespace
{

/// Of the faces of one smoothing group that meet in a point.
struct KMean
{
    KNyxVector4 sum{0, 0, 0, 0};
    std::vector<int> lacking; // corners
};
using KMeans = std::map<std::pair<unsigned, int>, KMean>; // by smoothing group and point

void FillFlatFace(KObjContent& content, int begin, int end)
{
    int normal = -1;
    for (int corner = begin; corner < end; ++corner) {
        if (content.cornerNormals[corner] >= 0)
            continue;
        if (normal < 0) {
            normal = content.normals.GetCount();
            content.normals.Add(content.ComputeDefaultNormal(begin));
        }
        content.cornerNormals.Set(corner, normal);
    }
}

void AddSmoothFace(const KObjContent& content, int begin, int end, unsigned smoothingGroup, KMeans& means)
{
    const KNyxVector4 own = content.ComputeDefaultNormal(begin);
    for (int corner = begin; corner < end; ++corner) {
        KMean& mean = means[{smoothingGroup, content.GetPoint(corner)}];
        const int normal = content.cornerNormals[corner];
        mean.sum += normal >= 0 ? content.normals[normal] : own;
        if (normal < 0)
            mean.lacking.push_back(corner);
    }
}

} // namespace

void KObjMesh::SortRuns()
{
    std::ranges::sort(runs, {},
                      [](const KObjRun& run) { return std::pair(unsigned(run.smoothingGroup), run.begin); });
}

KNyxVector4 KObjContent::ComputeDefaultNormal(int first) const
{
    int last = first;
    while (corners[last] >= 0)
        ++last;
    KNyxVector4 normal =
        ComputeAreaNormal(last - first + 1, [&](int corner) { return points[GetPoint(first + corner)]; });
    normal.Normalize();
    return normal;
}

bool KObjContent::FillNormals(const KObjMesh& mesh)
{
    KMeans means;
    bool hasFaces = false;
    for (const KObjRun& run : mesh.runs) {
        for (int begin = run.begin, end = begin; begin < run.end; begin = end) {
            hasFaces = true;
            while (corners[end] >= 0)
                ++end;
            ++end; // the last corner
            if (run.smoothingGroup == 0)
                FillFlatFace(*this, begin, end);
            else
                AddSmoothFace(*this, begin, end, unsigned(run.smoothingGroup), means);
        }
    }
    for (auto& [key, mean] : means) {
        if (mean.lacking.empty())
            continue;
        mean.sum.Normalize();
        normals.Add(mean.sum);
        for (int corner : mean.lacking)
            cornerNormals.Set(corner, normals.GetCount() - 1);
    }
    return hasFaces;
}

} // namespace nyxsdk_cm_infra
