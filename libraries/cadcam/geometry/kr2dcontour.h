// A chain of planar curves, in the order of travel. An element may itself be a contour.
#pragma once

#include <vector>

#include "cadcam/geometry/kr2dgeometryvisitor.h"

namespace cadcam {

template <class T>
class KR_EXPORT kr2dContour : public kr2dGeometry<T> {
 public:
  using Point = krTPoint2d<T>;
  using Box = kr2dBoundingBox<T>;
  using Element = misc::krAutoPointer<kr2dGeometry<T>>;

  kr2dContour() = default;
  // The polyline's segments as lines; a single point becomes a point.
  explicit kr2dContour(const kr2dPolyLine<T>& polyline) { AssignPolyLine(polyline); }
  // A new contour gets copies of all elements; an assigned one shares them with the other.
  kr2dContour(const kr2dContour& other);
  kr2dContour(kr2dContour&&) noexcept = default;
  kr2dContour& operator=(const kr2dContour&) = default;
  kr2dContour& operator=(kr2dContour&&) noexcept = default;

  void AcceptVisitor(kr2dGeometryVisitor<T>& visitor) override { visitor.Visit(*this); }
  void AcceptVisitor(kr2dGeometryConstVisitor<T>& visitor) const override { visitor.Visit(*this); }

  // Appends the element itself, no copy.
  void AddGeometry(const Element& element) { GetElements().push_back(element); }
  // Appends the other contour's elements themselves.
  void AppendContour(const kr2dContour& other);
  // Replaces all elements by the polyline's segments.
  void AssignPolyLine(const kr2dPolyLine<T>& polyline);
  // An empty element raises in every operation that reaches it.
  const std::vector<Element>& GetElements() const { return elements_; }
  std::vector<Element>& GetElements() { return storedBox_.isDirty = true, elements_; }

  // What archives keep beside the elements: a box, and whether the element list may have changed since it was
  // stored. GetBoundingBox never relies on it.
  struct StoredBox {
    Box box;
    bool isDirty = true;
  };
  const StoredBox& GetStoredBox() const { return storedBox_; }
  void SetStoredBox(const StoredBox& box) { storedBox_ = box; }

  // Whether the contour is valid with tolerance 0 and ends exactly where it starts. Empty: raises 2190.
  bool IsClosed() const;

  Box GetBoundingBox() const override;
  // An empty contour raises 2229.
  Point GetStartPoint() const override;
  Point GetEndPoint() const override;
  // Whether there are elements, all valid, each starting within the tolerance of the end of the one before.
  // With tolerance 0 the points must be equal.
  bool IsValid(T tolerance) const override;
  T GetLength() const override;
  // A point element raises "Not implemented" and leaves the contour as it was.
  void Reverse() override;

 private:
  std::vector<Element> elements_;
  StoredBox storedBox_;
};

}  // namespace cadcam
