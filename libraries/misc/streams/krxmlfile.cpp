#include "misc/streams/krxmlfile.h"

#include <tinyxml.h>

#include <algorithm>
#include <string_view>

#include "misc/files/krfileutils.h"
#include "misc/krexception.h"
#include "misc/streams/krstdstream.h"
#include "platform/os/files.h"

namespace misc {

namespace {

constexpr int kMostLevels = 200;       // the parser calls itself for each
constexpr int kMostAttributes = 1000;  // and compares each with all before it in the element

// The end of the tag that starts at the position, just behind its ">". Values in quotes may hold one. Counts
// at least as many attributes as the parser will find.
size_t FindTagEnd(std::string_view text, size_t position, int& attributes) {
  attributes = 0;
  while (position < text.size() && text[position] != '>') {
    const char c = text[position++];
    if (c == '=') ++attributes;
    if (c == '"' || c == '\'') position = std::min(text.find(c, position), text.size() - 1) + 1;
  }
  return std::min(position + 1, text.size());
}

size_t FindEnd(std::string_view text, size_t position, std::string_view mark) {
  const size_t found = text.find(mark, position);
  return found == text.npos ? text.size() : found + mark.size();
}

bool IsDeclaration(std::string_view tag) {
  krstring start = std::string(tag.substr(0, 5));
  start.ToLower();
  return start == krstring(L"<?xml");
}

// Counts at least as many levels as the parser will go down.
void CheckSize(const krstring& path, std::string_view text) {
  int depth = 0;
  for (size_t i = text.find('<'); i != text.npos; i = text.find('<', i)) {
    const std::string_view rest = text.substr(i);
    if (rest.starts_with("<!--")) {
      i = FindEnd(text, i + 4, "-->");
    } else if (rest.starts_with("<![CDATA[")) {
      i = FindEnd(text, i, "]]>");
    } else if (rest.starts_with("<?") || rest.starts_with("<!")) {
      // Declarations may hide tags in their quotes, so they are only taken where none can be closed.
      if (depth > 0 && IsDeclaration(rest)) throw krException(0, path + L": a declaration inside an element");
      i = FindEnd(text, i, ">");
    } else if (rest.starts_with("</")) {
      depth = std::max(depth - 1, 0);
      i = FindEnd(text, i, ">");
    } else {
      int attributes;
      i = FindTagEnd(text, i, attributes);
      if (attributes > kMostAttributes) throw krException(0, path + L": an element has too many attributes");
      if (text[i - 1] == '>' && text[i - 2] == '/') continue;
      if (++depth > kMostLevels) throw krException(0, path + L": elements are nested too deep");
    }
  }
}

}  // namespace

void LoadXmlFile(const krstring& path, TiXmlDocument& document) {
  const std::optional<std::string> text = os::ReadFile(path.Wide());
  if (!text) throw krException(0, L"Cannot open " + path);
  CheckSize(path, *text);
  document.Parse(text->c_str());
  if (!document.Error()) {
    if (document.RootElement()) return;
    throw krException(0,
                      path + L": there is no element");  // a file that was cut short behind its first words
  }
  throw krException(0, path + L", line " + ToString(document.ErrorRow()) + L", column " +
                           ToString(document.ErrorCol()) + L": " + krstring(document.ErrorDesc()));
}

void SaveXmlFile(const krstring& path, const TiXmlDocument& document) {
  TiXmlPrinter printer;
  printer.SetIndent("    ");
  document.Accept(&printer);
  ReplaceFile<krStdOutputStream>(
      path, [&](auto& stream) { stream.Write(printer.Str().data(), printer.Str().size()); });
}

}  // namespace misc
