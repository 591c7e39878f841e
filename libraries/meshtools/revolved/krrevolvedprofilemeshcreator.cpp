/*
 * Turns profiles, lines of axial position and radius, into one triangle mesh around the z axis and
 * can then move it to another axis. A profile is tidied, closed down to the axis and stored; the
 * slice count is then taken from the largest stored radius, so profiles have to be set first. To
 * build the mesh, each profile point becomes a ring of points and each segment a band of
 * triangles, with normals of its own at both ends. All profiles add to the same arrays, which are
 * handed to the mesh at the end.
 */
#include "meshtools/revolved/krrevolvedprofilemeshcreator.h"

#include <algorithm>
#include <cmath>

#include "cadcam/measure/kr2dgeometrypolygonizer.h"
#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/mesh/transformmesh.h"
#include "cadcam/mesh/updatefacenormals.h"
#include "cadcam/profiles/krrevolvedprofilenormalization.h"
#include "mathdef/krangles.h"
#include "meshtools/revolved/krrotationutils.h"

namespace meshtools {
namespace {

using cadcam::krTMesh;
using PolyLine = cadcam::kr2dPolyLine<double>;
using PlanePoint = cadcam::krTPoint2d<double>;
using Point = cadcam::krTPoint3d<double>;

constexpr double kPrecision = 1e-12;
constexpr double kSmoothingAngle = 15;

void SwapCoordinates(PolyLine& polyline) {
  for (PlanePoint& p : polyline.GetPoints()) std::swap(p.x, p.y);
}

// The normalization takes the radius in x, so the coordinates are swapped for it and swapped back
// afterwards. An empty result tells SetProfile to refuse the profile.
PolyLine Normalize(PolyLine profile) {
  SwapCoordinates(profile);
  const auto contour =
      cadcam::krRevolvedProfileNormalization::ToNormedProfile(cadcam::kr2dContour<double>(profile), 1e-5);
  if (contour.GetElements().empty()) return {};
  profile = cadcam::kr2dGeometryPolygonizer<double>::Polygonize(contour, 0);
  SwapCoordinates(profile);
  return profile;
}

// Needs at least one point. A profile that ends where it starts is a ring already and stays as it
// is. An open one from (0, 5) to (10, 5) becomes (0, 0), (0, 5), (10, 5), (10, 0), which adds both
// end faces.
void CloseToAxis(PolyLine& profile) {
  std::vector<PlanePoint>& points = profile.GetPoints();
  if (points.front() == points.back()) return;
  if (points.front().y != 0) points.insert(points.begin(), {points.front().x, 0});
  if (std::abs(points.back().y) > kPrecision) points.push_back({points.back().x, 0});
}

// The normal at one end of a profile's segment.
struct Normal {
  double axial;
  int facing;  // 1 away from the axis, -1 towards it, 0 along it

  // Follows from unit length, so changing axial alone keeps the normal a unit vector: 0.6 gives
  // 0.8, or -0.8 when facing the axis. The lower bound of 0 catches an axial value rounded
  // slightly beyond 1.
  double GetRadial() const { return (facing < 0 ? -1 : 1) * std::sqrt(std::max(0.0, 1 - axial * axial)); }
};

struct SegmentNormals {
  Normal start, end;
};

// Compares the cosine of the angle between both normals, so sharper bends keep two normals and a
// visible edge. A normal along the axis has no side of its own and takes the other's, or else the
// averaged one would have no defined radial sign.
void Smooth(Normal& a, Normal& b) {
  static const double kCosine = mathdef::CosDeg(kSmoothingAngle);
  if (a.GetRadial() * b.GetRadial() + a.axial * b.axial <= kCosine) return;
  a.axial = b.axial = (a.axial + b.axial) * 0.5;
  if (a.facing == 0) a.facing = b.facing;
  if (b.facing == 0) b.facing = a.facing;
}

std::vector<SegmentNormals> GetSegments(const std::vector<PlanePoint>& profile) {
  std::vector<SegmentNormals> segments;
  for (size_t i = 1; i < profile.size(); ++i) {
    const PlanePoint direction = (profile[i] - profile[i - 1]).Normalized();
    const bool isAcross = std::abs(direction.x) <= kPrecision;
    // The direction turned left by a quarter. A line towards larger x, (1, 0), gets axial 0 and
    // faces outwards; one that climbs from the axis, (0, 1), gets axial -1 and faces back along
    // the axis.
    const Normal normal{-direction.y, isAcross ? 0 : direction.x > 0 ? 1 : -1};
    SegmentNormals segment{normal, normal};
    if (!segments.empty()) Smooth(segments.back().end, segment.start);
    // A tip has a single normal, along the axis.
    const auto straighten = [](Normal& n) { n.axial = n.axial > 0 ? 1 : n.axial < 0 ? -1 : 0; };
    // Has to follow the smoothing, which could tilt the normal again. The exact 1 or -1 is what
    // AddNormals looks for to store a single normal.
    if (std::abs(profile[i - 1].y) <= kPrecision) straighten(segment.start);
    if (std::abs(profile[i].y) <= kPrecision) straighten(segment.end);
    segments.push_back(segment);
  }
  return segments;
}

// What a point of the profile becomes: one item for each slice, or a single one for all.
struct Ring {
  size_t first;
  bool isSingle;
  // With first at 10, slice 3 is item 13 of a full ring, but item 10 of a single one. Callers thus
  // need not care which kind they have.
  uint32_t operator[](size_t slice) const { return static_cast<uint32_t>(isSingle ? first : first + slice); }
};

class Revolver {
 public:
  explicit Revolver(uint32_t slices) : directions_(slices) {
    for (uint32_t k = 0; k < slices; ++k) {
      PlanePoint& d = directions_[k];
      // With 12 slices the angles are multiples of 30 degrees, and slices 0, 3, 6 and 9 are
      // rounded to exact zeros and ones.
      mathdef::FastSinCos(2 * mathdef::kPi * k / slices, d.y, d.x);
      // Exact at the quarters.
      if (4 * k % slices == 0) d = {std::round(d.x), std::round(d.y)};
    }
  }

  void AddProfile(const std::vector<PlanePoint>& profile) {
    const std::vector<SegmentNormals> segments = GetSegments(profile);
    std::vector<Ring> rings;
    for (const PlanePoint& p : profile)
      rings.push_back(AddRing(points_, p.x, p.y, std::abs(p.y) <= kPrecision));
    // The last faces then join the points of the first ring, which closes the surface without a
    // seam of doubled points.
    if (profile.front() == profile.back()) rings.back() = rings.front();
    for (size_t i = 0; i < segments.size(); ++i) {
      // Points are shared between neighbouring segments, normals are added for each segment, so an
      // edge can be sharp. The two AddNormals calls may run in either order, as each returns the
      // start of its own items.
      AddFaces(rings[i], rings[i + 1], AddNormals(segments[i].start), AddNormals(segments[i].end));
    }
  }

  // Moves the arrays out, so it is the last call on a revolver. The triangles carry only corner
  // normals until the face normals are computed here.
  misc::krAutoPointer<krTMesh<double>> GetMesh(measures::krUnitsFactory::Units units) {
    auto mesh = misc::MakeAutoPointer<krTMesh<double>>(units);
    mesh->SetArrays(std::move(points_), std::move(triangles_), std::move(normals_));
    cadcam::UpdateFaceNormals(*mesh);
    return mesh;
  }

 private:
  // Serves points and normals alike. A single item lies on the axis, and its radial part is
  // dropped.
  Ring AddRing(std::vector<Point>& target, double axial, double radial, bool isSingle) const {
    const Ring ring{target.size(), isSingle};
    if (isSingle) {
      target.emplace_back(0, 0, axial);
    } else {
      for (const PlanePoint& d : directions_) target.emplace_back(radial * d.x, radial * d.y, axial);
    }
    return ring;
  }
  Ring AddNormals(const Normal& normal) {
    return AddRing(normals_, normal.axial, normal.GetRadial(), std::abs(normal.axial) == 1);
  }

  // The corner order makes triangles face the same way as the normals from GetSegments. Where
  // start is a single point, corners 0 and 1 coincide and the first triangle drops out; where end
  // is one, corners 2 and 3 coincide and the second does. A fan around the axis remains.
  void AddFaces(const Ring& start, const Ring& end, const Ring& startNormals, const Ring& endNormals) {
    for (size_t k = 0; k < directions_.size(); ++k) {
      const size_t next = (k + 1) % directions_.size();
      const Corner corners[] = {{start[k], startNormals[k]},
                                {start[next], startNormals[next]},
                                {end[k], endNormals[k]},
                                {end[next], endNormals[next]}};
      AddTriangle(corners[0], corners[1], corners[2]);
      AddTriangle(corners[2], corners[1], corners[3]);
    }
  }

  struct Corner {
    uint32_t point, normal;
  };
  // Triangles without an area lie at the axis.
  void AddTriangle(const Corner& a, const Corner& b, const Corner& c) {
    if (!validity_.IsValidTriangle(points_[a.point], points_[b.point], points_[c.point])) return;
    cadcam::krTTriangle<double>& triangle = triangles_.emplace_back(a.point, b.point, c.point);
    triangle.cornerNormals[0] = a.normal;
    triangle.cornerNormals[1] = b.normal;
    triangle.cornerNormals[2] = c.normal;
  }

  std::vector<PlanePoint> directions_;  // cosine and sine of each slice
  std::vector<Point> points_, normals_;
  std::vector<cadcam::krTTriangle<double>> triangles_;
  const cadcam::krTriangleCollector<double> validity_{kPrecision};
};

}  // namespace

bool krRevolvedProfileMeshCreator::SetProfile(const PolyLine& profile) {
  if (profile.GetPoints().empty()) return false;
  PolyLine normalized = Normalize(profile);
  if (normalized.GetPoints().empty()) return false;
  CloseToAxis(normalized);
  profiles_.push_back(std::move(normalized));
  return true;
}

void krRevolvedProfileMeshCreator::SetNumberOfSlicesFromTolerance(double tolerance,
                                                                  bool roundUpToMultipleOf4) {
  double radius = 0;
  for (const PolyLine& profile : profiles_) {
    for (const PlanePoint& p : profile.GetPoints()) radius = std::max(radius, std::abs(p.y));
  }
  // Also raised when no profile has been stored.
  if (radius <= kPrecision) throw misc::krException(0, L"Profile could not be revolved. ( maxRadius = 0)");
  // Written as a negation so that a tolerance that is not a number is refused too.
  if (!(tolerance > kPrecision)) throw misc::krException(0, L"Profile could not be revolved.(tolerance = 0)");
  double slices = 12;
  if (radius > tolerance) {
    // A chord over the angle step lies radius * (1 - cos(step / 2)) inside the circle at its
    // middle. Radius 10 and tolerance 0.01 give a step of about 0.0894 and 70 slices, or 72 when
    // rounded up to a multiple of 4. The lower bound keeps the division finite.
    const double step = std::max(2 * mathdef::SafeAcos(1 - tolerance / radius, 1e-10), 1e-12);
    slices = std::max(slices, std::floor(2 * mathdef::kPi / step));
    // Chords need not be shorter than the tolerance.
    const double most = std::floor(2 * mathdef::kPi * radius / tolerance);
    if (most >= 1) slices = std::min(slices, most);
  }
  // Checked before the conversion, so the number fits the integer.
  if (slices > 1e6) throw misc::krException(0, L"Profile could not be revolved. (tolerance too small)");
  slices_ = static_cast<uint32_t>(slices);
  // With a multiple of 4, each circle has points exactly on both cross axes and so reaches its
  // full width there.
  if (roundUpToMultipleOf4) slices_ = (slices_ + 3) / 4 * 4;
}

// Leaves the stored profiles alone, so it can be called again with other units. Without a call for
// the slice count, the default applies.
misc::krAutoPointer<krTMesh<double>> krRevolvedProfileMeshCreator::CreateMesh(Units units) const {
  if (profiles_.empty()) return {};
  Revolver revolver(slices_);
  for (const PolyLine& profile : profiles_) revolver.AddProfile(profile.GetPoints());
  return revolver.GetMesh(units);
}

misc::krAutoPointer<krTMesh<double>> RevolveProfileAroundAxis(PolyLine profile, const Point& axisDirection,
                                                              const Point& axisPoint, double tolerance,
                                                              measures::krUnitsFactory::Units units,
                                                              bool isRadiusFirst) {
  krRevolvedProfileMeshCreator creator;
  if (isRadiusFirst) SwapCoordinates(profile);
  if (profile.GetPoints().size() < 2) return misc::MakeAutoPointer<krTMesh<double>>(units);
  creator.SetProfile(profile);
  // If the profile was refused above, none is stored and this raises.
  creator.SetNumberOfSlicesFromTolerance(tolerance, true);
  auto mesh = creator.CreateMesh(units);
  // Carries the z axis, about which the mesh was made, onto the wanted direction. A zero direction
  // raises.
  const auto rotation =
      cadcam::krRotationUtils::CalculateRotationAxisAndAngleInDegrees({0, 0, 1}, axisDirection);
  cadcam::krMatrix<double, 3, 3> matrix;
  matrix.SetRotationAroundAxis(rotation.axis, rotation.degrees);
  cadcam::TransformMesh(*mesh, matrix, axisPoint);
  return mesh;
}

}  // namespace meshtools
