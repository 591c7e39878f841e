/*
 * Parses message texts into a map of sections, each a map from number to text, and looks messages
 * up there. One static object holds the source, the parsed map and the lock that every public call
 * takes. The setters only record a path or a text; the first GetMessage or a call of InitRes
 * parses it. Once the map is there, a new source takes effect only through InitRes.
 */
#include "misc/settings/krresource.h"

#include <map>
#include <mutex>
#include <optional>
#include <sstream>

#include "misc/files/krfstream.h"
#include "misc/krexception.h"
#include "misc/krstringtokenizer.h"

namespace misc {

namespace {

using Sections = std::map<krstring, std::map<uint32_t, krstring>>;

// Good for one text, since Parse moves the map out at the end.
class krResourceParser {
 public:
  explicit krResourceParser(const krstring& fileName) : fileName_(fileName) {}

  Sections Parse(std::wistream& text) {
    std::wstring line;
    for (uint32_t number = 1; std::getline(text, line); ++number) {
      // For a blank line the search gives npos, and npos + 1 is 0, so the whole line is erased.
      // The "\r" is left over from Windows line ends.
      line.erase(line.find_last_not_of(L" \t\r") + 1);
      if (line.empty() || line[0] == L'(') continue;
      try {
        ParseLine(line);
      } catch (const krException&) {
        throw krException(0, L"Parse exception in file: " + fileName_ + L" at line " + ToString(number) +
                                 L" (" + line.c_str() + L")");
      }
    }
    return std::move(sections_);
  }

 private:
  // Lines without a token hold nothing.
  void ParseLine(const std::wstring& line) {
    // The full stop separates only in entries: "101." gives 101, but [Tool.Errors] keeps its stop.
    const bool isSection = line[0] == L'[' && line.find(L']') != std::wstring::npos;
    krStringTokenizer tokens(isSection ? L" \t[]" : L" \t.", L"\"", true);
    tokens.Tokenize(line);
    if (tokens.GetTokenCount() == 0) return;
    if (isSection) {
      section_ = tokens.GetToken(0);
      return;
    }
    unsigned int number;
    FromString(tokens.GetToken(0), number);
    // A number without a text gets an empty one, and a repeated number in the same section keeps
    // the last text.
    sections_[section_][number] = tokens.GetTokenCount() > 1 ? tokens.GetToken(1) : krstring();
  }

  const krstring fileName_;
  krstring section_ = L" ";
  Sections sections_;
};

struct Source {
  std::mutex lock;
  krstring file;
  std::string text;
  std::optional<Sections> sections;
};

// Made at the first call, so it is also ready for constructors of static objects elsewhere.
Source& GetSource() {
  static Source source;
  return source;
}

// The caller holds the lock. The map is assigned only after Parse has returned, so an exception
// leaves the old one in place.
void Load(Source& source) {
  if (!source.file.IsEmpty()) {
    krIFStream stream(source.file);
    source.sections = krResourceParser(source.file).Parse(stream);
  } else if (!source.text.empty()) {
    std::wistringstream stream(krstring(source.text).Wide());
    source.sections = krResourceParser({}).Parse(stream);
  } else {
    throw krException(0, L"The resource file was not setup.");
  }
}

}  // namespace

void krResource::SetMessageFile(const krstring& path) {
  const std::lock_guard guard(GetSource().lock);
  GetSource().file = path;
}

void krResource::SetMessageText(const std::string& text) {
  const std::lock_guard guard(GetSource().lock);
  GetSource().text = text;
}

void krResource::InitRes() {
  const std::lock_guard guard(GetSource().lock);
  Load(GetSource());
}

krstring krResource::GetMessage(uint32_t number, const krstring& section) {
  Source& source = GetSource();
  const std::lock_guard guard(source.lock);
  if (!source.sections) Load(source);
  // find adds no empty section for an unknown name, as the index operator would.
  const auto messages = source.sections->find(section);
  if (messages == source.sections->end())
    throw krException(0, L"The requested section (" + section + L") doesn't exist!");
  const auto message = messages->second.find(number);
  if (message == messages->second.end())
    throw krException(0, L"The requested message (No. " + ToString(number) +
                             L") doesn't exist in the specified section (" + section + L")!");
  return message->second;
}

}  // namespace misc
