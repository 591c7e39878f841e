/*
 * Turns a position of a cut, given by a ball's centre and a tool direction, into the place of the
 * tool's tip. The tip is found on the layer first, and a retractor, if there is one, then moves it
 * to the level.
 */
#include "toolpathstrategies/multiblade/tool/krstaticposcreator.h"

#include "collision/checking/krcheckcolltool.h"
#include "collision/checking/krretracttool.h"

namespace RotConfSpace {

double krToolObstacle::GetWayOut(const cc::krStaticPos& position,
                                 const krToolPosition::Point& direction) const {
  // Most tools are free, which is found out sooner than how far one would have to go.
  if (!cc::CheckPosition(*mesh, tool->GetPrimitives(), position)) return 0;
  return cc::Retract(*mesh, tool->GetPrimitives(), position, direction).distance;
}

cc::krStaticPos krStaticPosCreator::CreateStaticPos(double level, const krToolPosition& position) const {
  cc::krStaticPos created = CreateToolTipFrame(*this, position);
  if (retractor) retractor->Retract(level, created);
  return created;
}

cc::krStaticPos CreateToolTipFrame(const krStaticPosCreator& creator, const krToolPosition& position) {
  const krToolPosition::Point& direction = position.GetToolDir();
  krToolPosition::Point center = position.GetSphereCenter();
  // The shift has to come before the step down to the tip, which starts from the shifted centre.
  // Without a normal the centre stays as it is.
  if (creator.barrel && position.referenceNormal)
    center += creator.barrel->GetShift(position.referenceNormal->Normalized(), direction);
  return {center - direction * creator.toolCenterToTipDist, direction, {1, 0, 0}};
}

}  // namespace RotConfSpace
