#include "nyxfilesdk/nyxioplugins/obj/obj_content.h"

namespace nyxsdk_cm_infra
{

void KObjMesh::SortRuns()
{
    std::ranges::sort(runs, {},
                      [](const KObjRun& run) { return std::pair(unsigned(run.smoothingGroup), run.begin); });
}

KNyxVector4 KObjContent::ComputeDefaultNormal(int first) const
{
    if (corners[first] < 0 || corners[first + 1] < 0)
        return {0, 0, 0, 0};
    const KNyxVector4& origin = points[GetPoint(first)];
    KNyxVector4 normal =
        (points[GetPoint(first + 1)] - origin).CrossProduct(points[GetPoint(first + 2)] - origin);
    normal.Normalize();
    normal[3] = 0;
    return normal;
}

bool KObjContent::FillNormals(const KObjMesh& mesh)
{
    struct KMean
    {
        KNyxVector4 sum{0, 0, 0, 0};
        std::vector<int> lacking; // corners
    };
    std::map<std::pair<unsigned, int>, KMean> means; // by smoothing group and point
    bool hasFaces = false;
    for (const KObjRun& run : mesh.runs) {
        for (int begin = run.begin, end = begin; begin < run.end; begin = end) {
            hasFaces = true;
            bool isComplete = true;
            do
                isComplete &= cornerNormals[end] >= 0;
            while (corners[end++] >= 0);

            const KNyxVector4 own = ComputeDefaultNormal(begin);
            if (run.smoothingGroup == 0 && !isComplete)
                normals.Add(own);
            for (int corner = begin; corner < end; ++corner) {
                if (run.smoothingGroup != 0) {
                    KMean& mean = means[{run.smoothingGroup, GetPoint(corner)}];
                    mean.sum += cornerNormals[corner] >= 0 ? normals[cornerNormals[corner]] : own;
                    if (cornerNormals[corner] < 0)
                        mean.lacking.push_back(corner);
                } else if (cornerNormals[corner] < 0) {
                    cornerNormals.Set(corner, normals.GetCount() - 1);
                }
            }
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
