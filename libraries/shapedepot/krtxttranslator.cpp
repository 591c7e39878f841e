#include "shapedepot/krtxttranslator.h"

#include <string>

#include "misc/files/krfileutils.h"
#include "misc/files/krfstream.h"
#include "misc/parsenumber.h"

namespace {

[[noreturn]] void FailParsing() {
  throw misc::krException(0, L"Parse error in krTTXTTranslator::Read");
}

std::vector<double> ReadNumbers(std::string_view line) {
  constexpr std::string_view kBlanks = " \t";
  std::vector<double> numbers;
  while (true) {
    line.remove_prefix(std::min(line.find_first_not_of(kBlanks), line.size()));
    if (line.empty()) return numbers;
    const std::string_view word = line.substr(0, line.find_first_of(kBlanks));
    if (!ParseNumber(word, numbers.emplace_back())) FailParsing();
    line.remove_prefix(word.size());
  }
}

}  // namespace

void krTXTTranslator::TXTRead(const misc::krstring& path, std::vector<cadcam::krTPoint3d<double>>& points) {
  if (!misc::krFileUtils::FileExists(path))
    throw misc::krException(0, L"File not found in krTTXTTranslator::Read");
  misc::krIFStream stream(path);
  std::vector<cadcam::krTPoint3d<double>> result;
  for (std::wstring line; std::getline(stream, line);) {
    const std::vector<double> numbers = ReadNumbers(misc::ToNarrowString(line));
    if (numbers.empty()) continue;
    if (numbers.size() != 3) FailParsing();
    result.push_back({numbers[0], numbers[1], numbers[2]});
  }
  if (result.empty()) FailParsing();
  points.swap(result);
}
