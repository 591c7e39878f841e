/*
 * Splits a path into folder, name and extension and brings each part into one form. The setters
 * pass their text through NormalizePart or NormalizeFolder, so the parts stay normalized after
 * each change and joining them needs no further checks.
 */
#include "misc/files/krfilename.h"

#include <algorithm>

namespace misc {

krstring krFileName::NormalizePart(const krstring& part, bool lowerCase) {
  std::wstring text = part.Wide();
  std::replace(text.begin(), text.end(), L'/', L'\\');
  krstring result(std::move(text));
  if (lowerCase) result.ToLower();
  return result;
}

krstring krFileName::NormalizeFolder(const krstring& folder, bool lowerCase) {
  krstring result = NormalizePart(folder, lowerCase);
  if (!result.IsEmpty() && result.Wide().back() != L'\\') result += L"\\";
  return result;
}

void krFileName::Parse(const krstring& path) {
  const std::wstring& text = path.Wide();
  // A bare "C:" is a folder, not a name: it becomes "C:\" with an empty name.
  const bool isDrive = text.size() == 2 && text[1] == L':';
  const size_t separator = isDrive ? 1 : text.find_last_of(L"\\/");
  const size_t name = separator == std::wstring::npos ? 0 : separator + 1;
  // Copied first: the path may be one of the parts.
  const krstring folder = text.substr(0, name), file = text.substr(name);
  SetFolder(folder);
  SetFileName(file);
}

krstring krFileName::GetFileName() const {
  return extension_.IsEmpty() ? name_ : name_ + L"." + extension_;
}

void krFileName::SetFolder(const krstring& folder) {
  folder_ = NormalizeFolder(folder, lowerCase_);
}
void krFileName::SetName(const krstring& name) {
  name_ = NormalizePart(name, lowerCase_);
}

void krFileName::SetExtension(const krstring& extension) {
  extension_ = NormalizePart(extension, lowerCase_);
  if (extension_.Wide().starts_with(L'.')) extension_ = extension_.Wide().substr(1);
}

void krFileName::SetFileName(const krstring& name) {
  // A copy, because the argument may be name_ itself, which SetName overwrites before the
  // extension is read. "a.b.nc" gives "a.b" and "nc"; without a dot the whole text is the name.
  const std::wstring text = name.Wide();
  const size_t dot = text.rfind(L'.');
  SetName(text.substr(0, dot));
  extension_ = dot == std::wstring::npos ? krstring() : NormalizePart(text.substr(dot + 1), lowerCase_);
}

void krFileName::AppendToFolder(const krstring& subfolder) {
  // The folder already ends with a backslash unless it is empty, so a leading one would be
  // doubled.
  const std::wstring& text = subfolder.Wide();
  SetFolder(folder_ + krstring(text.starts_with(L'\\') ? text.substr(1) : text));
}
void krFileName::AppendToExtension(const krstring& text) {
  extension_ = NormalizePart(extension_ + text, lowerCase_);
}

}  // namespace misc
