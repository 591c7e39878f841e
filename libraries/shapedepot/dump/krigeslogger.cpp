/*
 * Collects curves, surfaces and points and writes them as one IGES file when the logger is
 * destroyed. The operators only fill the three lists, so the file isn't complete until the logger
 * has gone out of scope. Failures while writing end in a message box, since an exception that
 * leaves a destructor ends the program.
 */
#include "shapedepot/dump/krigeslogger.h"

#include <fstream>

#include "cadimport/krigestranslatorintif.h"
#include "platform/os/messagebox.h"
#include "platform/os/paths.h"

namespace {

// A host's own boxes may fail as well.
void Warn(const std::wstring& text) noexcept try {
  constexpr uint32_t kWarning = 48;
  os::ShowMessageBox(text, L"IGESWrite exception", kWarning);
} catch (...) {
}

}  // namespace

// Entries without data don't count, so a list of nothing but unset curves is still empty.
bool krIGESLogger::IsEmpty() const {
  for (size_t i = 0; i < curves_.Size(); ++i)
    if (curves_.GetAt(i).GetCurve()) return false;
  for (size_t i = 0; i < surfaces_.Size(); ++i)
    if (surfaces_.GetAt(i).HasSurface()) return false;
  return points_.empty();
}

krIGESLogger::~krIGESLogger() {
  try {
    // The writer takes no empty model, but a dump always has its file.
    if (IsEmpty()) {
      // Opening the temporary stream is enough to create the file with no content.
      std::ofstream(os::ToNativePath(path_.Wide()));
      return;
    }
    krIGESTranslatorIntIf::IGESWrite(path_, surfaces_, curves_, points_, units_);
  } catch (const misc::krException& exception) {
    std::wstring text = exception.GetMessage().Wide();
    // Each message in the history is added in parentheses behind the main one.
    for (const auto& [code, message] : exception.GetHistory()) text += L"( " + message.Wide() + L" )";
    Warn(text);
  } catch (...) {
    Warn(L"The file can't be written.");
  }
}

krIGESLogger& krIGESLogger::operator<<(const std::vector<cadcam::krTPoint3d<double>>& points) {
  points_.insert(points_.end(), points.begin(), points.end());
  return *this;
}
krIGESLogger& krIGESLogger::operator<<(const krCurve& curve) {
  curves_.AddCurve(curve.GetInt());
  return *this;
}
krIGESLogger& krIGESLogger::operator<<(const krCurvArray& curves) {
  curves_.Append(curves.GetInt());
  return *this;
}
krIGESLogger& krIGESLogger::operator<<(const krSurface& surface) {
  surfaces_.AddSurface(surface.GetInt());
  return *this;
}
krIGESLogger& krIGESLogger::operator<<(const krSurfArray& surfaces) {
  surfaces_.Append(surfaces.GetInt());
  return *this;
}
krIGESLogger& krIGESLogger::operator<<(const krTrimLoop& loop) {
  return *this << loop.GetParameterSpaceLoop();
}
krIGESLogger& krIGESLogger::operator<<(const std::vector<krTrimLoop>& loops) {
  for (const krTrimLoop& loop : loops) *this << loop;
  return *this;
}
