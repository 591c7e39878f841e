/*
 * Checks the tool path as a tree of passes, slices, sections and fits that can be walked and
 * edited like one flat list of moves. The moves are shared pointers, and most comparisons here go
 * by the identity of the move object, not by its values. That identity matters for unit changes,
 * which may alter a move in place only if no one else holds it, and for markers and reports, which
 * are attached to the object.
 */
#include "cadcam/toolpath/krtoolpath.h"

#include <gtest/gtest.h>

#include <random>
#include <sstream>

#include "cadcam/toolpath/krtoolpathlayered.h"

namespace cadcam {
namespace {

using Move = krToolPath::Move;
using Point = krCNCMove::Point;
using Moves = std::vector<const krCNCMove*>;
using measures::krUnitsFactory;

Move MakeMove(double x, uint32_t flags = 0) {
  // x is both the position and the move value, so a move can be recognized by its coordinate.
  return misc::MakeAutoPointer<kr3axMove>(Point(x, 0, 0), krCNCMove::Vector(0, 0, 1), 0, false, flags, x);
}

template <class Level>
Moves Walk(const Level& level) {
  // The raw pointers don't own the moves: a result is good for comparing as long as the level or
  // another owner keeps them. Counting along the way checks GetMovesCount against the real walk,
  // empty children included.
  Moves moves;
  for (const Move& move : level) moves.push_back(move.Get());
  EXPECT_EQ(level.GetMovesCount(), moves.size());
  return moves;
}

krTPSection& GetLastSection(krToolPath& toolPath) {
  // Goes from the last pass over its last slice to the last section. back() needs a child at each
  // level, so the path must have got a move first.
  return *toolPath.GetChildren().back()->GetChildren().back()->GetChildren().back();
}

void AddHelix(krTPSection& section) {
  // A bulge of 1 is tan(sweep / 4) for half a turn, so the helix runs from x = 1 to x = -1 around
  // the origin with radius 1. The start is no move of the fit; a walk finds just the one at -1.
  const std::vector<Move> moves = {MakeMove(-1)};
  section.GetChildren().push_back(misc::MakeAutoPointer<krTPHelixFit>(
      MakeMove(1), geoDef::Vector3(0, 0, 1), 1.0, 0.5, 1.0, std::span<const Move>(moves)));
}

TEST(krToolPath, CreatesTheLevelsForItsFirstMove) {
  krToolPath toolPath(krUnitsFactory::Metric);
  EXPECT_TRUE(toolPath.IsEmpty());
  // This end is taken while the path has no levels at all and is used again after the first
  // insertion has created them, so it must stay valid.
  const auto end = toolPath.end();
  const Move first = MakeMove(0), second = MakeMove(1);
  EXPECT_EQ(toolPath.InsertMove(end, first)->Get(), first.Get());
  toolPath.InsertMove(end, second);
  EXPECT_EQ(Walk(toolPath), (Moves{first.Get(), second.Get()}));
  EXPECT_EQ(toolPath.GetPassesCount(), 1u);
  const krTPSection& section = GetLastSection(toolPath);
  EXPECT_EQ(section.GetKind(), krTPSectionKind::Contour);
  EXPECT_EQ(section.GetChildren().size(), 1u);
  EXPECT_THROW(toolPath.AddMove({}), misc::krException);
}

TEST(krToolPath, NeverAppendsToAHelix) {
  krToolPath toolPath(krUnitsFactory::Metric);
  toolPath.AddMove(MakeMove(0));
  krTPSection& section = GetLastSection(toolPath);
  AddHelix(section);
  // The last fit is now a helix, so the path opens a new poly line behind it: poly line, helix,
  // poly line.
  toolPath.AddMove(MakeMove(5));
  ASSERT_EQ(section.GetChildren().size(), 3u);
  EXPECT_EQ(section.GetChildren().back()->GetKind(), krTPFitKind::PolyLine);
  EXPECT_EQ(section.GetChildren().back()->GetMovesCount(), 1u);
  // At a position inside, the helix takes what it is given.
  toolPath.InsertMove(std::next(toolPath.begin()), MakeMove(100));
  EXPECT_EQ((*std::next(section.GetChildren().begin()))->GetMovesCount(), 2u);
}

// Passes of slices of sections of fits, many of them empty.
krToolPath MakeGappyToolPath(std::mt19937& random, std::vector<Move>& moves) {
  // Gives 0 to 3 children, so a quarter of the draws leave a level empty. The iterators have to
  // skip such gaps at each depth.
  const auto some = [&] { return random() % 4; };
  krToolPath toolPath(krUnitsFactory::Metric);
  for (int pass = 0; pass < 6; ++pass) {
    toolPath.GetChildren().push_back(misc::MakeAutoPointer<krTPPass>());
    auto& slices = toolPath.GetChildren().back()->GetChildren();
    for (auto slice = some(); slice > 0; --slice) {
      slices.push_back(misc::MakeAutoPointer<krTPSlice>());
      auto& sections = slices.back()->GetChildren();
      for (auto section = some(); section > 0; --section) {
        sections.push_back(misc::MakeAutoPointer<krTPLink>());
        auto& fits = sections.back()->GetChildren();
        for (auto fit = some(); fit > 0; --fit) {
          fits.push_back(misc::MakeAutoPointer<krTPPolyLineFit>());
          for (auto move = some(); move > 0; --move) {
            // The move is also kept in the flat list, whose order is the one a walk must
            // reproduce. Its index there becomes its x.
            moves.push_back(MakeMove(static_cast<double>(moves.size())));
            fits.back()->AddMove(moves.back());
          }
        }
      }
    }
  }
  return toolPath;
}

TEST(krToolPath, PositionsStayOnTheirMoves) {
  for (unsigned seed = 0; seed < 50; ++seed) {
    std::mt19937 random(seed);
    std::vector<Move> moves;
    krToolPath toolPath = MakeGappyToolPath(random, moves);
    std::vector<krToolPath::iterator> positions;
    // One position per move is kept through the insertions below, to see whether they disturb it.
    for (auto position = toolPath.begin(); position != toolPath.end(); ++position)
      positions.push_back(position);
    ASSERT_EQ(positions.size(), moves.size());
    for (int i = 0; i < 100; ++i) {
      // at may equal the number of moves. That means the end, and it is the one choice for a path
      // that came out empty.
      const size_t at = random() % (moves.size() + 1);
      const Move move = MakeMove(-i);
      const auto position = toolPath.InsertMove(at < moves.size() ? positions[at] : toolPath.end(), move);
      // The new move goes in front of the one at that index. Both lists shift alike, so
      // positions[i] still belongs to moves[i].
      moves.insert(moves.begin() + at, move);
      positions.insert(positions.begin() + at, position);
    }
    auto walker = toolPath.begin();
    for (size_t i = 0; i < moves.size(); ++i, ++walker) {
      EXPECT_EQ(positions[i]->Get(), moves[i].Get());
      // A position reached by walking must equal the one returned by the insertion, even where
      // empty levels lie between two moves.
      EXPECT_EQ(walker, positions[i]) << "seed " << seed << ", move " << i;
    }
    EXPECT_EQ(walker, toolPath.end());
  }
}

TEST(krTPSectionFit, ErasesAndReusesRoom) {
  krTPPolyLineFit fit;
  std::vector<Move> moves;
  for (int i = 0; i < 10; ++i) fit.AddMove(moves.emplace_back(MakeMove(i)));
  const auto third = std::next(fit.begin(), 3), seventh = std::next(fit.begin(), 7);
  // An empty range erases nothing and returns the position it was given.
  EXPECT_EQ(fit.EraseMoves(third, third), third);
  EXPECT_EQ(fit.EraseMoves(third, seventh), seventh);
  // Only the vector still holds the erased move: the fit has let go of it at once, not when its
  // room is used again.
  EXPECT_EQ(moves[3].GetRefCount(), 1u);
  // Moves 0 to 2 and 7 to 9 are left. 5 goes in front of 7, 4 to the end and 6 to the front, and
  // the position of 7 has outlived the erasing.
  fit.InsertMove(seventh, moves[5]);
  fit.AddMove(moves[4]);
  fit.PrependMove(moves[6]);
  Moves expected;
  for (int i : {6, 0, 1, 2, 5, 7, 8, 9, 4}) expected.push_back(moves[i].Get());
  EXPECT_EQ(Walk(fit), expected);
  EXPECT_EQ(fit.EraseMoves(fit.begin(), fit.end()), fit.end());
  EXPECT_EQ(Walk(fit), Moves());
}

// The x coordinates of all moves.
std::vector<double> GetPositions(const krToolPath& toolPath) {
  std::vector<double> result;
  for (const Move& move : toolPath) result.push_back(move->GetPosition().x);
  return result;
}

TEST(krToolPath, ConvertsItsOwnMovesInPlace) {
  krToolPath toolPath(krUnitsFactory::Inch);
  toolPath.AddMove(MakeMove(1));
  toolPath.AddGenericMarker(*toolPath.begin(), {7, 1});
  toolPath.GetMoveReportsMapper().SetMoveReport(*toolPath.begin(), {});
  // The path is the sole owner of its move. Its own marker and report on the move must not count
  // as further owners, or the conversion would replace the object.
  const krCNCMove* move = toolPath.begin()->Get();
  toolPath.ChangeUnits(krUnitsFactory::Metric);
  EXPECT_EQ(toolPath.begin()->Get(), move);
  EXPECT_EQ(GetPositions(toolPath), std::vector{25.4});
}

TEST(krToolPath, ConversionLeavesOtherOwnersAlone) {
  krToolPath toolPath(krUnitsFactory::Inch);
  const Move twice = MakeMove(2);
  for (const Move& move : {MakeMove(1), twice, MakeMove(3), twice}) toolPath.AddMove(move);
  toolPath.AddGenericMarker(twice, {7, 1});
  toolPath.GetMoveReportsMapper().SetMoveReport(twice, {.grinding = krMoveGrindingReport{0.5}});
  // The same pass now occurs twice in the path, so the helix added to its last section shows up in
  // both places.
  toolPath.GetChildren().push_back(toolPath.GetChildren().front());
  AddHelix(GetLastSection(toolPath));

  krToolPath copy = toolPath;
  // With true the numbers stay and just the unit changes, so the copy can go on sharing its moves
  // with the source.
  copy.ChangeUnits(krUnitsFactory::Metric, true);
  EXPECT_EQ(Walk(copy), Walk(toolPath)) << "kept values need no moves of their own";
  copy.ChangeUnits(krUnitsFactory::Inch, true);
  // This conversion changes numbers while the source holds the same moves, so the copy must get
  // its own. Multiplying the shared ones would turn the source into millimetres as well.
  copy.ChangeUnits(krUnitsFactory::Metric);

  const std::vector<double> inches = {1, 2, 3, 2, -1, 1, 2, 3, 2, -1};
  std::vector<double> millimetres;
  // The expected values come from the same multiplication, so they can be compared exactly.
  for (double x : inches) millimetres.push_back(25.4 * x);
  EXPECT_EQ(GetPositions(toolPath), inches);
  EXPECT_EQ(GetPositions(copy), millimetres);

  // What occurred twice still does, and its markers and reports went along.
  const Moves moves = Walk(copy);
  // Move 2 was added twice as one object. The copy must hold one replacement in both places, not
  // two equal ones.
  EXPECT_EQ(moves[1], moves[3]);
  EXPECT_EQ(copy.GetChildren().front().Get(), copy.GetChildren().back().Get());
  const Move& second = *std::next(copy.begin());
  EXPECT_EQ(copy.GetGenericMarkersAt(second), std::vector<krMoveGenericMarker>({{7, 1}}));
  EXPECT_EQ(copy.GetMoveReportsMapper().GetMoveReport(second).grinding->value, 0.5);
  // The marker now hangs on the copy's own move, so the old object is unknown there, while the
  // source still finds it.
  EXPECT_FALSE(copy.HasGenericMarkers(twice));
  EXPECT_TRUE(toolPath.HasGenericMarkers(twice));
  const auto& helix = static_cast<const krTPHelixFit&>(*GetLastSection(copy).GetChildren().back());
  EXPECT_NEAR(helix.GetHelix().GetRadius(), 25.4, 1e-12);
}

TEST(krToolpathLayered, CopiesShareNoMoves) {
  krToolpathLayered source(krUnitsFactory::Inch), copy(krUnitsFactory::Metric);
  krToolPath& layer = source.layers.emplace(L"top", krUnitsFactory::Inch).first->second;
  for (int i = 1; i <= 3; ++i) layer.AddMove(MakeMove(i));
  layer.AddGenericMarker(*std::next(layer.begin()), {7, 1});
  // The assignment replaces the metric unit too. Assigning the copy to itself afterwards must not
  // lose its layers.
  copy = source;
  copy = copy;
  // Changes the source's move objects themselves, which would show in the copy if it still shared
  // them.
  for (const Move& move : layer) move->SetPosition({});
  layer.AddMove(MakeMove(4));

  EXPECT_EQ(copy.units, krUnitsFactory::Inch);
  ASSERT_EQ(copy.layers.count(L"top"), 1u);
  const krToolPath& copied = copy.layers.at(L"top");
  EXPECT_EQ(GetPositions(copied), (std::vector<double>{1, 2, 3}));
  EXPECT_TRUE(copied.HasGenericMarkers(*std::next(copied.begin())));
}

TEST(krToolPath, MarkersAndReportsBelongToTheMoveObject) {
  krToolPath toolPath(krUnitsFactory::Metric);
  std::vector<Move> moves;
  // The moves have equal values, so a lookup by value instead of by object would mix them up.
  for (int i = 0; i < 20; ++i) toolPath.AddMove(moves.emplace_back(MakeMove(0)));
  toolPath.AddMove(moves[3]);
  for (int i : {17, 3, 9, 3}) toolPath.AddGenericMarker(moves[i], {static_cast<uint64_t>(i), 1});
  toolPath.AddGenericMarker(moves[3], {1, 2});

  const auto all = toolPath.GetAllGenericMarkers();
  ASSERT_EQ(all.size(), 3u);
  // The markers were added in the order 17, 3, 9, 3, but come back in the order of the path. Move
  // 3 is listed once although it occurs twice, with its markers in the order of adding and
  // duplicates kept.
  EXPECT_EQ(all[0].first.Get(), moves[3].Get());
  EXPECT_EQ(all[0].second, std::vector<krMoveGenericMarker>({{3, 1}, {3, 1}, {1, 2}}));
  EXPECT_EQ(all[1].first.Get(), moves[9].Get());
  EXPECT_EQ(all[2].first.Get(), moves[17].Get());
  EXPECT_FALSE(toolPath.HasGenericMarkers(moves[0]));
  EXPECT_THROW(toolPath.GetGenericMarkersAt(moves[0]), misc::krException);

  auto& reports = toolPath.GetMoveReportsMapper();
  reports.SetMoveReport(moves[9], {.geodesic = krMoveGeodesicReport{}});
  reports.SetMoveReport(moves[9], {.layerTime = krMoveLayerTimeReport{}});
  // A second report replaces the first as a whole; its parts are not merged.
  EXPECT_FALSE(reports.GetMoveReport(moves[9]).geodesic);
  EXPECT_TRUE(reports.GetMoveReport(moves[9]).layerTime->flag);
  EXPECT_THROW(reports.GetMoveReport(moves[0]), misc::krException);
}

TEST(krMoveAdaptiveRoughReport, TakesTwoDirections) {
  krMoveAdaptiveRoughReport report;
  report.SetDirection(1);
  EXPECT_THROW(report.SetDirection(2), misc::krException);
  // The refused value leaves the earlier one in place.
  EXPECT_EQ(report.GetDirection(), 1u);
}

TEST(krToolPath, Summary) {
  krToolPath toolPath(krUnitsFactory::Metric);
  for (uint32_t flags : {0, 2, 3, 2}) toolPath.AddMove(MakeMove(0, flags));
  // The text is declared before the stream that writes to it, so it outlives the stream.
  std::wostringstream text;
  misc::krAutoPointer<misc::krTxtOutputStream> stream(new misc::krStdTxtOutputStream(&text));
  stream << toolPath;
  EXPECT_EQ(text.str(),
            L"class cadcam::krToolPath\n"
            L"GetPassesCount        = 1\n"
            L"GetMovesCount         = 4\n"
            L"IsEmpty               = false\n"
            L"Collide               = true\n"
            L"CountCollisions       = 2\n");
}

TEST(krTPGenericAttributes, KeepTheirTypes) {
  krTPGenericAttributes attributes;
  EXPECT_THROW(attributes.GetAttribute<5>(), misc::krException);
  attributes.SetAttribute<28>(2.5);
  attributes.SetAttribute<9>(-5);
  attributes.SetAttribute<krTPGenericAttributes::FirstSlice>(false);
  // The link takes a copy: the later change of attribute 9 to 6 must not reach it.
  const krTPLink link(attributes);
  attributes.SetAttribute<9>(6);
  EXPECT_EQ(link.GetAttribute<9>(), -5);
  EXPECT_EQ(link.GetAttribute<28>(), 2.5);
  EXPECT_TRUE(link.HasAttribute<5>());
  EXPECT_FALSE(link.GetAttribute<5>());

  // The id is a runtime value here, so a wrong type shows as an exception. 70000 needs more than
  // 16 bits and would come back changed from a narrower store.
  attributes.SetAttribute(71, uint32_t(70000));
  EXPECT_EQ(attributes.GetAttribute<71>(), 70000u);
  EXPECT_THROW(attributes.SetAttribute(71, 1.5), misc::krException);
  // The counts below add up to 54 + 7 + 9 + 6 = 76, so 77 is the first id past the end.
  EXPECT_THROW(attributes.SetAttribute(77, false), misc::krException);

  size_t counts[4] = {};
  for (int id = 1; id <= krTPGenericAttributes::kCount; ++id)
    ++counts[krTPGenericAttributes::GetDefault(id).index()];
  EXPECT_EQ(std::vector<size_t>(counts, counts + 4), (std::vector<size_t>{54, 7, 9, 6}));
}

}  // namespace
}  // namespace cadcam
