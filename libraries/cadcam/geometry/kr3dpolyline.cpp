/*
 * Appends points to a spatial polyline and moves the start of a closed one, with the storage and
 * the cycling left to krPolyLineBase.
 */
#include "cadcam/geometry/kr3dpolyline.h"

namespace cadcam {

template <class T>
void kr3dPolyLine<T>::AppendPoints(const kr3dPolyLine& source) {
  // The copy lets a polyline be appended to itself, as AddPoint may reallocate the vector being
  // read.
  const std::vector<Point> points = source.GetPoints();
  for (const Point& point : points) this->AddPoint(point);
}

template <class T>
void kr3dPolyLine<T>::SetBegin(Iterator position) {
  const std::vector<Point>& points = this->GetPoints();
  if (!this->IsClosed()) throw misc::krException(0, L"Can't cycle begin point on open polyline");
  if (position == points.end()) {
    throw misc::krException(0, L"Invalid input iterator for kr3dPolyLine::SetBegin().");
  }
  this->CycleTo(static_cast<size_t>(position - points.begin()));
}

template class kr3dPolyLine<double>;
template class kr3dPolyLine<float>;

}  // namespace cadcam
