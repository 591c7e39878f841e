// The primitive solids: box, sphere, closed torus, cylinder, cone and truncated cone.
//
// Shapes don't change once they are made, except by assignment.
#pragma once

#include <cstdint>

#include "cadcam/geometry/kr3dobjectvisitor.h"

namespace cadcam {

template <class T>
class kr3dShape : public kr3dObject<T> {
 public:
  using Point = krTPoint3d<T>;

  using kr3dObject<T>::AcceptVisitor;
  void AcceptVisitor(kr3dObjectVisitor<T>& visitor) override { visitor.Visit(*this); }
  void AcceptVisitor(kr3dObjectVisitor<T>& visitor) const override { visitor.Visit(*this); }
  // Calls the visitor's operation for the shape's own class.
  virtual void AcceptShapeVisitor(kr3dShapeVisitor<T>& visitor) const = 0;
  virtual bool IsValid() const { return true; }
  virtual T GetVolume() const = 0;
  virtual T GetSurfaceArea() const = 0;
};

// Edges along x, y and z, turned around an axis through the centre.
template <class T>
class krBox : public kr3dShape<T> {
 public:
  using Point = krTPoint3d<T>;

  krBox() : krBox({0, 0, 0}, {50, 50, 50}) {}
  // The axis has any length but 0; the angle is in degrees.
  krBox(const Point& center, const Point& edgeLengths, const Point& axis = {0, 0, 1}, T angle = 0)
      : center_(center), edgeLengths_(edgeLengths), axis_(axis), angle_(angle) {}

  const Point& GetCenter() const { return center_; }
  const Point& GetEdgeLengths() const { return edgeLengths_; }
  const Point& GetAxis() const { return axis_; }
  T GetAngle() const { return angle_; }
  // The corner at the lower (0) or upper (1) end of each edge. An axis of length 0 raises 2189.
  Point GetCorner(int i, int j, int k) const;

  void AcceptShapeVisitor(kr3dShapeVisitor<T>& visitor) const override { visitor.Visit(*this); }
  kr3dBoundingBox<T> GetBoundingBox() const override;
  T GetVolume() const override;
  T GetSurfaceArea() const override;

 private:
  Point center_, edgeLengths_, axis_;
  T angle_;
};

template <class T>
class krSphere : public kr3dShape<T> {
 public:
  using Point = krTPoint3d<T>;

  krSphere() : krSphere({0, 0, 0}, 100) {}
  krSphere(const Point& center, T radius) : center_(center), radius_(radius) {}

  const Point& GetCenter() const { return center_; }
  T GetRadius() const { return radius_; }

  void AcceptShapeVisitor(kr3dShapeVisitor<T>& visitor) const override { visitor.Visit(*this); }
  kr3dBoundingBox<T> GetBoundingBox() const override;
  T GetVolume() const override;
  T GetSurfaceArea() const override;

 private:
  Point center_;
  T radius_;
};

// A torus with its hole filled: all points within the minor radius of a flat disc. The disc stands upright on
// the middle of the axis, and the solid reaches from the first centre to the second.
template <class T>
class krClosedTorus : public kr3dShape<T> {
 public:
  using Point = krTPoint3d<T>;

  krClosedTorus() : krClosedTorus({0, 0, 0}, {0, 0, 50}, 100) {}
  // The radius is the disc's. Equal centres raise.
  krClosedTorus(const Point& center1, const Point& center2, T radius);

  const Point& GetCenter1() const { return center1_; }
  const Point& GetCenter2() const { return center2_; }
  T GetRadius() const { return radius_; }
  T GetMinorRadius() const { return Distance(center1_, center2_) / 2; }

  void AcceptShapeVisitor(kr3dShapeVisitor<T>& visitor) const override { visitor.Visit(*this); }
  kr3dBoundingBox<T> GetBoundingBox() const override;
  // Not implemented: both raise.
  T GetVolume() const override;
  T GetSurfaceArea() const override;

 private:
  Point center1_, center2_;
  T radius_;
};

// The parts of a shape's surface that its area counts; they are added up.
enum krShapeFaces : uint32_t { LateralFace = 1, BottomFace = 2, TopFace = 4, AllFaces = 7 };

// A shape of revolution: its axis runs from the first centre, at the bottom, to the second.
template <class T>
class krCenterlineShape : public kr3dShape<T> {
 public:
  using Point = krTPoint3d<T>;

  const Point& GetCenter1() const { return center1_; }
  const Point& GetCenter2() const { return center2_; }
  uint32_t GetFaces() const { return faces_; }
  T GetHeight() const { return Distance(center1_, center2_); }

 protected:
  // Equal centres raise.
  krCenterlineShape(const Point& center1, const Point& center2, uint32_t faces);

 private:
  Point center1_, center2_;
  uint32_t faces_;
};

template <class T>
class krCylinder : public krCenterlineShape<T> {
 public:
  using Point = krTPoint3d<T>;

  krCylinder() : krCylinder({0, 0, -50}, {0, 0, 50}, 50) {}
  krCylinder(const Point& center1, const Point& center2, T radius, uint32_t faces = AllFaces)
      : krCenterlineShape<T>(center1, center2, faces), radius_(radius) {}

  T GetRadius() const { return radius_; }

  void AcceptShapeVisitor(kr3dShapeVisitor<T>& visitor) const override { visitor.Visit(*this); }
  kr3dBoundingBox<T> GetBoundingBox() const override;
  T GetVolume() const override;
  T GetSurfaceArea() const override;

 private:
  T radius_;
};

template <class T>
class krTruncatedCone : public krCenterlineShape<T> {
 public:
  using Point = krTPoint3d<T>;

  krTruncatedCone() : krTruncatedCone({0, 0, -50}, 50, {0, 0, 50}, 0) {}
  krTruncatedCone(const Point& center1, T radius1, const Point& center2, T radius2, uint32_t faces = AllFaces)
      : krCenterlineShape<T>(center1, center2, faces), radius1_(radius1), radius2_(radius2) {}

  T GetRadius1() const { return radius1_; }
  T GetRadius2() const { return radius2_; }

  void AcceptShapeVisitor(kr3dShapeVisitor<T>& visitor) const override { visitor.Visit(*this); }
  kr3dBoundingBox<T> GetBoundingBox() const override;
  T GetVolume() const override;
  T GetSurfaceArea() const override;

 private:
  T radius1_, radius2_;
};

// The apex is the second centre.
template <class T>
class krCone : public krTruncatedCone<T> {
 public:
  using Point = krTPoint3d<T>;

  krCone() : krCone({0, 0, 0}, 50, {0, 0, 100}) {}
  krCone(const Point& base, T radius, const Point& apex, uint32_t faces = AllFaces)
      : krTruncatedCone<T>(base, radius, apex, 0, faces) {}

  void AcceptShapeVisitor(kr3dShapeVisitor<T>& visitor) const override { visitor.Visit(*this); }
};

extern template class KR_EXPORT krBox<double>;
extern template class KR_EXPORT krBox<float>;
extern template class KR_EXPORT krSphere<double>;
extern template class KR_EXPORT krSphere<float>;
extern template class KR_EXPORT krClosedTorus<double>;
extern template class KR_EXPORT krClosedTorus<float>;
extern template class KR_EXPORT krCenterlineShape<double>;
extern template class KR_EXPORT krCenterlineShape<float>;
extern template class KR_EXPORT krCylinder<double>;
extern template class KR_EXPORT krCylinder<float>;
extern template class KR_EXPORT krTruncatedCone<double>;
extern template class KR_EXPORT krTruncatedCone<float>;
extern template class KR_EXPORT krCone<double>;
extern template class KR_EXPORT krCone<float>;

}  // namespace cadcam
