/*
 * Turns moves into command lines for one layer, either bare points for a command that is already
 * open or a complete polyline with arrowhead per entry, and closes the layer on destruction.
 */
#include "cadcam/toolpath/krsrctoolpathlogger.h"

#include <ostream>

namespace cadcam {

namespace {

constexpr double kArrowLength = 1.5;

misc::krstring ToLine(const krCNCMove::Point& p) {
  return misc::ToString(p.x, 12) + L"," + misc::ToString(p.y, 12) + L"," + misc::ToString(p.z, 12) + L"\n";
}

}  // namespace

krSrcToolpathLogger::~krSrcToolpathLogger() {
  // The substitute entry follows the same commands as an arrow in WriteEntry. Its last _enter is
  // the common one below, which otherwise ends the list of points.
  if (isEmpty_ && DrawsArrows()) stream_ << L"_Polyline\n";
  if (isEmpty_) stream_ << L"0.00,0.00,0.00\n0.01,0.01,0.01\n";
  if (isEmpty_ && DrawsArrows()) stream_ << L"_enter\n_Arrowhead\n_Sellast\n";
  stream_ << L"_enter\n";
  for (int i = 0; i < 32; ++i) stream_ << L'\n';
}

void krSrcToolpathLogger::Write(const krCNCMove& move) {
  const auto writeTool = [&](const krCNCMove& own) {
    if (!DrawsContacts()) WriteEntry(own.GetPosition(), own.GetToolOrientation());
  };
  // Moves that fit none of the three special handlers fall to writeTool. It writes nothing on
  // contact layers, so a 5-axis move gives one entry at most.
  VisitWith(move, krOverloaded{writeTool, [](const kr3axMove&) {}, [](const kr6axMove&) {},
                               [&](const kr5axMove& own) {
                                 if (DrawsContacts() && own.HasContactData())
                                   WriteEntry(own.GetContactPoint(), own.GetContactNormal());
                                 writeTool(own);
                               }});
}

void krSrcToolpathLogger::WriteEntry(const krCNCMove::Point& point, const krCNCMove::Vector& direction) {
  isEmpty_ = false;
  if (!DrawsArrows()) {
    stream_ << ToLine(point).Wide();
    return;
  }
  // The arrow ends at the point: for (0,0,10) and direction (0,0,1) it runs from (0,0,11.5) down
  // to (0,0,10).
  const krCNCMove::Point start = point + kArrowLength * krCNCMove::Point(direction);
  stream_ << L"_Polyline\n"
          << ToLine(start).Wide() << ToLine(point).Wide() << L"_enter\n_Arrowhead\n_Sellast\n_enter\n";
}

}  // namespace cadcam
