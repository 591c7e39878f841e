// trial SEED [OPTION...] [--save FILE]: calculates a random job and says what a machinist would send
// back. The first line holds the figures, the others where to look. Options are those of joboptions.h.
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <string_view>

#include "platform/os/messagebox.h"
#include "trials/judge.h"
#include "trials/judgeshaft.h"
#include "trials/stock.h"

using namespace trials;

namespace {

// Writes eight numbers a line: tip, axis, then 1 or 0 for link and for rapid.
void Save(const std::vector<Move>& moves, const char* path) {
  std::ofstream file(path);
  file.precision(12);
  for (const Move& move : moves) {
    for (const Point& p : {move.tip, move.axis}) file << p.x << ' ' << p.y << ' ' << p.z << ' ';
    file << move.isLink << ' ' << move.isRapid << '\n';
  }
}

// Needs job.realHub, which Describe checks before it calls. The line is begun here and ended
// there.
void DescribeRealWheel(const RandomJob& job) {
  std::cout << "\nreal: "
            << (Wheel::isMixed   ? "mixed flow"
                : Wheel::isAxial ? "axial flow"
                                 : "radial flow")
            << (job.hasTipFaces ? ", tip faces" : "") << job.realHub->GetDetails()
            << (job.hasTailstock ? ", tailstock" : "");
  const auto& beyond =
      job.depot.GetMachParam().GetTpCalculationMethodsParams().GetImpellerParams().GetTrimAndExtendParams();
  std::cout << ", cuts go on beyond the edges by " << beyond.GetTrailTangentialExtensionLen() << " and "
            << beyond.GetLeadTangentialExtensionLen();
}

void Describe(const RandomJob& job) {
  const Wheel& wheel = job.wheel;
  const Mill& mill = job.mill;
  std::cout << "wheel: " << wheel.bladeCount << " blades, thickness " << wheel.thickness << ", twist "
            << wheel.twist << ", from " << wheel.from << " to " << wheel.to << ", fillet " << wheel.fillet;
  if (job.shroudFillet > 0) std::cout << " and " << job.shroudFillet << " at the shroud";
  std::cout << ", lean " << wheel.lean;
  if (job.hasSplitters) std::cout << ", splitters to " << job.splitterEnd;
  std::cout << "\nmill: radius " << mill.radius << ", corner " << mill.corner << ", taper " << mill.taper
            << ", profile " << mill.profile << ", flank " << mill.flank << ", flutes " << mill.flute
            << ", shank " << mill.shank << ", holder " << mill.holderRadius << "\njob: layers " << job.layers
            << ", stepover " << job.stepover << ", reference " << job.reference << ", offsets "
            << job.bladeOffset << ' ' << job.hubOffset << ", sub-pattern " << static_cast<int>(job.subPattern)
            << ", direction "
            << static_cast<int>(job.depot.GetMachParam()
                                    .GetTpCalculationMethodsParams()
                                    .GetImpellerParams()
                                    .GetCutParams()
                                    .GetCutDirection())
            << ", leads " << job.minLead << " to " << job.maxLead << (job.clamps ? ", with clamps" : "");
  if (job.farthestTilt < 180) std::cout << ", tilts to " << job.farthestTilt;
  // The outline's number of corners tells bar from casting: four make a bar. Its last corner gives
  // the height.
  if (!job.stock.empty())
    std::cout << ", from " << (job.stock.size() == 4 ? "a bar" : "a casting") << " up to "
              << job.stock.back().y;
  if (job.realHub) DescribeRealWheel(job);
  std::cout << '\n';
}

// Follows the job through what another one has left of a bar.
void MeasureRests(uint64_t seed, const JobOptions& options, const Scene& scene,
                  const std::vector<Move>& moves, Verdict& verdict) {
  // The same seed and options, with the kind set to roughing, give the job that goes before.
  // Calculating it may add messages to the list that main collects.
  RandomJob before(seed, options, Kind::Rough);
  if (before.stock.empty()) return;
  // The whole blank is taken here, not the one cut down to restHeight, since the roughing moves
  // are to clear it themselves.
  Cloud stock = MakeBlank(before.stock, before.realHub);
  Verdict other;
  // Roughing has to cut first, because both calls change the same stock. Its own findings go into
  // a verdict that is dropped; only those of the job in question are kept.
  CutStock(Scene(before), Calculate(before.depot, options.size).moves, stock, other);
  CutStock(scene, moves, stock, verdict);
}

void Show(const char* name, const Worst& worst, const std::vector<Move>& moves) {
  // Move 0 stands for no finding, which also keeps an empty list of moves from being indexed.
  if (worst.move == 0) return;
  const Move& move = moves[worst.move];
  std::cout << name << ": " << worst.value << " at move " << worst.move;
  for (const Point& p : {move.tip, move.axis}) std::cout << ", " << p.x << ' ' << p.y << ' ' << p.z;
  // Rapid is asked first, so a move that is both rapid and a link is shown as rapid.
  std::cout << (move.isRapid ? " rapid\n" : move.isLink ? " link\n" : "\n");
}

void Tell(const std::vector<std::wstring>& warnings) {
  for (const std::wstring& warning : warnings)
    std::cout << misc::ToNarrowString(misc::krstring(warning)) << '\n';
}

}  // namespace

// Returns 2 without a seed, 1 if a krException ends the job, and otherwise 0, whatever the verdict
// says.
int main(int count, char** arguments) {
  if (count < 2) return 2;
  // Text that doesn't start with a number gives seed 0.
  const uint64_t seed = std::strtoull(arguments[1], nullptr, 10);
  std::vector<std::string_view> words(arguments + 2, arguments + count);
  JobOptions options;
  options.Take(words);
  // Saving needs exactly two words left after the options, the first being --save. The view covers
  // a whole argument, so its data ends with a zero and can serve as a path.
  const char* path = words.size() == 2 && words[0] == "--save" ? words[1].data() : nullptr;
  std::vector<std::wstring> warnings;
  // Messages go into the list instead of a window, and each is answered with 1, so no one has to
  // be there. This has to be set before a job is calculated, and the list has to outlive the
  // calculations.
  os::SetMessageBoxHandler([&](const std::wstring& text, const std::wstring&, uint32_t) {
    warnings.push_back(text);
    return 1;
  });
  try {
    // A shaft is judged by JudgeShaft alone; the scene and the figures below are for wheels.
    if (options.isShaft) {
      const std::vector<Move> moves = JudgeShaft(seed, options, warnings);
      Tell(warnings);
      if (path) Save(moves, path);
      return 0;
    }
    RandomJob job(seed, options);
    // Seed, kind and tip are flushed before the calculation, so they can be read even if it takes
    // long or breaks off. Figures or an error follow on the same line.
    std::cout << seed << (options.isHard ? "h " : " ") << kKinds[static_cast<int>(job.kind)]
              << (job.mill.IsBall()     ? " ball"
                  : job.mill.corner > 0 ? " bull-nose"
                                        : " flat")
              << std::flush;
    const auto [moves, seconds] = Calculate(job.depot, options.size);
    // Saved before anything is measured, so the moves are there even if measuring fails.
    if (path) Save(moves, path);

    const Scene scene(job);
    Verdict verdict;
    MeasureDepths(scene, moves, verdict);
    MeasureTurns(scene, moves, verdict);
    MeasureLeaning(scene, moves, verdict);
    MeasureUncutPlaces(scene, moves, verdict);
    const Raggedness ragged = MeasureRaggedness(moves);
    // Remembers how many messages belong to this job before MeasureRests calculates another one.
    // With 3 here and 2 more from roughing, a real wheel's list is cut back from 5 to 3.
    const size_t own = warnings.size();
    // A roughing job has already been followed through its stock by MeasureUncutPlaces.
    if (!job.stock.empty() && !job.IsRoughing()) MeasureRests(seed, options, scene, moves, verdict);
    if (options.isReal) warnings.resize(own);  // what roughing leaves doesn't excuse the job that follows it
    // One table serves both the figures and the places further down, so the two keep the same
    // names and order.
    const std::pair<const char*, const Worst*> depths[] = {{"cut", &verdict.cut},
                                                           {"link", &verdict.link},
                                                           {"shank", &verdict.shank},
                                                           {"holder", &verdict.holder},
                                                           {"clamp", &verdict.clamp}};
    // These warnings don't tell that something stays uncut. All blades here come down to the hub.
    const auto countWarnings = [&](const wchar_t* words) {
      // Counts messages that contain the words, each once, however often the words occur in it.
      return std::ranges::count_if(
          warnings, [&](const std::wstring& text) { return text.find(words) != std::wstring::npos; });
    };
    const auto hits = countWarnings(L"The tool's shank or holder");
    const auto footless = options.isReal ? countWarnings(L"their fillets are missing") : 0;
    std::cout.precision(3);
    for (const auto& [name, worst] : depths)
      std::cout << ' ' << name << '=' << (worst->move ? worst->value / job.tolerance : 0);
    // Shares are printed as percentages. Messages that have a figure of their own are taken off
    // the warnings: of 5, with 2 hits and 1 footless, 2 remain.
    std::cout << " rapid=" << verdict.rapid.value << " stock=" << verdict.stock.value
              << " deep=" << 100 * verdict.deep << " turn=" << verdict.turn.value
              << " tilt=" << verdict.tilt.value << " lean=" << 100 * verdict.lean
              << " uncut=" << 100 * verdict.uncut << " left=" << 100 * verdict.left
              << " corners=" << ragged.corners << " back=" << ragged.back
              << " warnings=" << warnings.size() - hits - footless << " hits=" << hits
              << " moves=" << moves.size();
    if (options.isReal) std::cout << " footless=" << footless << " slide=" << verdict.slide.value;
    std::cout << " time=" << seconds << '\n';
    Describe(job);
    // Places need more digits than the figures above. Show prints depths as they are, not in
    // tolerances.
    std::cout.precision(6);
    for (const auto& [name, worst] : depths) Show(name, *worst, moves);
    Show("rapid", verdict.rapid, moves);
    Show("stock", verdict.stock, moves);
    if (options.isReal) Show("slide", verdict.slide, moves);
    Show("turn", verdict.turn, moves);
    Show("tilt", verdict.tilt, moves);
    Show("lean", verdict.leanAt, moves);
    Show("corners", {ragged.corners, ragged.move}, moves);
    // The place is set only when something reachable was left, and it is the last such place
    // found, not the worst.
    if (verdict.uncut > 0)
      std::cout << "uncut at " << verdict.uncutAt.x << ' ' << verdict.uncutAt.y << ' ' << verdict.uncutAt.z
                << '\n';
    Tell(warnings);
  } catch (const misc::krException& e) {
    // Ends the line begun with the seed. Messages collected until then aren't printed.
    std::cout << " error: " << misc::ToNarrowString(e.GetMessageWithHistory()) << '\n';
    return 1;
  }
}
