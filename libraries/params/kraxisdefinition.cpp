/*
 * Keeps the base point, end point and direction of an axis in step: two are given, the third is
 * derived, and the selection type records which two.
 */
#include "params/kraxisdefinition.h"

#include "params/krtpengineex.h"

void krAxisDefinition::SetBasePointAndDirection(const cadcam::krTPoint3d<double>& base,
                                                const cadcam::krTPoint3d<double>& direction) {
  m_BasePoint = base;
  m_Direction = direction;
  m_EndPoint = base + direction;
  m_SelectionType = SelectionType::BasePointAndDirection;
}

void krAxisDefinition::SetBasePointAndEndPoint(const cadcam::krTPoint3d<double>& base,
                                               const cadcam::krTPoint3d<double>& end) {
  m_BasePoint = base;
  // Not normalized: from (1, 0, 0) to (1, 0, 5) the direction is (0, 0, 5).
  m_Direction = end - base;
  m_EndPoint = end;
  m_SelectionType = SelectionType::StartAndEndPoints;
}

const cadcam::krTPoint3d<double>& krAxisDefinition::GetSyncronizedDirection() const {
  return m_Direction;
}

void krAxisDefinition::ValidateLine() const {
  // The setters accept a zero direction, so this has to be asked separately.
  if (m_Direction.SquaredLength() == 0) throw kr5axParamsEx(0, L"The points of an axis must differ");
}
