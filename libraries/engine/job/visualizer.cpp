/*
 * Passes drawings from any thread to the one viewer that is set, and drops them while there is
 * none. The group and colour belong to each thread, whereas the viewer is shared and guarded by a
 * lock. The Add methods go through Draw, which converts the points and calls the viewer under that
 * lock.
 */
#include "engine/job/visualizer.h"

#include <cmath>
#include <limits>
#include <mutex>

namespace glimpse {

Viewer::~Viewer() = default;

namespace {

struct Connection {
  std::recursive_mutex lock;  // a callback of the viewer may draw
  std::shared_ptr<Viewer> viewer;
};

// Made at the first call, so it exists even if a static object elsewhere draws while it is
// initialised.
Connection& GetConnection() {
  static Connection connection;
  return connection;
}

struct Canvas {
  std::string group = "Default";
  std::array<float, 3> colour = {1, 1, 1};
};

thread_local Canvas canvas;

template <class Action>
void WithViewer(Action action) {
  Connection& connection = GetConnection();
  const std::lock_guard guard(connection.lock);
  // This copy keeps the viewer alive until the action ends, even if a callback on this thread sets
  // another one meanwhile.
  if (const std::shared_ptr<Viewer> viewer = connection.viewer) action(*viewer);
}

// Graphics cards are slow with denormal numbers.
void Append(std::vector<float>& coordinates, const Visualizer::Point& point) {
  for (const double value : {point.x, point.y, point.z})
    coordinates.push_back(std::abs(value) < std::numeric_limits<float>::min() ? 0
                                                                              : static_cast<float>(value));
}

void Draw(Drawing::Kind kind, std::span<const Visualizer::Point> points, const std::string& text = {}) {
  if (points.empty()) return;
  WithViewer([&](Viewer& viewer) {
    Drawing drawing{kind, canvas.group, canvas.colour, {}, text};
    for (const Visualizer::Point& point : points) Append(drawing.coordinates, point);
    viewer.Add(drawing);
  });
}

}  // namespace

void Visualizer::SetViewer(std::shared_ptr<Viewer> viewer) {
  const std::lock_guard guard(GetConnection().lock);
  GetConnection().viewer = std::move(viewer);
}

void Visualizer::SetGroupVisibilityOnce(const std::string& group, bool visible) {
  // ends_with counts as 1 or 0, so "a/" becomes "a", "a//" becomes "a/", and an empty name stays
  // empty.
  canvas.group = group.substr(0, group.size() - group.ends_with('/'));
  WithViewer([&](Viewer& viewer) { viewer.SetGroupVisibility(canvas.group, visible); });
}

void Visualizer::SetColour(float red, float green, float blue) {
  canvas.colour = {red, green, blue};
}

void Visualizer::AddPoints(std::span<const Point> points) {
  Draw(Drawing::Kind::Points, points);
}

void Visualizer::AddPolyline(std::span<const Point> points) {
  std::vector<Point> ends;
  // Inner points are stored twice: A, B, C become A, B, B, C. A single point gives no line, and
  // Draw then sends nothing.
  for (size_t i = 1; i < points.size(); ++i) ends.insert(ends.end(), {points[i - 1], points[i]});
  Draw(Drawing::Kind::Lines, ends);
}

void Visualizer::AddTriangles(std::span<const Point> corners) {
  Draw(Drawing::Kind::Triangles, corners);
}

void Visualizer::AddLabel(const std::string& text, const Point& point) {
  Draw(Drawing::Kind::Labels, {&point, 1}, text);
}

void Visualizer::Show() {
  WithViewer([](Viewer& viewer) { viewer.Show(); });
}

void Visualizer::Clear() {
  WithViewer([](Viewer& viewer) { viewer.Clear(); });
}

void Visualizer::RegisterCallback(const std::string& menuEntry,
                                  std::function<void(const std::string& group)> function) {
  // Without a viewer the function is dropped; it isn't registered with one that is set later.
  WithViewer([&](Viewer& viewer) { viewer.RegisterCallback(menuEntry, std::move(function)); });
}

}  // namespace glimpse
