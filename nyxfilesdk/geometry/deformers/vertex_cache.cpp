/*
 * Sets up the properties of a point cache object and of the deformer that plays it back, and
 * manages the connection between the two. Each class adds the rows of its own table after its base
 * has made its properties. The deformer keeps no pointer to its cache: the cache is a connected
 * source object, which GetCache looks up, SetCache replaces and assignment shares.
 */
#include "nyxfilesdk/geometry/deformers/vertex_cache.h"

#include "nyxfilesdk/objects/properties/property_table.h"

namespace nyxsdk_cm_infra
{

NYX_REGISTER_CLASS(KNyxCache)
NYX_REGISTER_CLASS(KNyxVertexCacheDeformer)

static const char* const kErrors[] = {
    "Point cache data is not supported on this architecture",
    "Invalid absolute path",
    "Invalid sampling rate",
    "Invalid/unspecified cache format",
    "Unsupported file version",
    "Conversion from PC2 to ZC failed",
    "Conversion from ZC to PC2 failed",
    "Cache file not found",
    "Cache file not opened",
    "Cache file could not be created",
    "Invalid open flag",
    "Error writing sample data",
    "Error reading sample data",
    "Error cache datatype not supported",
    "Invalid channel index",
    "Sampling type for this channel is irregular",
    "Error retrieving channel interpretation data",
    "Error retrieving channel sampling rate",
    "Invalid file index",
    "Error retrieving data file name",
    "Error retrieving channel start time",
    "Error retrieving channel point count",
    "Specified time is out of range",
    "internal error",
};

static constexpr KNyxPropertyRow kCacheProperties[] = {
    {PropertyMember<&KNyxCache::CacheFileName>, "CacheFileName", &DTString},
    {PropertyMember<&KNyxCache::CacheAbsoluteFileName>, "CacheAbsoluteFileName", &DTString},
    {PropertyMember<&KNyxCache::CacheFileType>, "CacheFileType", &DTEnum},
};

// The record has always counted one text less than there are.
KNyxCache::KNyxCache(KNyxSdkManager& manager, const char* name)
    : KNyxObject(manager, name), mError(kErrors, int(std::size(kErrors)) - 1)
{}

void KNyxCache::Construct(const KNyxObject* from)
{
    KNyxObject::Construct(from);
    // A cache made from nothing carries error 0 from the start, so a caller who asks for the last
    // error learns that caches aren't supported before trying an operation. With a source object
    // this step is left out.
    if (!from)
        Fail();
}

bool KNyxCache::ConstructProperties(bool forceSet)
{
    KNyxObject::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kCacheProperties, forceSet);
}

KNyxObject* KNyxCache::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
}

static constexpr KNyxPropertyRow kDeformerProperties[] = {
    {PropertyMember<&KNyxVertexCacheDeformer::ChannelName>, "ChannelName", &DTString},
    {PropertyMember<&KNyxVertexCacheDeformer::Active>, "Active", &DTBool, true},
};

bool KNyxVertexCacheDeformer::ConstructProperties(bool forceSet)
{
    KNyxDeformer::ConstructProperties(forceSet);
    return ConstructFromTable(*this, kDeformerProperties, forceSet);
}

void KNyxVertexCacheDeformer::SetCache(KNyxCache* cache)
{
    if (!cache)
        return;
    // The former cache has to go before the new one is connected. GetCache returns a single cache,
    // and with two connected it could be the old one.
    ClearCacheConnections();
    ConnectSrcObject(cache);
}

void KNyxVertexCacheDeformer::ClearCacheConnections() { DisconnectAllSrcObject(KNyxCache::ClassId); }

KNyxCache* KNyxVertexCacheDeformer::GetCache() const { return GetSrcObject<KNyxCache>(); }

KNyxVertexCacheDeformer& KNyxVertexCacheDeformer::operator=(const KNyxVertexCacheDeformer& other)
{
    if (this == &other)
        return *this;
    CopyPropertiesFrom(other);
    KNyxDeformer::operator=(other);
    // Both deformers end up connected to one cache object; the cache itself isn't copied. When the
    // other has none, null is passed and the present connection stays.
    SetCache(other.GetCache());
    return *this;
}

KNyxObject* KNyxVertexCacheDeformer::Clone(KNyxObject* container, ECloneType type) const
{
    return CloneObject(*this, container, type);
}

} // namespace nyxsdk_cm_infra
