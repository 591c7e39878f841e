#include "nurbs/opencascade/igestext.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstddef>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

namespace kit::exchange {
namespace {

int ToInteger(std::string_view field) {
  while (!field.empty() && field.front() == ' ') field.remove_prefix(1);
  int value = 0;
  std::from_chars(field.data(), field.data() + field.size(), value);
  return value;
}

// Lines have 80 columns, with their section's letter in column 73.
struct Sections {
  std::vector<std::string_view> global, directory, parameters;
  bool hasDamagedLines = false;
  explicit Sections(std::string_view text) {
    while (!text.empty()) {
      const std::string_view line = text.substr(0, text.find('\n'));
      text.remove_prefix(std::min(line.size() + 1, text.size()));
      if (line.size() <= kLetter) continue;
      if (!directory.empty()) {
        if (line[kLetter] == 'T') break;  // the last one
        hasDamagedLines |= IsLongAndDamaged(line);
      }
      if (line[kLetter] == 'G') global.push_back(line.substr(0, kLetter));
      if (line[kLetter] == 'D') directory.push_back(line.substr(0, kLetter));
      if (line[kLetter] == 'P') parameters.push_back(line.substr(0, kLetter));
    }
  }

 private:
  static constexpr size_t kLetter = 72, kColumns = 80;
  // The reader takes the end of a long line for another line, unless the letter and the line's number are in
  // their place.
  static bool IsLongAndDamaged(std::string_view line) {
    if (line.size() <= kColumns) return false;
    const bool hasLetter = line[kLetter] == 'D' || line[kLetter] == 'P';
    const std::string_view number = line.substr(kLetter + 1, kColumns - kLetter - 1);
    return !hasLetter || number.find_first_not_of(" 0123456789") != std::string_view::npos;
  }
};

// Both stand first in the global section, as 1H, or are left out.
struct Delimiters {
  char value = ',', record = ';';
  bool isGood = true;
  explicit Delimiters(const Sections& sections) {
    if (sections.global.empty()) return;
    std::string_view text = sections.global[0];
    if (text.starts_with("1H")) {
      value = text[2];
      text.remove_prefix(3);
    }
    isGood = text[0] == value;
    if (text.substr(1).starts_with("1H")) {
      record = text[3];
      text.remove_prefix(3);
    }
    isGood &= text[1] == value;
  }
};

// Empty ones are 0; those that are no numbers are none here, either. Exponents may have a D.
double ToNumber(std::string value) {
  std::replace(value.begin(), value.end(), 'D', 'E');
  const char *start = value.data(), *end = start + value.size();
  while (start < end && (*start == ' ' || *start == '+')) ++start;
  while (start < end && end[-1] == ' ') --end;
  double number = 0;
  const bool isNumber = std::from_chars(start, end, number).ptr == end;
  return isNumber ? number : std::nan("");
}

struct Record {
  std::vector<double> values;
  std::vector<bool> areIntegers;  // by their form: for the reader 1. is no count
};

Record ReadRecord(std::span<const std::string_view> lines, const Delimiters& delimiters) {
  Record record;
  std::string value;
  for (const std::string_view line : lines) {
    for (const char c : line.substr(0, 64)) {
      if (c != delimiters.value && c != delimiters.record) {
        value += c;
        continue;
      }
      record.values.push_back(ToNumber(value));
      record.areIntegers.push_back(value.find_first_not_of(" +-0123456789") == value.npos);
      value.clear();
      if (c == delimiters.record) return record;
    }
  }
  return record;
}

class RecordChecker {
 public:
  explicit RecordChecker(const std::string& text) : sections_(text), delimiters_(sections_) {
    for (size_t i = 0; i < sections_.directory.size(); i += 2)
      types_.push_back(ToInteger(sections_.directory[i].substr(0, 8)));
  }

  bool Check() {
    if (!delimiters_.isGood || sections_.directory.size() % 2 != 0) return false;
    if (!types_.empty() && sections_.hasDamagedLines) return false;
    for (size_t i = 0; i < types_.size(); ++i) {
      if (types_[i] == 0) continue;  // deleted: nothing else in it counts
      const auto first = static_cast<size_t>(ToInteger(sections_.directory[2 * i].substr(8, 8))) - 1;
      const auto count = static_cast<size_t>(ToInteger(sections_.directory[2 * i + 1].substr(24, 8)));
      const size_t size = sections_.parameters.size();
      if (first >= size || count > size - first) return false;
      const auto lines = std::span(sections_.parameters).subspan(first, count);
      record_ = ReadRecord(lines, delimiters_);
      const int form = ToInteger(sections_.directory[2 * i + 1].substr(32, 8));
      if (!HasAllEntries(types_[i]) || !HasNeededEntries(types_[i], form)) return false;
      const bool isGeometry = types_[i] >= 100 && types_[i] < 200;
      if (isGeometry && !AreShort(types_[i])) return false;
      constexpr int kChecked[] = {126, 128, 186, 502, 504, 508, 510, 514};
      if (std::find(std::begin(kChecked), std::end(kChecked), types_[i]) == std::end(kChecked)) continue;
      const auto isOwn = [&](std::string_view line) {
        return static_cast<size_t>(ToInteger(line.substr(64))) == 2 * i + 1;
      };
      if (!std::all_of(lines.begin(), lines.end(), isOwn)) return false;
      if (!CheckRecord(types_[i])) return false;
    }
    return true;
  }

 private:
  // Also 0 for what isn't there, or is no number.
  double Get(size_t i) const {
    return i < record_.values.size() && !std::isnan(record_.values[i]) ? record_.values[i] : 0;
  }
  double GetCount(size_t i) const { return i < record_.values.size() && record_.areIntegers[i] ? Get(i) : 0; }
  bool HasValues(double count) const { return count <= static_cast<double>(record_.values.size()); }
  // The reader makes room for as many entries as a record says that it has.
  bool HasAllEntries(int type) const {
    // Types, and where their number of entries stands: of curves and surfaces, finite elements, solids,
    // notes, groups and properties.
    constexpr std::pair<int, size_t> kLists[] = {
        {102, 1}, {106, 2}, {112, 4}, {141, 4}, {143, 3}, {144, 3}, {136, 2},  {138, 1},  {146, 4},
        {146, 5}, {148, 6}, {180, 1}, {184, 1}, {186, 3}, {210, 2}, {212, 1},  {213, 12}, {214, 1},
        {302, 1}, {304, 1}, {316, 1}, {402, 1}, {404, 1}, {406, 1}, {412, 11}, {414, 9},  {418, 1}};
    if (type == 114 && !HasValues(48 * Get(3) * Get(4))) return false;  // patches
    return std::all_of(std::begin(kLists), std::end(kLists), [&](const auto& list) {
      const auto& [listType, place] = list;
      return listType != type || Get(place) <= 0 || HasValues(static_cast<double>(place) + 1 + Get(place));
    });
  }

  // The reader crashes without any of them.
  bool HasNeededEntries(int type, int form) const {
    constexpr int kAll = -1;
    constexpr struct {
      int type, form;
      size_t place;  // of their number
    } kLists[] = {{141, kAll, 4},  {180, kAll, 1}, {184, kAll, 1}, {210, kAll, 2},
                  {213, kAll, 12}, {304, 2, 1},    {310, kAll, 5}, {320, kAll, 3},
                  {402, 5, 1},     {402, 12, 1},   {402, 13, 2},   {402, 19, 1},
                  {402, 21, 2},    {404, 1, 1},    {406, 1, 1},    {406, 12, 1}};
    const bool hasLists = std::all_of(std::begin(kLists), std::end(kLists), [&](const auto& list) {
      return list.type != type || (list.form != kAll && list.form != form) || GetCount(list.place) > 0;
    });
    const auto refersToAll = [&](size_t first, double count) {
      return HasValues(static_cast<double>(first) + count) &&
             AreAll(static_cast<size_t>(count), [&](size_t i) { return Refers(first + i, 0); });
    };
    if (!hasLists) return false;
    switch (type) {
      case 104:
        return IsConicOfForm(form);
      case 106:  // lines of drawings
        return form < 20 || form > 40 || GetCount(2) > 0;
      case 114:
        return HasValues(5) && record_.areIntegers[3] && record_.areIntegers[4];
      case 141:
        return CheckBoundary();
      case 310:  // characters, with four numbers or more
        return HasValues(6 + 4 * Get(5));
      case 320:
        return refersToAll(4, Get(3));
      case 402:
        return form == 9 ? Refers(3, 0) : form != 13 || refersToAll(4, Get(2));
      default:
        return true;
    }
  }

  // For a hyperbola or a parabola that is another conic the transfer never ends.
  bool IsConicOfForm(int form) const {
    const double a = Get(1), b = Get(2), c = Get(3), kind = b * b - 4 * a * c;
    return (form != 2 || kind > 0) && (form != 3 || std::abs(kind) <= 0.1 * (a * a + b * b + c * c));
  }

  // Curves, each with a flag, and the number of its parameter curves, which the second kind can't do without.
  bool CheckBoundary() const {
    size_t next = 5;
    for (double i = 0; i < Get(4); ++i) {
      const double curves = GetCount(next + 2);
      if (!Refers(next, 0) || curves < (Get(1) == 1 ? 1 : 0)) return false;
      next += 3;
      if (!HasValues(static_cast<double>(next) + curves)) return false;
      for (const size_t end = next + static_cast<size_t>(curves); next < end; ++next) {
        if (!Refers(next, 0)) return false;
      }
    }
    return true;
  }

  // Whether there is a reference to an entity of this type, or of any for 0.
  bool Refers(size_t i, int type) const {
    const auto number = static_cast<size_t>(std::max(GetCount(i), 0.0));  // that of its first line
    return number % 2 == 1 && number / 2 < types_.size() && (type == 0 || types_[number / 2] == type);
  }

  // With longer lengths the transfer may crash, or take minutes.
  bool AreShort(int type) const {
    const auto areBelow = [&](double limit, size_t first) {
      return std::all_of(
          record_.values.begin() + static_cast<std::ptrdiff_t>(std::min(first, record_.values.size())),
          record_.values.end(), [&](double value) { return !(std::abs(value) >= limit); });
    };
    // Curves and surfaces of polynomials have coefficients that grow with each power of a short parameter
    // range.
    const bool isPolynomial = type == 112 || type == 114, isConic = type == 104;
    if (isConic && !IsMeasurableConic()) return false;
    return areBelow(1e50, 0) && (isPolynomial || areBelow(1e10, isConic ? 7 : 0));
  }
  // Its equation may be multiplied by anything: only quotients are lengths, or their squares.
  bool IsMeasurableConic() const {
    const auto getLargest = [&](size_t i, size_t k) { return std::max(std::abs(Get(i)), std::abs(Get(k))); };
    const double squares = std::max(getLargest(1, 2), std::abs(Get(3)));
    const double linear = getLargest(4, 5), constant = std::abs(Get(6));
    return linear <= 1e10 * squares && constant <= 1e20 * squares &&
           squares <= 1e10 * std::max(linear, constant);
  }
  bool AreNumbers() const {
    return std::none_of(record_.values.begin(), record_.values.end(),
                        [](double value) { return std::isnan(value); });
  }
  // As many as there are values, which is known before.
  bool AreKnots(size_t first, double highestIndex, double degree) const {
    if (highestIndex < 0 || degree < 0) return false;
    const auto start = record_.values.begin() + static_cast<std::ptrdiff_t>(first);
    return std::is_sorted(start, start + static_cast<std::ptrdiff_t>(highestIndex + degree + 2));
  }

  // All knots of a point may be the same, but not only those of its curve's range.
  bool HasLength(size_t first, size_t highestIndex, size_t degree) const {
    return record_.values[first + degree] < record_.values[first + highestIndex + 1] ||
           record_.values[first] == record_.values[first + highestIndex + degree + 1];
  }

  bool CheckRecord(int type) const {
    const auto count = static_cast<size_t>(std::max(Get(1), 0.0));
    switch (type) {
      case 126:  // highest index, degree, some flags; knots; points with their weights; the range
        return AreNumbers() && HasValues(7 + (Get(1) + Get(2) + 2) + 4 * (Get(1) + 1) + 2) &&
               AreKnots(7, Get(1), Get(2)) &&
               HasLength(7, static_cast<size_t>(Get(1)), static_cast<size_t>(Get(2)));
      case 128:  // the same for both directions
        return AreNumbers() && std::min({Get(1), Get(2), Get(3), Get(4)}) >= 0 &&
               HasValues(10 + (Get(1) + Get(3) + 2) + (Get(2) + Get(4) + 2) +
                         4 * (Get(1) + 1) * (Get(2) + 1) + 4) &&
               AreKnots(10, Get(1), Get(3)) &&
               AreKnots(10 + static_cast<size_t>(Get(1) + Get(3) + 2), Get(2), Get(4));
      case 186:  // a solid: its shell
        return Refers(1, 514);
      case 514:  // a shell: faces, each with a flag
        return HasValues(2 + 2.0 * count) && AreAll(count, [&](size_t i) { return Refers(2 + 2 * i, 510); });
      case 510:  // a face: its surface, the number of loops, a flag, the loops
        return Refers(1, 0) && Get(2) > 0 && HasValues(4 + Get(2)) &&
               AreAll(static_cast<size_t>(Get(2)), [&](size_t i) { return Refers(4 + i, 508); });
      case 508:
        return CheckLoop(count);
      case 504:  // edges: a curve, then the list and the number of both ends
        return HasValues(2 + 5.0 * count) && AreAll(count, [&](size_t i) {
                 return Refers(2 + 5 * i, 0) && Refers(3 + 5 * i, 502) && Refers(5 + 5 * i, 502);
               });
      default:  // points
        return HasValues(2 + 3.0 * count);
    }
  }

  // Each edge: whether it is a point, its list, its number there, a flag, and the number of its parameter
  // curves, each with another flag.
  bool CheckLoop(size_t count) const {
    size_t next = 2;
    for (size_t i = 0; i < count; ++i) {
      if (!HasValues(next + 5.0) || !Refers(next + 1, Get(next) == 1 ? 502 : 504)) return false;
      const double curves = Get(next + 4);
      next += 5;
      if (curves < 0 || !HasValues(next + 2 * curves)) return false;
      for (const size_t end = next + 2 * static_cast<size_t>(curves); next < end; next += 2) {
        if (!Refers(next + 1, 0)) return false;
      }
    }
    return count > 0;
  }

  template <class Function>
  static bool AreAll(size_t count, Function&& isGood) {
    for (size_t i = 0; i < count; ++i) {
      if (!isGood(i)) return false;
    }
    return count > 0;
  }

  const Sections sections_;
  const Delimiters delimiters_;
  std::vector<int> types_;
  Record record_;
};

}  // namespace

bool HasWholeRecords(const std::string& text) {
  return RecordChecker(text).Check();
}

}  // namespace kit::exchange
