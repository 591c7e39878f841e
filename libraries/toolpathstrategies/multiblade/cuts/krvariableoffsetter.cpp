/*
 * Gives the offset for a place on a blade by interpolating twice, first round the blade within a
 * table and then between the tables of two neighbouring layers. The factory fills these tables
 * from a job's values or from a text file, and closes each one round the blade before it is used.
 * GetOffset relies on no table being empty, which holds because a table only comes into being with
 * its first entry.
 */
#include "toolpathstrategies/multiblade/cuts/krvariableoffsetter.h"

#include <algorithm>
#include <iterator>
#include <sstream>
#include <string>

#include "misc/files/krfileutils.h"
#include "misc/files/krfstream.h"
#include "misc/parsenumber.h"
#include "params/krtpengineex.h"

namespace RotConfSpace {
namespace {

// Behind the last place round the blade comes the first one again.
void CloseTables(std::map<double, mathdef::krLinearSpline<double, double>>& tables) {
  constexpr double kRound = 4;
  for (auto& [place, table] : tables) {
    const auto first = table.GetElements().front(), last = table.GetElements().back();
    if (last.parameter - first.parameter >= kRound) continue;
    // Each end gets the other one a round further on. Entries at 0.5 and 3.5 gain neighbours at
    // 4.5 and -0.5, so positions 0 and 4, which are the same place, get the same offset.
    table.Insert(first.parameter + kRound, first.value);
    table.Insert(last.parameter - kRound, last.value);
  }
}

}  // namespace

double krVariableOffsetter::GetOffset(double bladePosition, double v) const {
  if (tables.empty()) return 0;
  const double u = std::clamp(bladePosition, 0.0, 4.0);
  const double place = firstV == lastV ? 0 : (v - firstV) / (lastV - firstV);
  const auto above = tables.lower_bound(place);
  if (above == tables.begin()) return above->second.Evaluate(u);
  const auto below = std::prev(above);
  if (above == tables.end()) return below->second.Evaluate(u);
  // Each table weighs more the closer it is: between offsets of 1 at 0.2 and 3 at 0.6, place 0.3
  // gets (1 * 0.3 + 3 * 0.1) / 0.4 = 1.5.
  return (below->second.Evaluate(u) * (above->first - place) +
          above->second.Evaluate(u) * (place - below->first)) /
         (above->first - below->first);
}

void krVariableOffsetterFactory::CopyOffsetValues(const std::vector<krImpellerOffsetValues>& values,
                                                  krVariableOffsetter& offsetter) {
  offsetter.tables.clear();
  for (const krImpellerOffsetValues& table : values) {
    for (const auto& [bladePosition, offset] : table.GetOffsets())
      offsetter.tables[table.GetV()].Insert(bladePosition, offset);
  }
  CloseTables(offsetter.tables);
}

void krVariableOffsetterFactory::ParseFile(const misc::krFileName& file, krVariableOffsetter& offsetter) {
  constexpr int kMostLines = 100000;
  const misc::krstring path = file.GetFullName();
  // The name may come with a job from anybody: devices never end.
  if (misc::krFileUtils::FileExists(path) && !misc::krFileUtils::IsOrdinaryFile(path))
    throw krTpengineEx(0, path + L" is no ordinary file");
  misc::krIFStream stream(path);
  decltype(offsetter.tables) tables;
  int lineNumber = 0;
  for (std::wstring line; std::getline(stream, line);) {
    // Blank lines count, too, so that the number in the message is that of the line in the file.
    ++lineNumber;
    std::istringstream text(misc::ToNarrowString(line));
    const std::vector<std::string> words{std::istream_iterator<std::string>(text), {}};
    if (words.empty()) continue;
    double place, bladePosition, offset;
    if (lineNumber > kMostLines || words.size() != 3 || !ParseNumber(words[0], place) ||
        !ParseNumber(words[1], bladePosition) || !ParseNumber(words[2], offset)) {
      throw krTpengineEx(0, L"Line " + misc::krstring(std::to_wstring(lineNumber)) + L" of " +
                                file.GetFullName() + L" is no offset of a blade");
    }
    tables[place].Insert(bladePosition, offset);
  }
  CloseTables(tables);
  // Only a file that was read to its end replaces the old tables; an exception before this leaves
  // the offsetter as it was.
  offsetter.tables.swap(tables);
}

}  // namespace RotConfSpace
