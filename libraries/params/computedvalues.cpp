// The functions of parameter classes that do more than hold a value.
#include "params/krcollctrlopparams.h"
#include "params/krcollctrlparams.h"
#include "params/krleadcontroller.h"
#include "params/krleadparams.h"
#include "params/krpercentorvalueparameter.h"
#include "params/krpocketbossdrivecurvesgroupparams.h"
#include "params/krpocketbossdrivecurvesparams.h"
#include "params/krstocktoleaveparams.h"

namespace {

// Stops at the first operation that meets the predicate. A control without operations gives false.
template <class Predicate>
bool IsAnyOperation(const krCollCtrlParams& control, Predicate predicate) {
  for (const krCollCtrlOpParams& operation : control.GetCollCtrlOperations()) {
    if (predicate(operation)) return true;
  }
  return false;
}

}  // namespace

bool krCollCtrlParams::GetStatus() const {
  return IsAnyOperation(*this, [](const krCollCtrlOpParams& operation) { return operation.GetStatus(); });
}

// One operation must meet both conditions: a reporting operation that is off doesn't count, even
// if another one is on.
bool krCollCtrlParams::HasReportCollisionOps() const {
  return IsAnyOperation(*this, [](const krCollCtrlOpParams& operation) {
    return operation.GetStatus() && operation.GetStrategy() == collStrategy::CsReportCollisions;
  });
}

// The first operation answers for the whole control, whatever the later ones say. With none there
// is no sensible default, so it raises.
bool krCollCtrlParams::GetExtendToolToInfinityFlg() const {
  if (m_CollCtrlOperations.empty()) {
    throw misc::krException(0, L"There is no collision control operation that could extend the tool");
  }
  return m_CollCtrlOperations.front().GetExtendToolToInfinityFlg();
}

// The comparison is exact: 0.1 + 0.2 for XY and 0.3 for Z differ in their last bit and raise.
double krStockToLeaveParams::GetCommonStockToLeave() const {
  if (m_StockToLeaveXY != m_StockToLeaveZ) {
    throw misc::krException(0, L"Can't get common stock to leave, XY and Z values are different");
  }
  return m_StockToLeaveXY;
}

// Builds the object in the lead's units first, so that the parameters go into one that already has
// them.
krLeadController::krLeadController(const krLeadParams& lead) : krLeadController(lead.GetUnits()) {
  SetLeadParams(lead);
}

// With 50 percent and a reference length of 12 the result is 6. A plain value ignores the
// reference length.
double krPercentOrValueParameter::GetSyncronizedValue(double referenceLength) const {
  return m_IsPercent ? referenceLength * m_Percent / 100 : m_Value;
}

// The reference leads into the stored groups, so what the caller changes there changes this set.
krPocketBossDriveCurvesGroupParams& krPocketBossDriveCurvesParams::GetCurvesGroupParams(size_t index) {
  if (index >= m_CurvesParams.size()) throw misc::krException(0, L"There is no such group of drive curves");
  return m_CurvesParams[index];
}
