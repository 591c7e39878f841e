/*
 * Collects durations by stage and radius and writes them as a table with one row for each radius.
 * LogDuration measures from the entry before, AddEntry stores the value, Append merges the entries
 * of another logger, and WriteCSV writes what GetTable builds. Each name in stages_ has a map in
 * entries_, on which the lookups with at() rely.
 */
#include "toolpathstrategies/rotary/logger.h"

#include <charconv>
#include <set>
#include <utility>

#include "misc/files/krfileutils.h"
#include "misc/krexception.h"
#include "misc/streams/krstdstream.h"

namespace rotary {
namespace {

std::string ToShortText(double value) {
  char buffer[32];
  // No terminator is written, so the returned pointer marks the end. Six digits turn 12.3456789
  // into 12.3457, with a point in any locale.
  return {buffer, std::to_chars(buffer, buffer + sizeof buffer, value, std::chars_format::general, 6).ptr};
}

// A path that was mistyped must not cost the user a file.
bool MayReplace(const misc::krstring& path) {
  const int64_t size = misc::krFileUtils::GetFileSize64(path);
  if (size <= 0) return true;
  char begin[6];
  size_t count = sizeof begin;
  misc::krStdInputStream(path).Read(begin, count);
  // GetTable starts its header with the same word; the two must change together.
  return std::string_view(begin, count) == "radius";
}

}  // namespace

void Logger::Clear() {
  stages_.clear();
  entries_.clear();
}

void Logger::LogDuration(const std::string& stage, double radius, const std::string& extra) {
  if (path_.empty()) return;
  const Clock::time_point now = Clock::now();
  // last_ moves on to now, so that consecutive entries share no time.
  const auto duration = std::chrono::duration_cast<std::chrono::nanoseconds>(now - std::exchange(last_, now));
  AddEntry(stage, radius, {duration.count(), extra});
}

void Logger::AddEntry(const std::string& stage, double radius, const Entry& entry) {
  if (!entries_.contains(stage)) stages_.push_back(stage);
  entries_[stage][radius] = entry;
}

void Logger::Append(const Logger& other) {
  for (const std::string& stage : other.stages_) {
    for (const auto& [radius, entry] : other.entries_.at(stage)) AddEntry(stage, radius, entry);
  }
}

std::string Logger::GetTable() const {
  if (stages_.empty()) return {};
  std::string table = "radius";
  std::set<double> radii;
  for (const std::string& stage : stages_) {
    table += "," + stage + " - duration," + stage + " - extra";
    for (const auto& [radius, entry] : entries_.at(stage)) radii.insert(radius);
  }
  table += "\n";
  for (const double radius : radii) {
    table += radius == kAllRadii ? "n/a" : ToShortText(radius);
    for (const std::string& stage : stages_) {
      const auto& entries = entries_.at(stage);
      const auto entry = entries.find(radius);
      // A stage without this radius still fills its two columns, or later values would shift to
      // the left.
      table += entry == entries.end()
                   ? ",0,"
                   : "," + std::to_string(entry->second.nanoseconds) + "," + entry->second.extra;
    }
    table += "\n";
  }
  return table;
}

void Logger::WriteCSV() const {
  const std::string table = GetTable();
  if (table.empty()) return;
  try {
    const misc::krstring path(path_.c_str());
    if (!MayReplace(path)) return;
    misc::ReplaceFile<misc::krStdOutputStream>(
        path, [&](auto& stream) { stream.Write(table.data(), table.size()); });
  } catch (const misc::krException&) {
    // The job is worth more than its table.
  }
}

}  // namespace rotary
