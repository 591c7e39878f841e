/*
 * Edits and measures a planar polyline through the point vector that krPolyLineBase holds.
 * Appending goes through AddPoint, which drops a point too near the last one, while removing and
 * turning write to the vector directly. Closedness is no stored flag: it is read from the points
 * each time, so an edit can change it.
 */
#include "cadcam/geometry/kr2dpolyline.h"

#include "mathdef/krangles.h"

namespace cadcam {
namespace {

template <class T>
[[noreturn]] void Throw(const wchar_t* function, const wchar_t* text) {
  const misc::krstring type = std::is_same_v<T, float> ? L"<float>::" : L"<double>::";
  throw misc::krException(0, L"cadcam::kr2dPolyLine" + type + function + L": " + text);
}

}  // namespace

template <class T>
void kr2dPolyLine<T>::AppendPoints(const kr2dPolyLine& source) {
  // Both values are taken before the first AddPoint, so a polyline can be appended to itself. The
  // size test matters because a single point equals itself and so counts as closed.
  const bool close = source.IsClosed() && source.GetPoints().size() >= 2;
  const std::vector<Point> points = source.GetPoints();
  for (const Point& point : points) this->AddPoint(point);
  // Close returns to the start of this polyline, not to that of the source.
  if (close) this->Close();
}

template <class T>
void kr2dPolyLine<T>::RemovePoint(Iterator position) {
  if (position == this->GetPoints().end()) Throw<T>(L"RemovePoint", L"End point can't be removed");
  // The closing point is an element of its own: erasing the first point of A B C A leaves the open
  // B C A.
  this->GetPoints().erase(position);
}

template <class T>
void kr2dPolyLine<T>::SetBegin(Iterator position) {
  const std::vector<Point>& points = this->GetPoints();
  if (!this->IsClosed()) Throw<T>(L"SetBegin", L"Can't cycle begin point on open polyline.");
  if (position == points.end()) Throw<T>(L"SetBegin", L"Invalid input iterator");
  this->CycleTo(static_cast<size_t>(position - points.begin()));
}

template <class T>
void kr2dPolyLine<T>::Rotate(T degrees) {
  if (std::abs(degrees) <= T(1e-12)) return;
  const T angle = degrees * T(mathdef::kDegToRad);
  const T cosine = mathdef::FastCos(angle), sine = mathdef::FastSin(angle);
  // Both new coordinates are computed before p is assigned, so the second still reads the old p.x.
  for (Point& p : this->GetPoints()) p = {p.x * cosine - p.y * sine, p.y * cosine + p.x * sine};
}

template <class T>
T kr2dPolyLine<T>::SignedArea() const {
  const std::vector<Point>& points = this->GetPoints();
  // This comes before IsClosed, which raises on an empty polyline.
  if (points.size() < 2) return 0;
  if (!this->IsClosed()) throw krcadcamException(2192);
  T sum = 0;
  // The closing segment is already in the list, so no wrap-around term is needed. For (0,0) (2,0)
  // (2,1) (0,0) the products are 0, 2 and 0, which gives an area of 1.
  for (size_t i = 1; i < points.size(); ++i) sum += points[i - 1].Cross(points[i]);
  return sum / 2;
}

template class kr2dPolyLine<double>;
template class kr2dPolyLine<float>;

}  // namespace cadcam
