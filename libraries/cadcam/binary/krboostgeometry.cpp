/*
 * Saves a float contour as its base class, its elements, its stored box and the flag that the box
 * is dirty, and loads them in the same order. Elements that are contours lead back into the same
 * functions, so loading counts its depth in a helper that lives with the archive. Points and boxes
 * can also be saved and loaded alone.
 */
#include "cadcam/binary/krboostgeometry.h"

#include <boost/serialization/base_object.hpp>
#include <boost/serialization/item_version_type.hpp>

#include "cadcam/binary/krbicadcamtypes.h"

namespace cadcam {

namespace {

using boost::serialization::collection_size_type;
using boost::serialization::item_version_type;
using misc::krBIBoostArchive;
using misc::krBOBoostArchive;

// In files a list like any other of Boost's. Its size comes from outside: the list grows as elements arrive.
struct ElementList {
  std::vector<kr2dContour<float>::Element> elements;

  void serialize(krBOBoostArchive& archive, unsigned int) {
    archive << collection_size_type(elements.size()) << item_version_type(1);
    for (const auto& element : elements) archive << element;
  }
  void serialize(krBIBoostArchive& archive, unsigned int) {
    collection_size_type size;
    item_version_type itemVersion;
    // The item version is read just to get past it; the elements load the same way whatever it
    // says.
    archive >> size >> itemVersion;
    for (elements.clear(); elements.size() < size;) archive >> elements.emplace_back();
  }
};

// Of the contour that an archive is reading.
struct ContourDepth {
  // Kept per archive through get_helper, so nested contours share one count.
  int depth = 0;
};
constexpr int kDeepestArchivedContour = 200;

}  // namespace

}  // namespace cadcam

// The lists are locals, and with tracking Boost could take a later list at the same address for
// one already saved. The macro must stand at global scope and ahead of the functions that archive
// a list.
BOOST_CLASS_TRACKING(cadcam::ElementList, boost::serialization::track_never)

namespace cadcam {

krBOBoostArchive& SavePoint2d(krBOBoostArchive& archive, const krTPoint2d<float>& point) {
  return archive << point.x << point.y;
}

krBIBoostArchive& LoadPoint2d(krBIBoostArchive& archive, krTPoint2d<float>& point) {
  // Checked for each point, since points may be loaded without a contour around them.
  krBICadcamTypes2::CheckVersion(archive.GetVersion());
  return archive >> point.x >> point.y;
}

void serialize(krBOBoostArchive& archive, kr2dBoundingBox<float>& box, unsigned int) {
  SavePoint2d(archive, box.min);
  SavePoint2d(archive, box.max);
}

void serialize(krBIBoostArchive& archive, kr2dBoundingBox<float>& box, unsigned int) {
  LoadPoint2d(archive, box.min);
  LoadPoint2d(archive, box.max);
}

void serialize(krBOBoostArchive& archive, kr2dContour<float>& contour, unsigned int) {
  // Lets elements that are contours themselves be saved through pointers to their base class.
  // Loading registers at the same place, because Boost numbers classes in the order in which they
  // are registered.
  archive.register_type<kr2dContour<float>>();
  const ElementList list{std::as_const(contour).GetElements()};
  const auto& [box, isDirty] = contour.GetStoredBox();
  archive << boost::serialization::base_object<kr2dGeometry<float>>(contour) << list << box << isDirty;
}

void serialize(krBIBoostArchive& archive, kr2dContour<float>& contour, unsigned int version) {
  int& depth = archive.get_helper<ContourDepth>().depth;
  // Counts first and compares then: the 200th level still loads, the 201st raises.
  if (++depth > kDeepestArchivedContour) throw misc::krException(0, L"Contours are nested too deeply");
  archive.register_type<kr2dContour<float>>();
  ElementList list;
  archive >> boost::serialization::base_object<kr2dGeometry<float>>(contour) >> list;
  // Class version 0 has five more bytes here. Without reading them the box would start at the
  // wrong place.
  if (version == 0) {
    std::array<char, 5> unused;
    archive.load_binary(unused.data(), unused.size());
  }
  kr2dContour<float>::StoredBox box;
  archive >> box.box >> box.isDirty;
  contour.GetElements() = std::move(list.elements);
  // Set after the elements, so that the flag and box from the archive are what the contour ends up
  // with.
  contour.SetStoredBox(box);
  --depth;
}

}  // namespace cadcam
