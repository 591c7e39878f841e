/*
 * Levels 0 to 6 are nice values of the calling thread, and level 7 is the scheduling policy
 * SCHED_BATCH, whatever the nice value. So reading asks for the policy first, and setting one of
 * the levels 0 to 6 leaves that policy first. Level 8 is only an order to leave it:
 * GetThreadPriority never returns it.
 */
#include "misc/threads/krthreadutils.h"

#include <sched.h>
#include <sys/resource.h>

#include <algorithm>
#include <cerrno>
#include <iterator>

#include "misc/krexception.h"
#include "misc/settings/krwinregorcustomparamstorage.h"

namespace misc {

namespace {

constexpr int32_t kEnterBackground = 7;
constexpr int32_t kLeaveBackground = 8;
constexpr int kNiceValues[] = {19, 10, 5, 0, -5, -10, -20};  // of the levels 0 to 6

// Reads errno, so nothing that could change it may come between the failed call and this one.
[[noreturn]] void Fail(const wchar_t* text) {
  throw krException(0, text + ToString(errno));
}

void SetBackground(bool isBackground, const wchar_t* failureText) {
  const int current = sched_getscheduler(0);
  if (isBackground == (current == SCHED_BATCH)) return;
  // Both policies demand a static priority of 0.
  const sched_param parameters{};
  if (sched_setscheduler(0, isBackground ? SCHED_BATCH : SCHED_OTHER, &parameters) != 0) Fail(failureText);
}

}  // namespace

int32_t krThreadUtils::GetThreadPriority() {
  if (sched_getscheduler(0) == SCHED_BATCH) return kEnterBackground;
  // On failure getpriority returns -1, which isn't in the table and so raises as well.
  const auto found = std::find(std::begin(kNiceValues), std::end(kNiceValues), getpriority(PRIO_PROCESS, 0));
  if (found == std::end(kNiceValues))
    throw krException(0, L"misc::krThreadUtils::ConvertToKrPrority: Unexpected value");
  return static_cast<int32_t>(found - kNiceValues);
}

void krThreadUtils::SetThreadPriority(int32_t level) {
  if (level == kEnterBackground || level == kLeaveBackground)
    return SetBackground(level == kEnterBackground,
                         L"misc::krThreadUtils::SetThreadPriority: Setting thread background mode failed: ");
  // Comes before the check of the level: an unknown one raises, but has ended background mode by
  // then.
  SetBackground(false, L"Setting thread priority failed: ");
  if (level < 0 || level >= std::ssize(kNiceValues))
    throw krException(0, L"misc::krThreadUtils::ConvertFromKrPrority: Unexpected value");
  // Of the calling thread alone: the system keeps a nice value for each thread.
  if (setpriority(PRIO_PROCESS, 0, kNiceValues[level]) != 0) Fail(L"Setting thread priority failed: ");
}

bool krThreadUtils::TrySetThreadPriority(int32_t level) {
  try {
    SetThreadPriority(level);
    return true;
  } catch (...) {
    return false;
  }
}

int32_t krThreadUtils::GetCalculationThreadsPriority() {
  // Later changes of the setting have no effect on a running process.
  static const int32_t level = krWinRegOrCustomParamStorage(L"KR", L"tpengine", L"ThreadParams")
                                   .ReadInt(L"CalculationThreadsPriority", 2);
  return level;
}

}  // namespace misc
