/*
 * Finds colour and material in the header of a binary STL file, writes them back, and gives the
 * exception of the STL readers its text. Read and Write share the same marks, so that one finds
 * what the other wrote.
 */
#include "cadcam/stl/krstlheader.h"

#include <algorithm>
#include <string_view>

namespace cadcam {

namespace {

constexpr std::string_view kColor = "COLOR=", kMaterial = ",MATERIAL=", kPlain = "STL File";

constexpr misc::krExceptionText kTexts[] = {
    {2148, L"Unexpected end of input stream occurred when reading .stl file"},
    {2255, L"File not found !"},
    {3501, L"Invalid .stl file format!"},
    {3502, L"Keyword 'facet' with wrong parameters found"},
    {3503, L"Not detected 'outer loop' keyword"},
    {3504, L"Keyword 'vertex' with wrong parameters found"},
    {3505, L"Found keyword 'endloop' or 'end loop' followed by other string"},
    {3506, L"Found keyword 'endfacet' or 'end facet' followed by other string"},
    {3507, L"Found word 'end' but not detected any of \n keywords' : 'end solid', 'end loop' ,'end facet' "},
    {3508, L"Error opening input file!"},
    {3509, L"Error reading triangle from file!"},
    {3510, L"Invalid Syntax"},
    {3511, L"Invalid number of triangles found in .stl file!"},
    {6250, L"Parser not implemented"},
    {6251, L"Unknown keyword found while parsing .stl file"},
};

}  // namespace

krSTLHeaderData krSTLHeaderData::Read(const Header& header) {
  krSTLHeaderData data;
  const std::string_view text(header.data(), header.size());
  const size_t start = text.find(kColor);
  // The mark may stand anywhere as long as the four colour bytes still fit: the last possible
  // start is 70, as 70 + 6 + 4 = 80.
  if (start == text.npos || start + kColor.size() + data.color.size() > text.size()) return data;
  const size_t afterColor = start + kColor.size() + data.color.size();
  data.hasColor = true;
  std::copy_n(&header[start + kColor.size()], data.color.size(), data.color.begin());
  const size_t material = afterColor + kMaterial.size();
  // The material counts only directly behind the colour. With the colour mark at 0, the colour is
  // bytes 6 to 9, the material mark starts at 10 and the material is bytes 20 to 31.
  data.hasMaterial =
      material + data.material.size() <= text.size() && text.substr(afterColor).starts_with(kMaterial);
  if (data.hasMaterial) std::copy_n(&header[material], data.material.size(), data.material.begin());
  return data;
}

krSTLHeaderData::Header krSTLHeaderData::Write() const {
  Header header;
  // At most 6 + 4 + 10 + 12 = 32 of the 80 bytes are overwritten, so append needs no check of the
  // room; the rest stays blank.
  header.fill(' ');
  char* position = header.data();
  const auto append = [&](const auto& bytes) { position = std::copy(bytes.begin(), bytes.end(), position); };
  if (!hasColor) {
    append(kPlain);
    return header;
  }
  append(kColor);
  append(color);
  if (hasMaterial) {
    append(kMaterial);
    append(material);
  }
  return header;
}

krSTLParserException::krSTLParserException(unsigned int code, const misc::krException* earlier)
    : krExceptionOf(6251, earlier) {
  // A code that isn't in the table still gives an exception with that code, just with the general
  // text.
  const wchar_t* text = misc::FindExceptionText(kTexts, static_cast<int>(code));
  SetMessage(text ? text : L"Unknown exception.");
  SetErrorCode(code);
}

}  // namespace cadcam
