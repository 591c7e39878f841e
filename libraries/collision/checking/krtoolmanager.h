// Keeps a cutting tool and hands it out in the form in which it is checked, grown as each request wants it.
#pragma once

#include <cstdint>
#include <list>
#include <vector>

#include "cadcam/toolparts/krtool.h"
#include "collision/checking/krcollopparams.h"
#include "collision/checking/krcolltool.h"

namespace cc {

using krCollToolPointer = misc::krAutoPointer<const krCollTool>;

// Tools are built when they are first asked for. Handed out ones stay valid whatever the manager does next. A
// manager serves one thread; a copy costs little, and shares the tools that are built already.
class KR_EXPORT krToolManager {
 public:
  using ToolPointer = misc::krAutoPointer<const cadcam::krTool>;

  // How far the checked tool may lie beside the true one. Rough offsets take simpler shapes.
  explicit krToolManager(double tolerance, bool hasRoughOffsets = false)
      : tolerance_(tolerance), hasRoughOffsets_(hasRoughOffsets) {}

  // Begins anew with another tool; the offset ladder goes, too. Cone extensions fill the steps between the
  // parts of the tool.
  void SetTool(const ToolPointer& tool, const krCollOpPartsParams& parts,
               measures::krUnitsFactory::Units units, bool hasConeExtensions);
  const krCollOpPartsParams& GetParams() const { return parts_; }
  // Which parts later requests check, and with which offsets. Their clearance and clipping stay as SetTool
  // took them.
  void SetParams(const krCollOpPartsParams& parts) { parts_ = parts; }
  double GetTolerance() const { return tolerance_; }

  // Without a tool, krcollControlException 6501 is raised.
  krCollToolPointer GetCollTool(const krCollOpToolParams& offsets);
  // The same for callers that ask for ever new offsets: with a ladder, the tool of the first step that is not
  // smaller. The clearance is the angle in degrees by which the tool may tilt, rounded up to 0.0001; a
  // negative one raises a krException. With an angle the ladder doesn't count.
  krCollToolPointer GetCollToolForOffset(const krCollOpToolParams& offsets, double clearance = 0);
  // Steps from the first to the last offset; their distances from the base grow evenly by the same factor.
  void InitOffsetLadder(double base, double first, double last, size_t steps);

 private:
  struct Request {
    krCollOpToolParams offsets;
    int64_t clearance;  // in steps
    krCollOpPartsParams parts;
    bool operator==(const Request& other) const;
  };
  struct Entry {
    Request request;
    krCollToolPointer tool;
  };

  krCollToolPointer FindOrBuild(std::list<Entry>& tools, const Request& request);
  krCollToolPointer Build(const Request& request) const;

  double tolerance_;
  bool hasRoughOffsets_, hasConeExtensions_ = false;
  measures::krUnitsFactory::Units units_ = measures::krUnitsFactory::Metric;
  ToolPointer tool_;
  krCollOpPartsParams parts_, toolParts_;
  struct Ladder {
    double base = 0, range = 0, ratio = 0, last = 0;
    std::vector<std::list<Entry>> steps;
  };
  Ladder ladder_;
  std::list<Entry> tools_;  // the last used first
};

}  // namespace cc
