// How the surfaces of a blade are stored: their grids and how low the ball gets. The rest follows from that.
#include <algorithm>
#include <cmath>

#include "meshtools/blades/krbladespline.h"
#include "misc/streams/krbasictypes.h"

namespace meshtools {
namespace {

using Point = krAbstractSpline::Point;
using Spline = mathdef::krTBCSpline<Point>;
using Limits = krLowSphereTransSpline::Limits;

// Reading accepts this version alone, so any change to the order or type of what is written needs
// a new number.
constexpr uint32_t kTag = 'B' | 'L' << 8 | 'S' << 16 | 'P' << 24, kVersion = 1;

[[noreturn]] void Fail() {
  throw misc::krException(0, L"meshtools::krBladeSpline::Deserialize: Serialization error");
}

// Records must consist of doubles alone, since they are written as raw values. The stored size
// counts records, not doubles.
template <class Record>
void WriteList(misc::krBOBasicTypes& basic, const std::vector<Record>& list) {
  basic.Write<uint64_t>(list.size());
  basic.WriteArray<double>(list.data(), list.size());
}

template <class Record>
std::vector<Record> ReadList(misc::krBIBasicTypes& basic) {
  std::vector<Record> list;
  basic.ReadArray<double>(list, basic.ReadSize());
  // Looks at the records as a flat row of doubles, three for a Point, so that one test refuses NaN
  // and infinity in any of them.
  const auto* values = reinterpret_cast<const double*>(list.data());
  if (!std::all_of(values, values + list.size() * (sizeof(Record) / sizeof(double)),
                   [](double value) { return std::isfinite(value); }))
    Fail();
  return list;
}

std::vector<double> ReadParams(misc::krBIBasicTypes& basic) {
  std::vector<double> params = ReadList<double>(basic);
  // Finds the first neighbours that don't rise, so 0, 0.5, 0.5 fails as well as a falling pair.
  // Fewer than two values span no grid.
  if (params.size() < 2 || std::ranges::adjacent_find(params, std::greater_equal()) != params.end()) Fail();
  return params;
}

// The order here must match ReadSpline step by step. Of the normals only the values are stored, as
// they share the closing flag and parameters of the points.
void WriteSpline(misc::krBOBasicTypes& basic, const krWrappedSplines& spline) {
  const Spline::Grid& points = spline.plainSpline->GetPoints()->GetGrid();
  basic.Write(points.isClosed);
  WriteList(basic, points.uParams);
  WriteList(basic, points.vParams);
  WriteList(basic, points.values);
  WriteList(basic, spline.plainSpline->GetNormals()->GetGrid().values);
  // Each limit is packed into a Point as u, first and second value, so that the same list format
  // serves for it.
  std::vector<Point> limits;
  for (const auto& [u, limit] : spline.lowSphTransSpline->GetLimits())
    limits.push_back({u, limit.first, limit.second});
  WriteList(basic, limits);
}

krWrappedSplines ReadSpline(misc::krBIBasicTypes& basic) {
  Spline::Grid points;
  points.isClosed = basic.Read<bool>();
  points.uParams = ReadParams(basic);
  points.vParams = ReadParams(basic);
  // Copied at this moment on purpose: flag and parameters are already read, while the values,
  // which differ, are still to come.
  Spline::Grid normals = points;
  points.values = ReadList<Point>(basic);
  normals.values = ReadList<Point>(basic);
  Limits limits;
  for (const Point& limit : ReadList<Point>(basic)) limits[limit.x] = {limit.y, limit.z};
  // The stored limits are handed over as they are, so neither the hub nor the radius of the ball
  // is needed to make the wrapped surfaces again.
  return WrapSurfaceSpline(
      misc::MakeAutoPointer<krPlainSpline>(misc::MakeAutoPointer<const Spline>(std::move(points)),
                                           misc::MakeAutoPointer<const Spline>(std::move(normals))),
      limits);
}

}  // namespace

void krBladeSpline::Serialize(misc::krBinOutputStream& stream) const {
  misc::krBOBasicTypes basic(stream);
  // Offset and tolerance are stored because the path methods need them beside the surfaces.
  basic.WriteAll(kTag, kVersion, offset_, tolerance_, static_cast<uint64_t>(splines_.size()));
  for (const krWrappedSplines& spline : splines_) WriteSpline(basic, spline);
}

void krBladeSpline::Deserialize(misc::krBinInputStream& stream) {
  misc::krBIBasicTypes basic(stream);
  uint32_t tag, version;
  // Everything is read into a separate object and moved over at the very end, so an exception on
  // the way leaves this one as it was.
  krBladeSpline read;
  basic.ReadAll(tag, version, read.offset_, read.tolerance_);
  if (tag != kTag || version != kVersion) Fail();
  for (uint64_t count = basic.ReadSize(); count > 0; --count) read.splines_.push_back(ReadSpline(basic));
  *this = std::move(read);
}

}  // namespace meshtools
