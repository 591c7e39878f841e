/*
 * Checks a gouge checker by letting its questions judge one another: the distances from Project
 * and Degouge are probed with StaticCheck shortly before and behind, and DynamicCheck has to agree
 * with Project. A checker needs a mesh and a tool before it answers; MakeChecker supplies a torus
 * and a default end mill. Further tests cover refused input, what copies and clones share, and the
 * cost of cloning in many threads. The last group writes checkers to a scratch folder and reads
 * them back, or reads headers put together by hand.
 */
#include "collision/checking/krgougechecker.h"

#include <gtest/gtest.h>

#include <barrier>
#include <ctime>
#include <random>
#include <thread>

#include "cadcam/binary/krbocadcamtypes.h"
#include "cadcam/mesh/tests/testmeshes.h"
#include "cadcam/tools/krmills.h"
#include "collision/checking/krgougecheckerserializer.h"
#include "misc/streams/krbasictypes.h"
#include "misc/streams/krcompressedfilestream.h"
#include "misc/tests/getexception.h"
#include "misc/tests/scratchfolder.h"

namespace {

using Point = cadcam::krTPoint3d<double>;
using Error = krGougeCheckerInputException;
using ProjectResult = krGougeCheckerProjectResult;

krGougeCheckerGeo MakeTorusGeo() {
  krGougeCheckerGeo geo;
  geo.SetMesh(misc::MakeAutoPointer<cadcam::krTMesh<double>>(cadcam::test::MakeTorus(120, 80, 40, 15)));
  return geo;
}

krGougeChecker MakeChecker() {
  krGougeChecker checker;
  checker.SetGeo(MakeTorusGeo());
  checker.SetTool(misc::MakeAutoPointer<cadcam::krEndMill>());
  return checker;
}

// Input errors of StaticCheck pass through, which lets GetInputError be wrapped around this call.
bool Collides(krGougeChecker& checker, const Point& position, const Point& axis) {
  krGougeCheckerStaticCheckResult result;
  checker.StaticCheck({position, axis}, result);
  return result.isColliding;
}

// Gives the code of the input error that the question throws, or -1 if it is answered. Exceptions
// of other types are not caught here.
template <class Question>
int GetInputError(const Question& question) {
  try {
    question();
  } catch (const krGougeCheckerInputException& exception) {
    return static_cast<int>(exception.GetInputErrorCode());
  }
  return -1;
}

TEST(GougeChecker, AnswersAreTrueAHundredthToBothSides) {
  krGougeChecker checker = MakeChecker();
  // The fixed seed repeats the same questions in each run, so a failing index from SCOPED_TRACE
  // can be looked at again.
  std::mt19937 random(7);
  std::uniform_real_distribution<double> place(-60, 60), turn(-1, 1);
  int contacts = 0, retracts = 0;
  for (int i = 0; i < 300; ++i) {
    SCOPED_TRACE(i);
    const Point position(place(random), place(random), place(random) / 3);
    // The fixed third coordinates keep both vectors from having no length: the axis leans little
    // and points up, the direction points down.
    const Point axis(turn(random) / 2, turn(random) / 2, 3), direction(turn(random), turn(random), -2);
    // Distances count in lengths of the direction, which isn't normalized. With a direction of
    // length 2 the step is 0.005, and that moves the tool by 0.01.
    const double step = 0.01 / direction.Length();

    ProjectResult projection;
    // At -40 the tool stands at least 80 higher than its position, so at 60 or more, while the
    // torus ends at 15. The way therefore starts free and can't be Blocked.
    checker.Project({position, axis, direction, -40, 40}, projection);
    ASSERT_NE(projection.status, ProjectResult::Blocked);
    // A contact at the very start of the range has no free stretch before it that could be probed.
    if (projection.status == ProjectResult::Contact && projection.distance > -40) {
      ++contacts;
      EXPECT_FALSE(Collides(checker, position + direction * (projection.distance - step), axis));
      EXPECT_TRUE(Collides(checker, position + direction * (projection.distance + step), axis));
    }

    const bool isColliding = Collides(checker, position, axis);
    krGougeCheckerDegougeResult retract;
    checker.Degouge({position, axis, direction}, retract);
    // Degouge gives a distance above zero exactly when the tool collides where it stands.
    EXPECT_EQ(retract.distance > 0, isColliding);
    // With a shorter way the first probe would lie before the start, where nothing is known about
    // a collision.
    if (retract.distance > step) {
      ++retracts;
      EXPECT_TRUE(Collides(checker, position + direction * (retract.distance - step), axis));
      EXPECT_FALSE(Collides(checker, position + direction * (retract.distance + step), axis));
    }
    // A way that starts in the part and ends before the tool is free.
    if (retract.distance > 0.1) {
      checker.Project({position, axis, direction, 0, retract.distance / 2}, projection);
      EXPECT_EQ(projection.status, ProjectResult::Blocked);
    }
    krGougeCheckerDynamicCheckResult move;
    // With an unchanged axis this move sweeps the same way as the projection from 0 to 5, so it
    // collides if that one ends in Contact or in Blocked.
    checker.DynamicCheck({position, axis, position + direction * 5, axis}, move);
    checker.Project({position, axis, direction, 0, 5}, projection);
    EXPECT_EQ(move.isColliding, projection.status != ProjectResult::NoContact);
  }
  // Without enough contacts and retracts the checks inside the conditions would pass by hardly
  // being run.
  EXPECT_GT(contacts, 100);
  EXPECT_GT(retracts, 50);
}

TEST(GougeChecker, RefusesQuestionsWithoutSense) {
  const Point p(100, 0, 0), z(0, 0, 1), none;
  krGougeCheckerStaticCheckResult position;
  krGougeCheckerDynamicCheckResult move;
  ProjectResult projection;
  krGougeCheckerDegougeResult retract;

  krGougeChecker checker;
  // The same question, bad axis included, is asked three times. Each time one thing more is in
  // place, which fixes the order of the checks: mesh, tool, axis.
  EXPECT_EQ(GetInputError([&] { checker.StaticCheck({p, none}, position); }), Error::MeshMissing);
  checker.SetGeo(MakeTorusGeo());
  EXPECT_EQ(GetInputError([&] { checker.StaticCheck({p, none}, position); }), Error::ToolMissing);
  checker.SetTool(misc::MakeAutoPointer<cadcam::krEndMill>());

  EXPECT_EQ(GetInputError([&] { checker.StaticCheck({p, none}, position); }), Error::BadToolAxis);
  // The start axis is good here, so the error comes from the end axis.
  EXPECT_EQ(GetInputError([&] { checker.DynamicCheck({p, z, none, none}, move); }), Error::BadToolAxis);
  EXPECT_EQ(GetInputError([&] { checker.DynamicCheck({p, z, p, z}, move); }), Error::EqualStartAndEnd);
  // Turning on the spot is a proper move; only the same place with the same axis is refused.
  EXPECT_EQ(GetInputError([&] { checker.DynamicCheck({p, z, p, {1, 0, 1}}, move); }), -1);
  // The two limits differ as doubles, but by so little that they count as equal.
  EXPECT_EQ(GetInputError([&] { checker.Project({p, z, z, 1, 1 + 1e-13}, projection); }),
            Error::EqualMinAndMax);
  EXPECT_EQ(GetInputError([&] { checker.Project({p, z, none, 0, 1}, projection); }),
            Error::BadProjectionDirection);
  EXPECT_EQ(GetInputError([&] { checker.Degouge({p, z, none}, retract); }), Error::BadRetractDirection);
}

TEST(GougeChecker, CopiesShareWhatClonesOnlyTakeOver) {
  // The tube of the torus has its top at 15 over x = 40, so this point lies 1 below the surface.
  // The axis needn't have length 1.
  const Point inside(40, 0, 14), z(0, 0, 5);
  krGougeChecker checker = MakeChecker(), clone;
  krGougeChecker copy(checker);
  krGougeChecker::CloneForMultiThreading(checker, clone);
  EXPECT_TRUE(Collides(checker, inside, z));
  // Emptying the copy takes the mesh from the original too, as both work on the same state. The
  // clone was filled before and keeps its own.
  copy.SetGeo({});
  EXPECT_EQ(GetInputError([&] { Collides(checker, inside, z); }), Error::MeshMissing);
  EXPECT_TRUE(Collides(clone, inside, z));
  // Another tool is checked at once.
  const auto larger = misc::MakeAutoPointer<cadcam::krEndMill>();
  // The position is 30 outside the outermost circle of the torus at 55. The default tool doesn't
  // reach that far, six times the size does. The clone has already answered for the small tool, so
  // an answer or shape kept from then would show.
  larger->Scale(measures::krUnitsFactory::Metric, 6);
  EXPECT_FALSE(Collides(clone, {85, 0, -50}, z));
  clone.SetTool(larger);
  EXPECT_TRUE(Collides(clone, {85, 0, -50}, z));
}

// Each of them would take as much time as the first checker did.
TEST(GougeChecker, ThreadsThatTakeClonesPrepareOneMesh) {
  krGougeCheckerGeo geo;
  geo.SetMesh(misc::MakeAutoPointer<cadcam::krTMesh<double>>(cadcam::test::MakeTorus(400, 300, 40, 15)));
  // Takes the processor time that cloneCount threads need together to clone one new checker.
  // Waiting threads cost next to nothing, but work done twice is counted twice.
  const auto getProcessorTime = [&](size_t cloneCount) {
    krGougeChecker checker;
    checker.SetGeo(geo);
    checker.SetTool(misc::MakeAutoPointer<cadcam::krEndMill>());
    // The vector gets its full size first, because the threads hold references to its elements.
    std::vector<krGougeChecker> clones(cloneCount);
    const std::clock_t start = std::clock();
    // Lets all threads ask at the same moment, when nothing is prepared yet. Its count must equal
    // the number of threads, or they would wait forever.
    std::barrier all(static_cast<std::ptrdiff_t>(cloneCount));
    std::vector<std::jthread> threads;
    for (krGougeChecker& clone : clones) {
      threads.emplace_back([&] {
        all.arrive_and_wait();
        krGougeChecker::CloneForMultiThreading(checker, clone);
      });
    }
    // Destroying a jthread joins it, so the clock is read after the last clone is done.
    threads.clear();
    const std::clock_t end = std::clock();
    for (krGougeChecker& clone : clones) EXPECT_TRUE(Collides(clone, {40, 0, 14}, {0, 0, 1}));
    return end - start;
  };
  const auto one = getProcessorTime(1);
  // If each clone prepared the mesh for itself, twelve would cost about twelve times as much as
  // one. The factor 4 leaves room for noise.
  EXPECT_LT(getProcessorTime(12), 4 * one);
}

class GougeCheckerFiles : public testing::Test, protected ScratchFolder {};

TEST_F(GougeCheckerFiles, GiveBackCheckerQuestionAndAnswer) {
  const krGougeChecker checker = MakeChecker();
  // The coordinates all differ, so a mixed-up order of fields would show when they are read.
  const Point p(1, 2, 3), a(4, 5, 6), d(7, 8, 9);
  krGougeChecker read;

  krGougeCheckerDynamicCheckParams move;
  krGougeCheckerDynamicCheckResult moveResult;
  // The answer is written as given and not computed, so any value will do for the round trip.
  krGougeCheckerSerializer::SerializeDynamicCheck(Path("move"), checker, {p, a, d, p}, {true}, {});
  krGougeCheckerSerializer::DeserializeDynamicCheck(Path("move"), read, move, moveResult);
  EXPECT_EQ(std::tie(move.startPosition, move.startToolAxis, move.endPosition, move.endToolAxis),
            std::tie(p, a, d, p));
  EXPECT_TRUE(moveResult.isColliding);
  EXPECT_EQ(read.GetGeo().GetMesh()->GetTriangles().size(),
            checker.GetGeo().GetMesh()->GetTriangles().size());
  EXPECT_EQ(read.GetTool()->GetToolDiameter(), checker.GetTool()->GetToolDiameter());
  EXPECT_TRUE(Collides(read, {40, 0, 14}, {0, 0, 1}));

  krGougeCheckerProjectParams projection;
  ProjectResult projectionResult;
  krGougeCheckerSerializer::SerializeProject(Path("projection"), checker, {p, a, d, -1, 2},
                                             {ProjectResult::NoContact, 3}, {});
  krGougeCheckerSerializer::DeserializeProject(Path("projection"), read, projection, projectionResult);
  EXPECT_EQ(std::tie(projection.position, projection.toolAxis, projection.direction), std::tie(p, a, d));
  EXPECT_EQ(projection.minDistance, -1);
  EXPECT_EQ(projection.maxDistance, 2);
  EXPECT_EQ(projectionResult.status, ProjectResult::NoContact);
  EXPECT_EQ(projectionResult.distance, 3);

  krGougeCheckerDegougeParams retract;
  krGougeCheckerDegougeResult retractResult;
  // The last argument leaves the mesh out of the file. Reading it has to clear the mesh that the
  // checker still holds from the file before.
  krGougeCheckerSerializer::SerializeDegouge(Path("retract"), checker, {p, a, d}, {4.5}, {true});
  krGougeCheckerSerializer::DeserializeDegouge(Path("retract"), read, retract, retractResult);
  EXPECT_EQ(std::tie(retract.position, retract.toolAxis, retract.direction), std::tie(p, a, d));
  EXPECT_EQ(retractResult.distance, 4.5);
  EXPECT_FALSE(read.GetGeo().GetMesh());

  // Another question than the asked one: the checker is there, the record stays.
  krGougeCheckerStaticCheckParams position{p, a};
  krGougeCheckerStaticCheckResult positionResult;
  EXPECT_EQ(misc::GetException([&] {
              krGougeCheckerSerializer::DeserializeStaticCheck(Path("move"), read, position, positionResult);
            }).GetMessage(),
            L"unexpected block");
  EXPECT_TRUE(read.GetGeo().GetMesh());
  EXPECT_EQ(position.toolAxis, a);
  // A file with a question can also be read for its checker alone.
  krGougeCheckerSerializer::Deserialize(Path("retract"), read);
  EXPECT_FALSE(read.GetGeo().GetMesh());
}

TEST_F(GougeCheckerFiles, TheFirstLayoutAlwaysHoldsTheMesh) {
  const krGougeChecker checker = MakeChecker();
  {
    pack::krCompressedOutputFileStream stream(Path("file"));
    misc::krBOBasicTypes basic(stream);
    cadcam::krBOCadcamTypes objects(stream);
    // Four bytes: the three letters and the closing zero.
    stream.Write("KGC", 4);
    // The last two numbers are the layout and the block, in the order that HeadersAreChecked uses
    // as well.
    basic.WriteAll(misc::krBinaryVersion::Current, true, true, uint32_t{1}, uint32_t{1});
    objects.GetHelper() << checker.GetGeo().GetMesh();
    objects << *checker.GetTool();
    stream.Close();
  }
  krGougeChecker read;
  krGougeCheckerSerializer::Deserialize(Path("file"), read);
  EXPECT_TRUE(Collides(read, {40, 0, 14}, {0, 0, 1}));
}

TEST_F(GougeCheckerFiles, FailuresLeaveTheOldFile) {
  Store("old", "old");
  // A checker without mesh and tool can't be written, and the file already there must survive the
  // attempt.
  EXPECT_THROW(krGougeCheckerSerializer::Serialize(Path("old"), {}, {}), misc::krException);
  EXPECT_THROW(krGougeCheckerSerializer::Serialize(Path("no folder/new"), MakeChecker(), {}),
               misc::krException);
  EXPECT_EQ(Stored("old"), "old");
  // Nothing half-written may stay beside the old file either.
  EXPECT_EQ(CountEntries(), 1u);
}

TEST_F(GougeCheckerFiles, HeadersAreChecked) {
  // Each row passes the checks of the rows above it and fails at the next one, so the messages
  // also fix the order: marker, version, layout, block.
  const struct {
    const char* marker;
    uint32_t version, layout, block;
    const wchar_t* message;
  } cases[] = {
      {"KGX", 2242, 2, 1, L"binary marker not found"},
      {"KGC", 2243, 2, 1, L"bin file version not matching"},
      {"KGC", 2242, 3, 1, L"gouge checker io version not matching"},
      {"KGC", 2242, 2, 12, L"unexpected block"},
  };
  krGougeChecker checker;
  for (const auto& row : cases) {
    {
      pack::krCompressedOutputFileStream stream(Path("file"));
      misc::krBOBasicTypes basic(stream);
      stream.Write(row.marker, 4);
      basic.WriteAll(row.version, true, true, row.layout, row.block);
      stream.Close();
    }
    EXPECT_EQ(misc::GetException([&] {
                krGougeCheckerSerializer::Deserialize(Path("file"), checker);
              }).GetMessage(),
              row.message);
  }
}

}  // namespace
