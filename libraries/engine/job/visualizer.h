// Drawings for developers: strategies show the geometry of their intermediate stages when asked to.
//
// A viewer that the host attaches shows them. Without one all of this has no effect.
#pragma once

#include <array>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "mathdef/krtpoint.h"
#include "platform/os/krexport.h"

namespace glimpse {

struct Drawing {
  enum class Kind { Points, Lines, Triangles, Labels };

  Kind kind;
  std::string group;               // a path: groups are nested at "/"
  std::array<float, 3> colour;     // red, green, blue, 0 to 1
  std::vector<float> coordinates;  // x, y, z of 1, 2 or 3 points for each element
  std::string text;                // of a label, which stands at its only point
};

// Implemented by the host; called by one thread at a time.
class KR_EXPORT Viewer {
 public:
  virtual ~Viewer();
  virtual void Add(const Drawing& drawing) = 0;
  virtual void SetGroupVisibility(const std::string& group, bool visible) = 0;
  virtual void Show() = 0;
  virtual void Clear() = 0;
  // Offers a function in the viewer's menu, at a path like that of a group. It is called with the group that
  // the user has chosen.
  virtual void RegisterCallback(const std::string& menuEntry,
                                std::function<void(const std::string& group)> function) = 0;
};

class KR_EXPORT Visualizer {
 public:
  using Point = cadcam::krTPoint3d<double>;

  // An empty pointer detaches the viewer.
  static void SetViewer(std::shared_ptr<Viewer> viewer);

  // What the calling thread draws next goes to this group, without one "/" at its end, and has this colour.
  // It begins with the group "Default" and white.
  static void SetGroupVisibilityOnce(const std::string& group, bool visible);
  static void SetColour(float red, float green, float blue);

  static void AddPoints(std::span<const Point> points);
  // The lines between consecutive points.
  static void AddPolyline(std::span<const Point> points);
  // Three corners for each triangle.
  static void AddTriangles(std::span<const Point> corners);
  static void AddLabel(const std::string& text, const Point& point);

  static void Show();
  static void Clear();
  static void RegisterCallback(const std::string& menuEntry,
                               std::function<void(const std::string& group)> function);
};

}  // namespace glimpse
