/*
 * Builds the name from a time taken once at load, so its time part is the same on each call.
 */
#include "misc/files/krlogfilename.h"

#include <ctime>

#include "misc/files/krfileutils.h"

namespace misc {

namespace {

const std::time_t loadTime = std::time(nullptr);

}  // namespace

krstring MakeLogFileName() {
  std::tm time{};
  localtime_r(&loadTime, &time);
  krstring name = krFileUtils::GetTempFolder() + L"krlog";
  // tm counts months from 0 and years from 1900.
  for (const int field :
       {time.tm_hour, time.tm_min, time.tm_sec, time.tm_mday, time.tm_mon + 1, time.tm_year + 1900})
    name += L"-" + ToString(field);
  return name + L".txt";
}

}  // namespace misc
