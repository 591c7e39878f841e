/*
 * Splits the text of a drawing into objects while staying one pair ahead. The constructor skips to
 * the first pair with code 0; Read takes that pair as the object's name and collects pairs until
 * the next code 0, which stays pending in pair_ for the next call. This is what lets IsNext look
 * ahead without consuming anything. Names and values are views into the text, so nothing is
 * copied.
 */
#include "cadimport/dxfreader.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <optional>
#include <string>

#include "cadimport/vexception.h"

namespace {

// The length is given with the blanks because the null among them would otherwise end the string.
std::string_view Trim(std::string_view text) {
  // Some programs fill lines up with nulls, and end the file as DOS did.
  constexpr std::string_view kBlanks(" \t\r\n\v\f\x1A\0", 8);
  const size_t first = text.find_first_not_of(kBlanks);
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(kBlanks) - first + 1);
}

// What stands behind the number, or nothing if there is none.
template <class T>
std::optional<std::string_view> Parse(std::string_view text, T& value) {
  // from_chars accepts a minus but no plus.
  if (text.starts_with('+')) text.remove_prefix(1);
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  // Numbers too large or too small for the type also end up here, not just text.
  if (error != std::errc()) return {};
  return text.substr(static_cast<size_t>(end - text.data()));
}

char ToUpper(char c) {
  return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
}

VException MakeException(const std::string& message, std::string_view text) {
  // Shortened, as a damaged line can be of any length.
  return VException((message + ": " + std::string(text.substr(0, 40))).c_str());
}

}  // namespace

bool AreSameNames(std::string_view a, std::string_view b) {
  // Given both ends, std::equal also compares the lengths, so a mere beginning of a name doesn't
  // match.
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](char x, char y) { return ToUpper(x) == ToUpper(y); });
}

double ToNumber(std::string_view text) {
  // Cut off at the comma, 10,5 would be 10.
  if (text.find(',') != std::string_view::npos) throw MakeException("The drawing has a decimal comma", text);
  constexpr double kNone = std::numeric_limits<double>::quiet_NaN();
  double value;
  const auto rest = Parse(text, value);
  // Some programs write 1.#QNAN and 1.#INF.
  if (!rest || rest->starts_with('#') || !std::isfinite(value)) return kNone;
  // For 12abc the rest is abc; returning 12 would hide the damage.
  if (!rest->empty()) throw MakeException("The drawing has a number that can not be read", text);
  return value;
}

bool DxfObject::Is(std::string_view otherName) const {
  return AreSameNames(name, otherName);
}

// The pointer goes into pairs and is no longer valid once the object is read anew.
const DxfPair* DxfObject::Find(int code) const {
  const auto pair =
      std::find_if(pairs.begin(), pairs.end(), [&](const DxfPair& p) { return p.code == code; });
  return pair == pairs.end() ? nullptr : &*pair;
}

std::string_view DxfObject::GetText(int code, std::string_view otherwise) const {
  const DxfPair* pair = Find(code);
  return pair ? pair->value : otherwise;
}

double DxfObject::GetNumber(int code, double otherwise) const {
  const DxfPair* pair = Find(code);
  return pair ? ToNumber(pair->value) : otherwise;
}

int DxfObject::GetInteger(int code, int otherwise) const {
  const double value = GetNumber(code, otherwise);
  // NaN fails the comparison and gives the default, as do values beyond the range of int, whose
  // conversion would be undefined.
  return std::abs(value) <= std::numeric_limits<int>::max() ? static_cast<int>(value) : otherwise;
}

DxfReader::DxfReader(std::string_view text) : text_(text) {
  // The binary form begins with a line of text and a null.
  if (text.substr(0, 32).find('\0') != std::string_view::npos) {
    throw VException("Binary DXF files can not be read");
  }
  if (text.starts_with("\xEF\xBB\xBF")) position_ = 3;
  // What stands before the first object are comments.
  do {
    hasPair_ = ReadPair();
  } while (hasPair_ && pair_.code != 0);
}

std::string_view DxfReader::ReadLine() {
  const size_t end = std::min(text_.find('\n', position_), text_.size());
  const std::string_view line = text_.substr(position_, end - position_);
  // The last line may lack its line break; without the limit the position would pass the end and
  // substr would throw.
  position_ = std::min(end + 1, text_.size());
  return Trim(line);
}

bool DxfReader::ReadPair() {
  const std::string_view code = ReadLine();
  // Empty lines may follow the last pair.
  if (position_ == text_.size() || (code.empty() && Trim(text_.substr(position_)).empty())) return false;
  // An empty optional differs from "" too, so this catches a missing number as well as text behind
  // one.
  if (Parse(code, pair_.code) != "") throw VException("The file is no DXF file: a group code is missing");
  pair_.value = ReadLine();
  return true;
}

bool DxfReader::Read(DxfObject& object) {
  // EOF is left pending, so that IsNext("EOF") can afterwards tell a complete drawing from one
  // that was cut off.
  if (!hasPair_ || IsNext("EOF")) return false;
  object.name = pair_.value;
  object.pairs.clear();
  while ((hasPair_ = ReadPair()) && pair_.code != 0) object.pairs.push_back(pair_);
  return true;
}

bool DxfReader::IsNext(std::string_view name) const {
  // Between calls the pending pair has code 0, so its value is a name. After the end of the text
  // pair_ is stale, hence the check of hasPair_.
  return hasPair_ && AreSameNames(pair_.value, name);
}
