/*
 * Runs whole calculations on cuts written by hand and looks at the toolpath, the progress, the
 * collision marks and the refusals. CreatorOfCuts takes the place of a strategy and calls the
 * steps of TPCreator in their order, FactoryOfCuts hands it to the engine, and Job turns both into
 * one call that takes cuts.
 */
#include "engine/cuts/tpcreator.h"

#include <gtest/gtest.h>

#include "cadcam/tools/krmills.h"
#include "cadcam/tools/tests/revolvedtooldimensions.h"
#include "cadcam/toolshape/createextrudedsolidmesh.h"
#include "engine/cuts/tests/calculation.h"
#include "params/krcollctrlopparams.h"
#include "params/krcollctrlparams.h"
#include "params/krtoolaxiscontrolparams.h"
#include "params/krtpengineex.h"

namespace {

using cadcam::krCNCMove;

// A strategy whose cuts are given.
class CreatorOfCuts : public TPCreator {
 public:
  CreatorOfCuts(const krTPCreatorArguments& arguments, const TPCuts& cuts)
      : TPCreator(arguments), cuts_(cuts) {
    // CollCtrl and Write are left out on purpose: they begin and end where the operation before
    // them ends. The five steps below report 60, 60, 90, 90 and 100 percent therefore.
    progress_.SetOperationsInfo({{krTpOperationsProgressData::CreateCuts, 0.5},
                                 {krTpOperationsProgressData::Tilt, 0.6},
                                 {krTpOperationsProgressData::CreateRealTP, 0.9},
                                 {krTpOperationsProgressData::PostWrite, 1}});
  }
  // Collisions have to be marked before the cuts become moves, which take the marks over, and the
  // path has to be written before its collisions can be summed up.
  void CreateToolPath() override {
    Tilt(params_.GetToolAxisControlParams());
    CollCtrl(cuts_);
    Write(CreateRealTP(cuts_));
    PostWrite();
    SetDetailedCollisionInfo();
  }

 private:
  TPCuts cuts_;
};

class FactoryOfCuts : public TPCreatorFactoryInterface {
 public:
  explicit FactoryOfCuts(const TPCuts& cuts) : cuts_(cuts) {}
  bool IsApplicable(const kr5axParams&) const override { return true; }
  std::unique_ptr<TPCreatorBase> Create(const krTPCreatorArguments& arguments) const override {
    return std::make_unique<CreatorOfCuts>(arguments, cuts_);
  }

 private:
  // Refers to the cuts of the caller, which have to outlive the calculation. Job::Calculate sees
  // to that, as it makes the factory for one call.
  const TPCuts& cuts_;
};

struct Job : krTestCalculation {
  cadcam::krToolPath Calculate(const TPCuts& cuts) {
    return krTestCalculation::Calculate(misc::MakeAutoPointer<FactoryOfCuts>(cuts));
  }
};

TPCuts OneSlice(const std::vector<CContour>& contours) {
  TPCuts cuts;
  slice& only = cuts.GetPassList().emplace_back().GetSliceList().emplace_back();
  // Copies the contour, so marks set in one calculation don't get back to the test, which can use
  // the same contour for the next.
  for (const CContour& contour : contours)
    only.GetContList().push_back(misc::MakeAutoPointer<CContour>(contour));
  return cuts;
}

// From the origin up to 10 on all axes.
kr5axMeshes MakeBlock() {
  // The first corner is repeated to close the square.
  const cadcam::kr2dContour<double> square(
      cadcam::kr2dPolyLine<double>{{0, 0}, {10, 0}, {10, 10}, {0, 10}, {0, 0}});
  const cadcam::krExtrudedSolidDefinition block({.contours = {square}}, {0, 0, 10},
                                                measures::krUnitsFactory::Metric);
  return misc::MakeAutoPointer<std::vector<misc::krAutoPointer<cadcam::krTMesh<double>>>>(
      1, cadcam::CreateExtrudedSolidMesh(block, 0, 0.01, 0));
}

}  // namespace

TEST(TPCreator, MakesSectionsAndMovesOfContoursAndPoints) {
  CContour cut;
  cut.SetAttribute<40>(true);
  cut.AddTail({{1, 2, 3}, {1, 0, 0}});
  cut.AddTail({{4, 5, 6}, {0, 1, 0}, 50});
  cut.points.back().contactIndex = 7;
  CContour link;
  MakeContourALink(link, cadcam::krTPLink::Retract);
  // Scales the feed rate of the whole link, on top of the percentage of its point.
  link.leadValue = 0.5;
  link.AddTail({{7, 8, 9}, {0, 0, 1}, 80});
  link.points.back().markFlag = true;
  link.points.back().sideAngle = 0.25;

  Job job;
  job.params.SetFeedRate(200);
  const cadcam::krToolPath path = job.Calculate(OneSlice({cut, link}));

  // Children of the path are passes, theirs are slices, and theirs are the sections.
  const auto& sections = path.GetChildren().front()->GetChildren().front()->GetChildren();
  ASSERT_EQ(sections.size(), 2);
  EXPECT_EQ(sections.front()->GetKind(), cadcam::krTPSectionKind::Contour);
  EXPECT_TRUE(sections.front()->GetAttribute<40>());
  ASSERT_EQ(sections.back()->GetKind(), cadcam::krTPSectionKind::Link);
  EXPECT_EQ(static_cast<cadcam::krTPLink&>(*sections.back()).GetLinkValue(), cadcam::krTPLink::Retract);

  const std::vector<krCNCMove::Point> positions{{1, 2, 3}, {4, 5, 6}, {7, 8, 9}};
  const std::vector<krCNCMove::Vector> axes{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  // From the feed rate of 200: 100 % of it, 50 % of it, and 80 % of the half that the link's lead
  // value leaves.
  const std::vector<double> feeds{200, 100, 80}, values{CIntersectionPoint::kNoContact, 7, -1};
  size_t i = 0;
  for (const auto& move : path) {
    SCOPED_TRACE(i);
    EXPECT_EQ(move->GetPosition(), positions[i]);
    EXPECT_EQ(move->GetToolOrientation(), axes[i]);
    EXPECT_DOUBLE_EQ(move->GetMoveScalar(), feeds[i]);
    EXPECT_EQ(move->GetMoveValue(), values[i]);
    // The last point alone has the mark and a side angle, and it's the side angle that makes its
    // move a six-axis one.
    EXPECT_EQ(move->GetMoveBoolean(), i == 2);
    EXPECT_EQ(move->GetType(), i == 2 ? cadcam::krMoveType::SixAxis : cadcam::krMoveType::FiveAxis);
    ++i;
  }
  EXPECT_EQ(i, positions.size());
  EXPECT_EQ(job.collisions.collisionInfo, 0);
  // Operations end where the table says; two have no share of their own.
  EXPECT_EQ(job.progress.reports, (std::vector<double>{60, 60, 90, 90, 100}));
}

// A cut over a block that is 10 high, once just touching it, then 0.1 deep, then beside it.
TEST(TPCreator, ReportsCollisions) {
  CContour cut;
  for (const auto& position : std::vector<CIntersectionPoint::Point>{{5, 5, 10}, {5, 5, 9.9}, {30, 5, 5}})
    cut.AddTail({position, {0, 0, 1}});
  Job job;
  job.tool = misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions());
  // Index 0 belongs to the first operation, the one that is switched on below.
  job.geoSet.CheckSurfaces[0] = MakeBlock();
  EXPECT_EQ(job.Calculate(OneSlice({cut})).CountCollisions(), 0) << "nothing is to be checked";

  krCollCtrlOpParams& control = job.params.GetCollControl().GetCollCtrlOperations().front();
  control.SetStatus(true);
  control.SetCheckSurfaces(true);
  control.SetCheckToolTip(true);
  // The strategy hasn't been set yet, and the one that parameters start with isn't the one that
  // reports.
  EXPECT_THROW(job.Calculate(OneSlice({cut})), krTpengineEx) << "the tool can't be retracted";
  control.SetStrategy(collStrategy::CsReportCollisions);
  cadcam::krToolPath path = job.Calculate(OneSlice({cut}));
  // Touching the top at 10 is within what the check allows for tolerances; at 9.9 the tip is too
  // deep.
  EXPECT_EQ(path.CountCollisions(), 1);
  EXPECT_NE((*std::next(path.begin()))->GetMoveFlags(), 0);
  EXPECT_NE(job.collisions.collisionInfo, 0);
  EXPECT_EQ(job.collisions.distinctCollInfos, std::vector<int>{job.collisions.collisionInfo});

  // On the way down beside the block the tool still touches it.
  job.params.GetCollControl().SetCheckBetweenPts(true);
  // The second point collides as before. The third is clear by itself but gets the mark for the
  // move out of the block, which ends there.
  EXPECT_EQ(job.Calculate(OneSlice({cut})).CountCollisions(), 2);

  // The shaft alone in the block, the holder beside it, and both holder and arbor from above.
  CContour deep;
  for (const auto& position : std::vector<CIntersectionPoint::Point>{{5, 5, -25}, {20, 5, -60}, {5, 5, -42}})
    deep.AddTail({position, {0, 0, 1}});
  job.params.GetCollControl().SetCheckBetweenPts(false);
  // This switch stands for the cutting part too, which would otherwise add collisions of its own
  // to those of the other parts.
  control.SetCheckToolTip(false);
  // The bits of 1 to 7 give every choice of the three parts but the empty one.
  for (int parts = 1; parts < 8; ++parts) {
    const bool shaft = parts & 1, arbor = parts & 2, holder = parts & 4;
    control.SetCheckToolShaft(shaft);
    control.SetCheckArbor(arbor);
    control.SetCheckHolder(holder);
    // The three terms are the three positions. With shaft and holder checked (5) all of them
    // collide, with the arbor alone (2) just the last.
    EXPECT_EQ(job.Calculate(OneSlice({deep})).CountCollisions(), shaft + holder + (arbor || holder)) << parts;
  }
}

// Tools reach through the shroud of an open wheel, which lies as high as its blades.
TEST(TPCreator, ReportsNoCollisionsWithShrouds) {
  CContour cut;
  cut.AddTail({{5, 5, 5}, {0, 0, 1}});
  // The run with the hub shows that the same block at the same place does count, so that the 0 for
  // the shroud isn't due to the tool missing it.
  for (const bool isShroud : {false, true}) {
    Job job;
    job.tool = misc::MakeAutoPointer<cadcam::krEndMill>(cadcam::test::MakeDimensions());
    kr5axImpellerGeos& wheel = job.geoSet.ImpellerGeos;
    (isShroud ? wheel.ShroudSurfaces : wheel.HubSurfaces) = MakeBlock();
    krCollCtrlOpParams& control = job.params.GetCollControl().GetCollCtrlOperations().front();
    control.SetStatus(true);
    control.SetStrategy(collStrategy::CsReportCollisions);
    control.SetCheckMachiningSurfaces(true);
    control.SetCheckToolTip(true);
    EXPECT_EQ(job.Calculate(OneSlice({cut})).CountCollisions(), isShroud ? 0 : 1) << isShroud;
  }
}

TEST(TPCreator, RefusesToTilt) {
  // Either setting has to be refused by itself, so just one of them is changed in each round.
  for (const bool limits : {false, true}) {
    Job job;
    // A copy, which has to be given back to the parameters before it has an effect.
    krToolAxisControlParams control = job.params.GetToolAxisControlParams();
    if (limits)
      control.SetLimitsFlg(true);
    else
      control.SetTiltStrategy(kr5axParams::tiltStrategy::FixedAngle);
    job.params.SetToolAxisControlParams(control);
    // Empty cuts will do, since tilting is refused in the first step.
    EXPECT_THROW(job.Calculate({}), krTpengineEx);
  }
}
