/*
 * Keeps settings as a folder tree: a key's path becomes nested folders, and a value becomes a file
 * with the value extension. Names pass through Escape on the way to the disk and through Unescape
 * when they are listed. Errors of the system calls come back through errno, so LastError has to be
 * called before anything else can change it. A key object holds only its folder's path, so that it
 * can be made for a key that doesn't exist; Write needs the folder, which Create makes.
 */
#include "platform/os/settings.h"

#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>

#include "platform/os/codepage.h"
#include "platform/os/environment.h"

namespace os {

namespace {

namespace fs = std::filesystem;

// Escaped names hold no dot, so a value's file can't meet a key's folder, nor a name lead out of the tree.
constexpr std::string_view kValueExtension = ".value";
// The percent sign is left out because it starts an escape, and so are the dot and the slash,
// which have a meaning in file names.
constexpr std::string_view kPlainCharacters = " !#$&'()+,-=@[]^_`{}~";

bool IsPlain(unsigned char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c >= 0x80 ||
         kPlainCharacters.find(c) != std::string_view::npos;
}

// Each byte that isn't plain becomes a percent sign and two hex digits: "a.b" gives "a%2Eb", and
// "%" gives "%25".
std::string Escape(std::wstring_view name) {
  constexpr char digits[] = "0123456789ABCDEF";
  std::string escaped;
  for (const char c : ToAnsi(name)) {
    const auto byte = static_cast<unsigned char>(c);
    if (IsPlain(byte))
      escaped += c;
    else
      escaped += {'%', digits[byte / 16], digits[byte % 16]};
  }
  return escaped;
}

std::wstring Unescape(const std::string& escaped) {
  std::string name;
  for (size_t i = 0; i < escaped.size(); ++i) {
    // A percent sign without two characters after it is kept as it stands.
    if (escaped[i] == '%' && i + 2 < escaped.size()) {
      name += static_cast<char>(std::strtol(escaped.substr(i + 1, 2).c_str(), nullptr, 16));
      i += 2;
    } else {
      name += escaped[i];
    }
  }
  return FromAnsi(name);
}

fs::path GetHomeFolder() {
  if (const auto home = GetEnvironmentVariable("HOME"); home && home->starts_with('/')) return *home;
  passwd entry, *found = nullptr;
  char buffer[4096];
  // The entry's strings lie in the local buffer, so the folder is copied into the returned path
  // before the buffer goes.
  getpwuid_r(getuid(), &entry, buffer, sizeof buffer, &found);
  return found ? found->pw_dir : "/";
}

fs::path GetConfigFolder() {
  // The folder must be given as an absolute path; any other is to be ignored.
  if (const auto folder = GetEnvironmentVariable("XDG_CONFIG_HOME"); folder && folder->starts_with('/'))
    return *folder;
  return GetHomeFolder() / ".config";
}

std::error_code LastError() {
  // A failure that left errno at 0 becomes EIO, since a zero code would read as success.
  return {errno ? errno : EIO, std::generic_category()};
}

// One call may write only a part, or be interrupted by a signal; the loop goes on with what is
// left. On failure errno is still that of the write.
bool WriteAll(int file, std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t written = ::write(file, bytes.data(), bytes.size());
    if (written < 0 && errno != EINTR) return false;
    if (written > 0) bytes.remove_prefix(written);
  }
  return true;
}

}  // namespace

SettingsKey::SettingsKey(std::wstring_view path) : folder_(GetConfigFolder()) {
  // Empty names are skipped, so leading or doubled backslashes do no harm, and an empty path means
  // the configuration folder itself. For "A\B" the first round takes "A" and removes two
  // characters; the second takes "B", where min keeps the removal within the text.
  while (!path.empty()) {
    const std::wstring_view name = path.substr(0, path.find(L'\\'));
    if (!name.empty()) folder_ /= Escape(name);
    path.remove_prefix(std::min(path.size(), name.size() + 1));
  }
}

std::error_code SettingsKey::Create() const {
  std::error_code error;
  fs::create_directories(folder_, error);
  return error;
}

bool SettingsKey::Exists() const {
  std::error_code ignored;
  return fs::is_directory(folder_, ignored);
}

std::error_code SettingsKey::Read(std::wstring_view name, std::string& bytes) const {
  // The stream reports no error code of its own, so errno is cleared first, lest an older error be
  // returned. If the file can't be opened, the caller's bytes stay as they were.
  errno = 0;
  std::ifstream file(folder_ / Escape(name).append(kValueExtension), std::ios::binary);
  if (!file) return LastError();
  bytes.assign(std::istreambuf_iterator<char>(file), {});
  return {};
}

std::error_code SettingsKey::Write(std::wstring_view name, std::string_view bytes) const {
  const fs::path target = folder_ / Escape(name).append(kValueExtension);
  // The new file is in the same folder, as a rename replaces the target in one step only within a
  // file system. Its last six characters hold no dot, so ListEntries can't take a leftover for a
  // value.
  std::string temporary = folder_ / "new.XXXXXX";
  const int file = ::mkstemp(temporary.data());
  if (file < 0) return LastError();
  std::error_code error;
  if (!WriteAll(file, bytes)) error = LastError();
  // Some file systems report a failed write only on closing. The first error is the one that is
  // kept.
  if (::close(file) != 0 && !error) error = LastError();
  if (!error) fs::rename(temporary, target, error);
  if (error) ::unlink(temporary.c_str());
  return error;
}

std::error_code SettingsKey::Delete(std::wstring_view name) const {
  const fs::path file = folder_ / Escape(name).append(kValueExtension);
  return ::unlink(file.c_str()) == 0 ? std::error_code() : LastError();
}

std::error_code SettingsKey::DeleteSubkey(std::wstring_view name) const {
  SettingsKey subkey(*this);
  subkey.folder_ /= Escape(name);
  // Checked before any value is deleted, so a key with subkeys is refused untouched.
  if (!subkey.GetSubkeyNames().empty()) return std::make_error_code(std::errc::directory_not_empty);
  for (const std::wstring& value : subkey.GetNames())
    if (const std::error_code error = subkey.Delete(value)) return error;
  return ::rmdir(subkey.folder_.c_str()) == 0 ? std::error_code() : LastError();
}

std::vector<std::wstring> SettingsKey::ListEntries(bool folders) const {
  std::vector<std::wstring> names;
  std::error_code error;
  for (fs::directory_iterator entry(folder_, error), end; !error && entry != end; entry.increment(error)) {
    std::error_code ignored;
    std::string name = entry->path().filename();
    const bool isFolder = entry->is_directory(ignored);
    // Keeps entries of the wanted kind; files without the value extension are skipped. A file
    // called just ".value" is the value with the empty name.
    if (isFolder != folders || (!isFolder && !name.ends_with(kValueExtension))) continue;
    if (!isFolder) name.resize(name.size() - kValueExtension.size());
    names.push_back(Unescape(name));
  }
  std::sort(names.begin(), names.end());
  return names;
}

std::vector<std::wstring> SettingsKey::GetNames() const {
  return ListEntries(false);
}

std::vector<std::wstring> SettingsKey::GetSubkeyNames() const {
  return ListEntries(true);
}

// Everything is copied aside and renamed at the end: a process that ends half-way leaves no key behind that
// would stop the next one from copying. Links are copied as links.
void InheritSettings(std::wstring_view path, const std::vector<std::wstring>& olderPaths) {
  const SettingsKey key(path);
  if (key.Exists()) return;
  fs::path aside;
  for (const std::wstring& olderPath : olderPaths) {
    std::error_code ignored;
    // Resolves a key folder that is itself a link, so that its contents are copied and not the
    // link. A missing key fails here and is skipped.
    const fs::path older = fs::canonical(SettingsKey(olderPath).folder_, ignored);
    if (ignored) continue;
    // Made only once an older key is found, so that nothing is created when there is none. It lies
    // beside the final folder, which the rename at the end needs.
    if (aside.empty()) {
      std::string name = key.folder_.native() + ".XXXXXX";
      if (!::mkdtemp(name.data())) return;
      aside = name;
    }
    constexpr auto options =
        fs::copy_options::recursive | fs::copy_options::overwrite_existing | fs::copy_options::copy_symlinks;
    fs::copy(older, aside, options, ignored);
  }
  if (aside.empty()) return;
  std::error_code error;
  // Fails if the key has meanwhile been made and holds something; then the copy is thrown away.
  fs::rename(aside, key.folder_, error);
  if (error) fs::remove_all(aside, error);  // another process was faster
}

}  // namespace os
