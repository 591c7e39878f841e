// Analytic curves and surfaces: a shape in its own local frame, and the same shape placed by a coordinate
// system. Angles are in radians.
#pragma once

#include "cadcam/geometry/krtcoordsystem.h"

namespace geoDef {

// Lies on the local x axis, its middle at the origin.
template <class T>
class krTSegmentBase {
 public:
  explicit krTSegmentBase(T length) : length_(length) {}
  T GetLength() const { return length_; }

 private:
  T length_;
};

// A radius of 0 or less is stored as 0, also for the sphere.
template <class T>
class krTCircleBase {
 public:
  explicit krTCircleBase(T radius) : radius_(radius > 0 ? radius : 0) {}
  T GetRadius() const { return radius_; }

 private:
  T radius_;
};

template <class T>
class krTSphereBase : public krTCircleBase<T> {
 public:
  using krTCircleBase<T>::krTCircleBase;
};

template <class T>
class krTTorusBase {
 public:
  // The radius of the tube, and the distance of the tube's center from the axis.
  krTTorusBase(T tubeRadius, T centerRadius) : tubeRadius_(tubeRadius), centerRadius_(centerRadius) {}
  T GetTubeRadius() const { return tubeRadius_; }
  T GetCenterRadius() const { return centerRadius_; }

 private:
  T tubeRadius_, centerRadius_;
};

// Runs from the start angle on, from the first towards the second axis for a positive sweep.
template <class T>
class krTArcCircleBase {
 public:
  krTArcCircleBase(T radius, T startAngle, T sweepAngle)
      : radius_(radius), startAngle_(startAngle), sweepAngle_(sweepAngle) {}
  T GetRadius() const { return radius_; }
  T GetStartAngle() const { return startAngle_; }
  T GetSweepAngle() const { return sweepAngle_; }

 private:
  T radius_, startAngle_, sweepAngle_;
};

// The radii lie along the first and the second axis.
template <class T>
class krTEllipseBase {
 public:
  krTEllipseBase(T firstRadius, T secondRadius) : firstRadius_(firstRadius), secondRadius_(secondRadius) {}
  T GetFirstRadius() const { return firstRadius_; }
  T GetSecondRadius() const { return secondRadius_; }

 private:
  T firstRadius_, secondRadius_;
};

// Its angles are those of the circle that the ellipse was made from by stretching.
template <class T>
class krTArcEllipseBase : public krTEllipseBase<T> {
 public:
  krTArcEllipseBase(T firstRadius, T secondRadius, T startAngle, T sweepAngle)
      : krTEllipseBase<T>(firstRadius, secondRadius), startAngle_(startAngle), sweepAngle_(sweepAngle) {}
  T GetStartAngle() const { return startAngle_; }
  T GetSweepAngle() const { return sweepAngle_; }

 private:
  T startAngle_, sweepAngle_;
};

// Starts on the first axis and winds about the third.
template <class T>
class krTHelixBase {
 public:
  krTHelixBase(T radius, T sweepAngle, T risePerRadian)
      : radius_(radius), risePerRadian_(risePerRadian), sweepAngle_(sweepAngle) {}
  T GetRadius() const { return radius_; }
  T GetRisePerRadian() const { return risePerRadian_; }
  T GetSweepAngle() const { return sweepAngle_; }

 private:
  T radius_, risePerRadian_, sweepAngle_;
};

// A shape in space, or in the plane, with its own copy of the coordinate system that places it.
template <class Base, class CoordSystem>
class krTGeometry : public Base {
 public:
  krTGeometry(const Base& base, const CoordSystem& system) : Base(base), system_(system) {}
  const CoordSystem& GetCoordSystem() const { return system_; }

 private:
  CoordSystem system_;
};

template <class T, class CoordSystem>
using krTCircle = krTGeometry<krTCircleBase<T>, CoordSystem>;
template <class T, class CoordSystem>
using krTArcCircle = krTGeometry<krTArcCircleBase<T>, CoordSystem>;
template <class T, class CoordSystem>
using krTEllipse = krTGeometry<krTEllipseBase<T>, CoordSystem>;
template <class T, class CoordSystem>
using krTArcEllipse = krTGeometry<krTArcEllipseBase<T>, CoordSystem>;

template <class T, class CoordSystem>
class krTSegment : public krTGeometry<krTSegmentBase<T>, CoordSystem> {
 public:
  using Vector = typename CoordSystem::Vector;
  using krTGeometry<krTSegmentBase<T>, CoordSystem>::krTGeometry;
  krTSegment(const Vector& start, const Vector& end)
      : krTSegment(krTSegmentBase<T>((end - start).Length()),
                   CoordSystem((start + end) * T(0.5), {(end - start).Normalized()})) {}

  // The start for corner 1, the end for corner 2; any other raises.
  void GetCorner(Vector& result, int corner) const {
    if (corner != 1 && corner != 2) throw misc::krException(0, L"Unknown Segment corner type.");
    Vector local;
    local.x = (corner == 1 ? T(-0.5) : T(0.5)) * this->GetLength();
    result = this->GetCoordSystem().LocalToWorld(local);
  }
};

template <class T, class CoordSystem>
class krTHelix : public krTGeometry<krTHelixBase<T>, CoordSystem> {
 public:
  using krTGeometry<krTHelixBase<T>, CoordSystem>::krTGeometry;
  typename CoordSystem::Vector GetPointAt(T angle) const {
    const T radius = this->GetRadius();
    return this->GetCoordSystem().LocalToWorld(
        {radius * std::cos(angle), radius * std::sin(angle), this->GetRisePerRadian() * angle});
  }
};

}  // namespace geoDef

// Raised for data that make no valid curve or surface; each code has one fixed text.
class KR_EXPORT krgeoDefException : public misc::krExceptionOf<krgeoDefException> {
 public:
  explicit krgeoDefException(unsigned int code, const misc::krException* earlier = nullptr);
};
