// Draws one layer of a toolpath as commands of a CAD program's command line.
#pragma once

#include <iosfwd>

#include "cadcam/toolpath/krcncmove.h"

namespace cadcam {

// The layer ends when the logger is destroyed; one without any entry gets two points, since the commands
// before it wait for input. 3-axis and 6-axis moves are not drawn.
class KR_EXPORT krSrcToolpathLogger {
 public:
  enum class Layer {
    ToolPoints,     // the corners of one polyline
    ToolAxes,       // an arrow for each move
    ContactPoints,  // a cloud of points, from moves with contact data
    ContactNormals,
  };

  // The stream must outlive the logger.
  krSrcToolpathLogger(std::wostream& stream, Layer layer) : stream_(stream), layer_(layer) {}
  krSrcToolpathLogger(const krSrcToolpathLogger&) = delete;
  krSrcToolpathLogger& operator=(const krSrcToolpathLogger&) = delete;
  ~krSrcToolpathLogger();

  void Write(const krCNCMove& move);

 private:
  bool DrawsContacts() const { return layer_ == Layer::ContactPoints || layer_ == Layer::ContactNormals; }
  bool DrawsArrows() const { return layer_ == Layer::ToolAxes || layer_ == Layer::ContactNormals; }
  void WriteEntry(const krCNCMove::Point& point, const krCNCMove::Vector& direction);

  std::wostream& stream_;
  Layer layer_;
  bool isEmpty_ = true;
};

}  // namespace cadcam
