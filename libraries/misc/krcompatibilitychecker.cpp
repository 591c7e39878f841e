/*
 * Compares the settings recorded in a krCompatibilityChecker with those this library was compiled
 * with, and explains each difference. WarnOnLoad prints the explanation and lets the program run
 * on, while Check puts it to the user and raises an exception if the user cancels. Each keeps its
 * own static state, so a printed warning doesn't use up the question.
 */
#include "misc/krcompatibilitychecker.h"

#include <atomic>
#include <cstdio>

#include "misc/krexception.h"
#include "platform/os/messagebox.h"

namespace misc {

namespace {

void AppendMismatch(krstring& text, const wchar_t* name, int32_t value, int32_t expected) {
  if (value == expected) return;
  text += name + krstring(L" Mismatch!\nYour setting: ") + ToString(value) + L", KernRise compiled value: " +
          ToString(expected) + L"\n\n";
}

krstring Explain(const krBuildSettings& settings, const krBuildSettings& expected) {
  krstring text;
  AppendMismatch(text, L"_GLIBCXX_DEBUG", settings.iteratorDebugging, expected.iteratorDebugging);
  AppendMismatch(text, L"Size of string", settings.stringSize, expected.stringSize);
  AppendMismatch(text, L"Size of vector<double>", settings.vectorSize, expected.vectorSize);
  AppendMismatch(text, L"Size of vector<double>::iterator", settings.iteratorSize, expected.iteratorSize);
  return text +
         L"Make sure you are not mixing debug and release DLLs or Assemblies.\nPlease contact KernRise "
         L"Support if "
         L"you need advice on how to resolve the incompatibilities, thank you!";
}

constexpr const wchar_t* kCaption = L"Incompatible KernRise-Version!";

bool AskToGoOn(const krstring& text) {
  constexpr uint32_t okAndCancel = 0x01, errorIcon = 0x10;
  constexpr int32_t cancel = 2;
  const krstring question = text + L"\n\nPress OK to ignore the error or Cancel to quit!";
  // Any answer except Cancel counts as consent.
  return os::ShowMessageBox(question.Wide(), kCaption, okAndCancel | errorIcon) != cancel;
}

}  // namespace

void krCompatibilityChecker::Check() const {
  // The constructor is inlined here, so this object holds the settings of this source file and
  // thus of the library.
  const krBuildSettings own = krCompatibilityChecker().settings_;
  if (settings_ == own) return;
  const krstring text = Explain(settings_, own);
  // The static is initialized by the first check that fails, and other threads wait for the
  // answer. Later failures reuse it without asking, but raise their own text.
  static const bool goesOn = AskToGoOn(text);
  if (!goesOn) throw krException(0, text);
}

bool krCompatibilityChecker::WarnOnLoad(const krCompatibilityChecker& file) {
  const krBuildSettings own = krCompatibilityChecker().settings_;
  if (file.settings_ == own) return true;
  static std::atomic_flag hasWarned;
  // test_and_set returns false to the first caller only, even if several threads load code at
  // once.
  if (!hasWarned.test_and_set())
    std::fputs(ToNarrowString(kCaption + krstring(L"\n") + Explain(file.settings_, own) + L"\n").c_str(),
               stderr);
  return false;
}

krstring krCompatibilityChecker::GetCompilerName() {
  return L"GCC" + ToString(__GNUC__);
}

krstring krCompatibilityChecker::GetPlatformName() {
  // Pointer size alone decides: 8 bytes give x64, any other size x86.
  return sizeof(void*) == 8 ? L"x64" : L"x86";
}

krstring krCompatibilityChecker::GetVersionText() {
  return L"2019.08.3.2";
}

int32_t krCompatibilityChecker::GetBuildNumber() {
  return 880161;
}

}  // namespace misc
