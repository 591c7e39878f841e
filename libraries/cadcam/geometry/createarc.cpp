#include "cadcam/geometry/createarc.h"

#include <initializer_list>

#include "mathdef/krangles.h"

namespace geoDef {
namespace {

constexpr double kPi = mathdef::kPi, kTurn = 2 * kPi, kTolerance = 1e-12;

[[noreturn]] void Fail(const wchar_t* what) {
  throw misc::krException(0, what);
}

double GetLargestCoordinate(std::initializer_list<Vector3> points) {
  double largest = 0;
  for (const Vector3& p : points) largest = std::max({largest, std::abs(p.x), std::abs(p.y), std::abs(p.z)});
  return largest;
}

// The second axis of an arc's frame; the first points at its start. All three points are given from the
// center. The end decides the side, unless it lies on the first axis.
Vector3 GetSecondAxis(const Vector3& start, const Vector3& inner, const Vector3& end, double sweep) {
  const double size = std::abs(sweep);
  if (std::abs(size - kPi) <= kTolerance || std::abs(size - kTurn) <= kTolerance) {
    const Vector3 axis = OrthogonalOnBase(start, inner);
    return sweep < 0 ? -axis : axis;
  }
  const Vector3 axis = OrthogonalOnBase(start, end);
  const bool endIsBelow = sweep > kPi || (sweep < 0 && sweep > -kPi);
  return endIsBelow ? -axis : axis;
}

Arc3d MakeArc(const Vector3& center, double radius, const Vector3& start, const Vector3& inner,
              const Vector3& end, double sweep) {
  const krTijCoordSystem3d<double> frame(center, start.Normalized(), GetSecondAxis(start, inner, end, sweep));
  return {{radius, 0, sweep}, frame};
}

// The arc's sweep between nearly opposite ends is half a turn, whatever the inner point says about the side.
double GetSweep(const Vector3& start, const Vector3& inner, const Vector3& end, bool isHalf(double, double)) {
  if ((start - inner).Length() <= kTolerance || (end - inner).Length() <= kTolerance) {
    Fail(L"Inner point is equal with start point or end point.");
  }
  if ((start - end).Length() <= kTolerance) return kTurn;
  const Vector3 unitStart = start.Normalized(), unitEnd = end.Normalized(), cross = unitStart.Cross(unitEnd);
  const double cosine = unitStart.Dot(unitEnd), sine = cross.Length();
  if (cosine > 0 && sine <= 1e-9) return kTurn;
  if (isHalf(cosine, sine)) return kPi;
  const Vector3 normal = cross.Normalized();
  const double toInner = mathdef::SafeAtan2(start.Cross(inner).Dot(normal), start.Dot(inner));
  const double toEnd = mathdef::SafeAtan2(inner.Cross(end).Dot(normal), inner.Dot(end));
  const double sum = std::abs(toInner + toEnd);
  return toInner * toEnd >= 0 ? sum : kTurn - sum;
}

}  // namespace

Circle3d CreateCircle(const Vector3& center, double radius, const Vector3& normal) {
  Vector3 i, j;
  mathdef::GetOrthonormalPair(i, j, normal.Normalized(), true);
  return {krTCircleBase<double>(radius), krTijCoordSystem3d<double>(center, i, j)};
}

Vector3 OrthogonalOnBase(const Vector3& base, const Vector3& direction) {
  const Vector3 unit = base.Normalized();
  const Vector3 rest = direction - direction.Dot(unit) * unit;
  if (rest.Length() <= kTolerance) {
    Fail(L"Can not build orthogonal vector on base, base and direction are colinear");
  }
  return rest.Normalized();
}

double SweepThroughPoint(const Vector3& start, const Vector3& inner, const Vector3& end) {
  return GetSweep(start, inner, end,
                  [](double cosine, double) { return std::abs(cosine + 1) <= kTolerance; });
}

double SweepThroughPoint(const Vector2& start, const Vector2& inner, const Vector2& end) {
  return GetSweep({start.x, start.y, 0}, {inner.x, inner.y, 0}, {end.x, end.y, 0},
                  [](double cosine, double sine) { return cosine < 0 && sine <= 1e-9; });
}

Arc3d CreateArcThroughPoints(const Vector3& p1, const Vector3& p2, const Vector3& p3) {
  const Vector3 a = p2 - p1, b = p3 - p2, c = p1 - p3;
  const Vector3 cross = a.Cross(b);
  // Flatter ones can't be told from points on a line, nor can their ends be kept.
  const double rounding = 1e-15 * GetLargestCoordinate({p1, p2, p3}) * (a.Length() + b.Length());
  if (cross.Length() <= 1e-9 * a.Length() * b.Length() + rounding) {
    Fail(L"Passed points does not define an circle.");
  }
  const double divisor = -2 * cross.Dot(cross);
  const double alpha = c.Dot(a) * b.Dot(b) / divisor, gamma = c.Dot(b) * a.Dot(a) / divisor;
  const Vector3 center = p2 - alpha * a + gamma * b, start = p1 - center;
  // The way turns at the second point by half the sweep.
  const double sweep = 2 * std::atan2(cross.Length(), a.Dot(b));
  const krTijCoordSystem3d<double> frame(center, start.Normalized(), cross.Cross(start).Normalized());
  return {{start.Length(), 0, sweep}, frame};
}

Arc3d CreateArcFromBulge(const Vector3& start, const Vector3& end, const Vector3& normal, double bulge) {
  const Vector3 chord = end - start;
  if (std::abs(normal.Dot(chord)) > kTolerance * std::max(1.0, GetLargestCoordinate({start, end}))) {
    Fail(L"start and end point must be in the same plane defined by normalToPlane");
  }
  const double size = std::abs(bulge);
  if (size <= kTolerance) Fail(L"Zero bulge factor not allowed");
  const double radius = chord.Length() / (4 * size) * (size * size + 1);
  const double sweep = bulge > 0 ? 4 * std::atan(size) : 4 * std::atan(size) - kTurn;

  const Vector3 along = chord.Normalized(), left = normal.Cross(along).Normalized();
  const double length = chord.Dot(along), height = (1 / size - size) * 0.25 * length;
  const Vector3 middle = start + along * (length * 0.5), center = middle + left * height;
  const Vector3 inner = middle + left * (bulge > 0 ? height - radius : height + radius);
  return MakeArc(center, radius, start - center, inner - center, end - center, sweep);
}

Helix3d CreateHelixFromArc(const Arc3d& arc, double risePerRadian) {
  return {{arc.GetRadius(), arc.GetSweepAngle(), risePerRadian}, GetijkCoordSystem3d(arc.GetCoordSystem())};
}

}  // namespace geoDef
