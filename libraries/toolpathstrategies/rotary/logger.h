// How long the stages of a rotary job take at each radius, as a table for developers.
#pragma once

#include <chrono>
#include <map>
#include <string>
#include <vector>

#include "platform/os/krexport.h"

namespace rotary {

class KR_EXPORT Logger {
 public:
  static constexpr double kAllRadii = -1;  // for stages that run once

  // The table is written there; without a path nothing is recorded.
  explicit Logger(std::string path) : path_(std::move(path)) { ResetStartTime(); }

  void Clear();
  void ResetStartTime() { last_ = Clock::now(); }
  // Records the time since the last entry. Of entries for the same stage and radius the last one stays. The
  // extra text says what the stage had to do.
  void LogDuration(const std::string& stage, double radius, const std::string& extra = {});
  // Takes over another one's entries.
  void Append(const Logger& other);

  // Without entries there is no table. Replaces a file only if it is empty or such a table; it is no error if
  // the table can't be written.
  void WriteCSV() const;
  std::string GetTable() const;

 private:
  using Clock = std::chrono::steady_clock;
  struct Entry {
    int64_t nanoseconds;
    std::string extra;
  };
  void AddEntry(const std::string& stage, double radius, const Entry& entry);

  std::string path_;
  std::vector<std::string> stages_;  // in the order of their first entries
  std::map<std::string, std::map<double, Entry>> entries_;
  Clock::time_point last_;
};

}  // namespace rotary
