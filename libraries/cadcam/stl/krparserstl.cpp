// The keyword parser for ASCII STL text inside other files. It is looser than the grammar of STL files.

#include <optional>
#include <string>

#include "cadcam/mesh/krtrianglecollector.h"
#include "cadcam/stl/krstlreader.h"
#include "misc/krstringtokenizer.h"
#include "misc/trimblanks.h"

namespace cadcam {

namespace {

// Parse splits each line into lower-case tokens, ProcessLine acts on the first of them, and
// CloseLoop hands a finished triangle to the collector. Three flags hold which blocks are open;
// opening an open block or closing a closed one raises 3510.
class krParserSTL {
 public:
  explicit krParserSTL(krTriangleCollector<double>& triangles)
      : triangles_(triangles), tokenizer_(L" \t", L"\"", true) {}

  // After a solid only another solid is read on; the stream stands before anything else then.
  void Parse(std::wistream& stream) {
    std::wstring line;
    std::optional<std::wistream::pos_type> solidEnd;
    while (std::getline(stream, line)) {
      misc::krstring text(std::wstring(misc::TrimBlanks(line)));
      text.ToLower();
      tokenizer_.Tokenize(text);
      if (tokenizer_.GetTokenCount() == 0) continue;
      // Blank lines were passed over above without touching solidEnd, so the stream goes back to
      // directly behind the solid, and the caller finds those blank lines again.
      if (solidEnd && Token(0) != L"solid") {
        stream.seekg(*solidEnd);
        return;
      }
      if (line.starts_with(L"(")) continue;
      ProcessLine(text);
      // The line just handled may have opened a new solid, so the old position is dropped first. A
      // new one is taken only when all three blocks are closed.
      solidEnd.reset();
      if (!inSolid_ && !inFacet_ && !inLoop_) solidEnd = stream.tellg();
    }
  }

 private:
  const std::wstring& Token(size_t i) const { return tokenizer_.GetToken(i).Wide(); }
  size_t CountTokens() const { return tokenizer_.GetTokenCount(); }
  krTPoint3d<double> ReadPoint(size_t firstToken) const {
    krTPoint3d<double> p;
    for (int i = 0; i < 3; ++i) misc::FromString(tokenizer_.GetToken(firstToken + i), p[i]);
    return p;
  }

  static void Require(bool condition, unsigned int code) {
    if (!condition) throw krSTLParserException(code);
  }
  static void Open(bool& block) {
    Require(!block, 3510);
    block = true;
  }
  static void Close(bool& block) {
    Require(block, 3510);
    block = false;
  }

  void ProcessLine(const misc::krstring& line) {
    const std::wstring& keyword = Token(0);
    if (keyword == L"solid") {
      Open(inSolid_);
    } else if (keyword == L"facet") {
      Require(CountTokens() == 5, 3502);
      // In "facet normal 0 0 1" the numbers are tokens 2 to 4.
      normal_ = ReadPoint(2);
      Open(inFacet_);
    } else if (keyword == L"outer" || keyword == L"outerloop") {
      Require(CountTokens() != 2 || Token(1) == L"loop", 3503);
      Open(inLoop_);
    } else if (keyword == L"vertex") {
      AddVertex();
    } else if (keyword == L"endloop") {
      Require(CountTokens() == 1, 3505);
      CloseLoop();
    } else if (keyword == L"endfacet") {
      Require(CountTokens() == 1, 3506);
      Close(inFacet_);
    } else if (keyword == L"endsolid") {
      Close(inSolid_);
    } else if (keyword == L"end") {
      CloseNamedBlock();
    } else {
      throw misc::krParserException(6251, nullptr, line);
    }
  }

  void CloseNamedBlock() {
    // "end loop" comes as two tokens, unlike "endloop". A lone "end" closes nothing.
    if (CountTokens() < 2) return;
    if (Token(1) == L"loop")
      CloseLoop();
    else if (Token(1) == L"facet")
      Close(inFacet_);
    else if (Token(1) == L"solid")
      Close(inSolid_);
    else
      throw krSTLParserException(3507);
  }

  void AddVertex() {
    Require(CountTokens() == 4, 3504);
    const krTPoint3d<double> p = ReadPoint(1);
    Require(inSolid_ && inFacet_ && inLoop_, 3510);
    if (loop_.size() < 3) loop_.push_back(p);
  }

  void CloseLoop() {
    Close(inLoop_);
    // A loop with fewer than three vertices gives no triangle and raises nothing.
    if (loop_.size() == 3) {
      // A normal of exact zeros counts as not given and is computed from the corners.
      const bool hasNormal = normal_ != krTPoint3d<double>();
      triangles_.AddTriangle(loop_[0], loop_[1], loop_[2],
                             hasNormal ? normal_ : GetFaceNormal(loop_[0], loop_[1], loop_[2]));
    }
    // Without this the next loop would still hold these three points and ignore its own.
    loop_.clear();
  }

  krTriangleCollector<double>& triangles_;
  misc::krStringTokenizer tokenizer_;
  std::vector<krTPoint3d<double>> loop_;
  krTPoint3d<double> normal_;
  bool inFacet_ = false, inLoop_ = false, inSolid_ = false;
};

}  // namespace

void krSTLReader::ReadTextStream(std::wistream& stream, krTMesh<double>& mesh) {
  // Triangles are collected apart from the mesh. When Parse raises, Assign isn't reached and the
  // mesh keeps its content.
  krTriangleCollector<double> triangles(kDefaultPrecision<double>);
  krParserSTL(triangles).Parse(stream);
  mesh.Assign(triangles);
}

}  // namespace cadcam
