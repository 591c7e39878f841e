#include "cadcam/geometry/kr2dcontour.h"

#include <algorithm>

#include "cadcam/geometry/kr2dpoint.h"
#include "cadcam/geometry/kr2dpolyline.h"
#include "cadcam/geometry/krgeometrycopy.h"

namespace cadcam {

template <class T>
kr2dContour<T>::kr2dContour(const kr2dContour& other) : storedBox_(other.storedBox_) {
  elements_.reserve(other.elements_.size());
  for (const Element& element : other.elements_) {
    elements_.push_back(krGeometryCopy::Copy2dGeometry<T>(*element));
  }
}

template <class T>
void kr2dContour<T>::AppendContour(const kr2dContour& other) {
  const std::vector<Element> added = other.elements_;  // the other may be this contour
  GetElements().insert(elements_.end(), added.begin(), added.end());
}

template <class T>
void kr2dContour<T>::AssignPolyLine(const kr2dPolyLine<T>& polyline) {
  const std::vector<Point>& points = polyline.GetPoints();
  std::vector<Element> elements;
  elements.reserve(points.size());
  if (points.size() == 1) elements.push_back(misc::MakeAutoPointer<kr2dPoint<T>>(points[0]));
  for (size_t i = 1; i < points.size(); ++i) {
    elements.push_back(misc::MakeAutoPointer<kr2dLine<T>>(points[i - 1], points[i]));
  }
  GetElements() = std::move(elements);
}

template <class T>
bool kr2dContour<T>::IsClosed() const {
  if (elements_.empty()) throw krcadcamException(2190);
  return IsValid(0) && GetStartPoint() == GetEndPoint();
}

template <class T>
auto kr2dContour<T>::GetBoundingBox() const -> Box {
  Box box;
  for (const Element& element : elements_) box.Extend(element->GetBoundingBox());
  return box;
}

template <class T>
auto kr2dContour<T>::GetStartPoint() const -> Point {
  if (elements_.empty()) throw krcadcamException(2229);
  return elements_.front()->GetStartPoint();
}

template <class T>
auto kr2dContour<T>::GetEndPoint() const -> Point {
  if (elements_.empty()) throw krcadcamException(2229);
  return elements_.back()->GetEndPoint();
}

template <class T>
bool kr2dContour<T>::IsValid(T tolerance) const {
  for (size_t i = 0; i < elements_.size(); ++i) {
    if (!elements_[i]->IsValid(tolerance)) return false;
    if (i == 0) continue;
    const Point end = elements_[i - 1]->GetEndPoint(), start = elements_[i]->GetStartPoint();
    if (tolerance == 0 ? end != start : !(SquaredDistance(end, start) <= tolerance * tolerance)) return false;
  }
  return !elements_.empty();
}

template <class T>
T kr2dContour<T>::GetLength() const {
  T length = 0;
  for (const Element& element : elements_) length += element->GetLength();
  return length;
}

template <class T>
void kr2dContour<T>::Reverse() {
  size_t reversed = 0;
  try {
    for (; reversed < elements_.size(); ++reversed) elements_[reversed]->Reverse();
  } catch (...) {
    while (reversed > 0) elements_[--reversed]->Reverse();
    throw;
  }
  std::reverse(GetElements().begin(), elements_.end());
}

template class kr2dContour<double>;
template class kr2dContour<float>;

}  // namespace cadcam
