// Hosts read in the headers which parameters change no toolpath: here all of them change at once.
#include <gtest/gtest.h>

#include <bit>
#include <set>

#include "cadcam/tools/krmills.h"
#include "examples/shaft.h"
#include "mathdef/tests/units.h"
#include "misc/tests/settingsfixture.h"
#include "params/krcollctrlopparams.h"
#include "params/krcollctrlopstockparams.h"
#include "params/krcollctrlparams.h"
#include "params/krfirstentry.h"
#include "params/krgapsalongcut.h"
#include "params/krlastexit.h"
#include "params/krleadcontroller.h"
#include "params/krleadinoutcontroller.h"
#include "params/krleadparams.h"
#include "params/krlinkbetweenpasses.h"
#include "params/krlinkbetweenregions.h"
#include "params/krlinkbetweenslices.h"
#include "params/krmachiningarearoughingparams.h"
#include "params/krmovehandling.h"
#include "params/krrotarymachiningbasedtpcalcparams.h"
#include "params/krturnmillingbasedtpcalcparams.h"
#include "params/tests/everyvalue.h"
#include "platform/os/tests/warnings.h"
#include "shapedepot/krshapedepot.h"
#include "toolpathstrategies/multiblade/tests/impellerjob.h"

namespace {

using krtpengine::krParamsTable;
using krtpengine::krParamsValue;
using krtpengine::krValueKind;
using measures::kMetric;

// Walks the table of a class and, through the nested classes and lists of classes, all tables
// below it. The name grows on the way, as in "a.b[0].c", so that a failure can say where a value
// sits. Each nested object is passed on by its address, to which the keys of its own table apply.
void VisitUnused(const krParamsTable& table, void* object, const std::string& path,
                 const everyvalue::Visitor& visit) {
  for (const krParamsValue& value : table.values) {
    if (value.read) continue;  // no value, or one that follows from others
    const std::string name = path + value.key;
    void* const address = value.FindStored(object);
    // Comes before the questions about the kind: a class that is marked as a whole goes to
    // VisitValue and is not searched for marks inside.
    if (value.isUnused) {
      everyvalue::VisitValue(value, address, name, visit);
    } else if (value.kind == krValueKind::Class) {
      VisitUnused(value.GetTable(), address, name + ".", visit);
    } else if (value.kind == krValueKind::List && value.GetList().element.kind == krValueKind::Class) {
      // Lists of plain values hold no tables, so without a mark of their own they are passed over.
      for (size_t i = 0; i < value.GetList().getSize(address); ++i)
        VisitUnused(value.GetList().element.GetTable(), value.GetList().GetElement(address, i),
                    name + "[" + std::to_string(i) + "].", visit);
    }
  }
}

// Changes what is marked, from one number up to another, and returns its names.
std::vector<std::string> ChangeUnused(kr5axParams& params, size_t from, size_t to) {
  // Values are numbered from zero in the order of the walk; from is included and to is not, so
  // neighbouring ranges share no value.
  std::vector<std::string> names;
  std::set<const void*> seen;  // some values go by two names
  VisitUnused(params.GetTable(), &params, "",
              [&](const std::string& name, const krParamsValue& value, void* address) {
                // A value met again under a second name keeps its first number and is not changed
                // twice.
                if (!seen.insert(address).second) return;
                const size_t number = seen.size() - 1;
                // Values outside the range were still entered in the set above. The number of a
                // value therefore does not depend on the range, which the halving in
                // CheckThatUnusedChangesNothing relies on.
                if (number < from || number >= to) return;
                everyvalue::Change(value, address, 1, params.GetUnits());
                names.push_back(name);
              });
  return names;
}

struct Outcome {
  // Comparing bits is stricter than comparing numbers: 0.0 and -0.0 differ, while a NaN equals one
  // with the same bits.
  std::vector<uint64_t> moves;      // bit by bit
  std::vector<std::wstring> texts;  // warnings, and what ended the calculation
  friend bool operator==(const Outcome&, const Outcome&) = default;
};

// A krException becomes part of the outcome instead of leaving the function, so two runs that fail
// alike compare as equal. If the calculation raises it, the moves stay empty.
Outcome Calculate(krShapeDepot& job) {
  const os::test::Warnings warnings;
  Outcome outcome;
  krShapeDepot::krCollisionsReport report;
  try {
    for (const auto& move : job.CalcToolPath(report)) {
      const auto& tip = move->GetPosition();
      const auto& axis = move->GetToolOrientation();
      // Seven numbers for each move, and with the flags below eight entries.
      for (const double number : {tip.x, tip.y, tip.z, axis.x, axis.y, axis.z, move->GetMoveScalar()})
        outcome.moves.push_back(std::bit_cast<uint64_t>(number));
      // The lowest bit holds the boolean and the flags sit above it: flags of 5 with true give 11.
      outcome.moves.push_back(uint64_t{move->GetMoveFlags()} << 1 | move->GetMoveBoolean());
    }
  } catch (const misc::krException& failure) {
    outcome.texts.push_back(failure.GetMessageWithHistory().Wide());
  }
  outcome.texts.insert(outcome.texts.end(), warnings.texts.begin(), warnings.texts.end());
  return outcome;
}

// To the last bit. What raises or warns counts as used.
void CheckThatUnusedChangesNothing(krShapeDepot& job) {
  // A copy, not a reference, because the parameters in the job are about to be changed and must be
  // restored before each run.
  const kr5axParams params = job.GetMachParam();
  const Outcome expected = Calculate(job);
  // A job without a real path would hardly depend on anything, and the check would pass for
  // nothing. More than 1000 entries mean at least 126 moves; if they are lacking, the first text
  // says why.
  ASSERT_GT(expected.moves.size(), 1000u)
      << (expected.texts.empty() ? "" : misc::ToNarrowString(expected.texts[0]));
  std::vector<std::string> names;
  // Tells whether changing this range alone makes a difference. It starts from the original
  // parameters each time, so changes of earlier ranges do not pile up, and leaves in names what it
  // changed last.
  const auto matters = [&](size_t from, size_t to) {
    job.SetMachParam(params);
    names = ChangeUnused(job.GetMachParam(), from, to);
    return Calculate(job) != expected;
  };
  // Changes everything just to count it. The first call of matters restores the parameters.
  size_t from = 0, to = ChangeUnused(job.GetMachParam(), 0, SIZE_MAX).size();
  // Guards against a walk that finds hardly any marks and so proves nothing.
  ASSERT_GT(to, 500u);
  // One further calculation is enough while the marks are right; the search below runs only after
  // a difference.
  if (!matters(from, to)) return;
  // Both halves may be needed for a difference: then all that is left is named.
  while (to - from > 1) {
    const size_t middle = (from + to) / 2;
    if (matters(from, middle))
      to = middle;
    else if (matters(middle, to))
      from = middle;
    else
      break;
  }
  // Repeated for the names only. After a break they would be those of the second half, and after a
  // round that kept the first half the range may be followed by other calls, so the final range is
  // set once more.
  matters(from, to);
  ADD_FAILURE() << "Marked as unused, but the job depends on it: " << testing::PrintToString(names);
}

// All links have what unused values could change: leads, and ways in and out.
void UseLead(krLeadController& lead) {
  lead.SetIsUsed(true);
  lead.GetLeadParams().SetArcDiaOverToolDia(50);
  lead.GetLeadParams().SetAngle(10);
}

// Switches on 18 leads: one at the entry, one at the exit, and one in and one out for small and
// large moves of each of the four kinds of links. Values that belong to a lead could hardly show
// an effect while it is off.
void UseLinks(kr5axParams& params) {
  krLinkParams& links = params.GetLinkParams();
  links.SetClearanceType(krLinkParams::ClearanceType::ClearanceCylinder);
  links.SetHomePosition({0, 0, 300});
  links.GetFirstEntry().SetUseHomePositionFlg(true);
  links.GetLastExit().SetType(krLastExit::Type::UseFeedDistance);
  UseLead(links.GetFirstEntry().GetLeadController());
  UseLead(links.GetLastExit().GetLeadController());
  // The list is given the common base class as its type, so that one loop can set up all four
  // kinds.
  for (krInterlinkHandeler* link : std::initializer_list<krInterlinkHandeler*>{
           &links.GetGapsAlongCut(), &links.GetLinkBetweenSlices(), &links.GetLinkBetweenPasses(),
           &links.GetLinkBetweenRegions()}) {
    for (krMoveHandling* moves : {&link->GetSmallMoveHandling(), &link->GetLargeMoveHandling()}) {
      UseLead(moves->GetMoveLeadController().GetLeadInController());
      UseLead(moves->GetMoveLeadController().GetLeadOutController());
    }
  }
}

krMeshArray MakeMeshes(const cadcam::krTMesh<double>& mesh) {
  krMeshArray meshes;
  meshes.AddMesh(mesh);
  return meshes;
}

// Of a part that turns about x, in a bar.
struct ShaftJob : krShapeDepot {
  ShaftJob(const cadcam::krTMesh<double>& part, const cadcam::krTMesh<double>& bar,
           krTpCalcMethodsParams::Method method)
      : krShapeDepot(kMetric) {
    krRotaryMachiningGeos geometry;
    geometry.SetWallSurfaces(MakeMeshes(part));
    SetRotaryMachiningGeos(geometry);
    SetStockDefinition(MakeMeshes(bar));
    SetToolInfo(misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::krTypedRevolvedTool::Dimensions{
        kMetric, 6, 20, 40, cadcam::CreateCylindricalHolder(30, 40, kMetric),
        cadcam::CreateCylindricalArbor(6, 10, kMetric)}));
    // The handler is a member declared further down, but members are constructed before this body
    // runs, so it may be passed on here.
    SetUpdateHandler(handler);
    kr5axParams& params = GetMachParam();
    // Comes early in the setup, so that a test can still replace single settings afterwards, as
    // the one for turn-milling does with the clearance.
    UseLinks(params);
    params.SetMaxStepoverDistance(2.4);
    params.GetCollCtrlOpStockParams().SetStockType(krCollCtrlOpStockParams::StockType::StSurfaces);
    params.GetTpCalculationMethodsParams().SetMethod(method);
    GetRotary().SetRotationAxisDirection({1, 0, 0});
    GetRotary().GetMachiningAreaRoughingParams().SetDepthStep(2.5);
  }
  // Refers into the parameters held by the job, so setters called on the result change the job
  // itself.
  krRotaryMachiningBasedTpCalcParams& GetRotary() {
    return GetMachParam().GetTpCalculationMethodsParams().GetRotaryMachiningBasedTpCalcParams();
  }

  // Held by the job so that it is there for every calculation, of which a check makes at least
  // two.
  interact::krUpdateHandlerGeneric handler;
};

TEST(UnusedParams, ChangeNoRotaryMachining) {
  using Rotary = krRotaryMachiningBasedTpCalcParams;
  ShaftJob job(*shaft::MakeBossedPart(), *shaft::MakeBossedStock(),
               krTpCalcMethodsParams::Method::TcmRotaryMachiningBased);
  // The first collision check is switched on and given a surface, so that its parameters take part
  // in the calculation.
  krCollCtrlOpParams& check = job.GetMachParam().GetCollControl().GetCollCtrlOperations()[0];
  check.SetStatus(true);
  check.SetCheckSurfaces(true);
  // A disc with a radius of 25 from x = 90 to 100, clear of the range from 20 to 60 that is
  // machined.
  job.SetCheckSurfArray1(MakeMeshes(*shaft::Revolve({{90, 0}, {90, 25}, {100, 25}, {100, 0}})));
  job.GetRotary().SetAxialLimitFlg(true);
  job.GetRotary().SetAxialLimitStart(20);
  job.GetRotary().SetAxialLimitEnd(60);
  // Both types run on the same job, as a value that roughing ignores may still matter to
  // finishing.
  for (const auto type : {Rotary::MachiningType::RmbMtRoughing, Rotary::MachiningType::RmbMtFinishing}) {
    SCOPED_TRACE(static_cast<int>(type));
    job.GetRotary().SetMachiningType(type);
    CheckThatUnusedChangesNothing(job);
  }
}

TEST(UnusedParams, ChangeNoTurnMilling) {
  // The bar has a radius of 25 and stands out by 1 at both ends of the shaft, whose largest radius
  // is 21.
  ShaftJob job(*shaft::Revolve({{0, 21}, {40, 21}, {40, 12}, {70, 12}, {70, 21}, {100, 21}}),
               *shaft::Revolve({{-1, 25}, {101, 25}}), krTpCalcMethodsParams::Method::TcmTurnMillingBased);
  krTpCalcMethodsParams& methods = job.GetMachParam().GetTpCalculationMethodsParams();
  methods.GetTurnMillingBasedTpCalcParams().SetPartType(
      krTurnMillingBasedTpCalcParams::PD_PartType::PdPtGenericMesh);
  // What moves along with the job's coordinate system may raise where it names no direction.
  job.GetMachParam().SetWorkingCoordinateSystem({{}, {0, 1, 0}, {-1, 0, 0}, {0, 0, 1}});
  // Replaces the cylinder that UseLinks has chosen.
  job.GetMachParam().GetLinkParams().SetClearanceType(krLinkParams::ClearanceType::ClearancePlane);
  // Given in the turned system, whose second axis points along (-1, 0, 0). Its reverse is (1, 0,
  // 0), the axis of the shaft.
  job.GetRotary().SetRotationAxisDirection({0, -1, 0});
  CheckThatUnusedChangesNothing(job);
}

TEST(UnusedParams, ChangeNoMultibladeMachining) {
  using Pattern = krImpellerPatternParams::Pattern;
  using SubPattern = krImpellerPatternParams::SubPattern;
  using Type = krImpellerPatternParams::RoughingType;
  using Strategy = krImpellerTiltParams::TiltStrategy;
  // Stay set until the test ends. The check compares repeated calculations of one job, so a result
  // kept from an earlier run could hide a difference.
  const misc::VariableScope variables("KR_USE_ENVIRONMENT_VARS", "1"),
      caching("KR_tpengine_Caching_Enabled", "0");
  const struct {
    const char* name;
    Pattern pattern;
    // Holds only for rows that leave the field out. An empty pair of braces in a row gives the
    // enumerator with the value zero instead of this default.
    SubPattern subPattern = SubPattern::IspOffsetFromHub;
    Strategy strategy = Strategy::TsFixedLeadLagAngle;
    Type roughing = Type::RtFlowline;
  } cases[] = {
      {"roughing", Pattern::IpRoughing},
      {"adaptive roughing", Pattern::IpRoughing, {}, {}, Type::RtAdaptive},
      {"blades", Pattern::IpBladeFinishing, SubPattern::IspBlendBetwHubAndShroud},
      {"blades along their side", Pattern::IpBladeFinishing, {}, Strategy::TsSwarfBlades},
      {"blades in one cut", Pattern::IpBladeFinishing, SubPattern::IspSwarf},
      {"corners at the hub", Pattern::IpBlendFinishing},
      {"hub", Pattern::IpHubFinishing},
  };
  for (const auto& row : cases) {
    SCOPED_TRACE(row.name);
    // A new job for each row, so nothing that the check changed is carried over into the next.
    impellerjob::Job job({.bladeCount = 2});
    kr5axParams& params = job.GetMachParam();
    UseLinks(params);
    params.SetCutTolerance(0.03);
    krImpellerParams& impeller = params.GetTpCalculationMethodsParams().GetImpellerParams();
    impeller.GetPatternParams().SetPattern(row.pattern);
    impeller.GetPatternParams().SetSubPattern(row.subPattern);
    impeller.GetPatternParams().SetRoughingType(row.roughing);
    impeller.GetTiltParams().SetTiltStrategy(row.strategy);
    // Without this flag the number set below would not be asked for as a limit.
    impeller.GetMachLayerDefParams().SetLimitNumberOfLayersFlg(true);
    // The pattern that takes a blade in one cut gets a single layer, the others two, so that moves
    // between layers occur as well.
    impeller.GetMachLayerDefParams().SetNoLayers(row.subPattern == SubPattern::IspSwarf ? 1 : 2);
    CheckThatUnusedChangesNothing(job);
  }
}

}  // namespace
