#include "cadcam/stl/parseasciistl.h"

#include <charconv>
#include <cmath>
#include <cstring>
#include <exception>
#include <memory>
#include <string>

#include "cadcam/stl/krstlgrammar.h"
#include "misc/kruserbreak.h"
#include "misc/streams/krbufferedbinaryifstream.h"
#include "misc/threads/kropenmpparams.h"
#include "misc/threads/krparallelfor.h"
#include "platform/os/largepages.h"

namespace cadcam {

namespace {

constexpr size_t kSegmentSize = size_t{8} << 20, kLeastPieceSize = 1 << 16;
// Threads begin at different times: with small pieces none waits long for the last one.
constexpr size_t kPiecesPerThread = 4;
// Old text files may end with this character or hold it anywhere: it is skipped.
constexpr char kSubstitute = 26;

// The value of a run of number characters: its longest leading part that is a number, else 0.
double ParseNumber(const char* first, const char* last) {
  if (last - first > 1 && *first == '+' && first[1] != '-' && first[1] != '+') ++first;
  double value = 0;
  const auto [end, error] = std::from_chars(first, last, value);
  if (end == last && error == std::errc()) return value;
  std::string digits(first, last);
  std::erase(digits, kSubstitute);
  value = 0;
  try {
    misc::FromString(misc::krstring(digits), value);
  } catch (const misc::krException&) {
    // No number at all.
  }
  return value;
}

using State = misc::krFSMSpecification::State;

// Runs the machine over a piece of text and gathers its facets.
template <class T>
class PieceReader {
 public:
  explicit PieceReader(const krFacetGatherer<T>& empty) : gatherer_(empty) {}

  void Read(std::string_view text, State start) {
    gatherer_.Clear();
    failure_ = nullptr;
    state_ = start;
    try {
      taken_ = krSTLGrammar::Get().machine.Feed(state_, text, [&](uint8_t action, const char* position) {
        return Run(static_cast<krSTLAction>(action), position, text.data() + text.size());
      });
    } catch (...) {
      failure_ = std::current_exception();
    }
  }

  // Pieces are read side by side: a failure only counts when all pieces before it were right.
  const krFacetGatherer<T>& GetFacets() const {
    if (failure_) std::rethrow_exception(failure_);
    return gatherer_;
  }
  State GetState() const { return state_; }
  size_t GetTaken() const { return taken_; }

 private:
  const char* Run(krSTLAction action, const char* position, const char* end) {
    switch (action) {
      case krSTLAction::BeginNumber:
        return BeginNumber(position, end);
      case krSTLAction::EndNumber:
        EndNumber(position);
        break;
      case krSTLAction::SetX:
        point_.x = static_cast<T>(value_);
        break;
      case krSTLAction::SetY:
        point_.y = static_cast<T>(value_);
        break;
      case krSTLAction::SetZ:
        point_.z = static_cast<T>(value_);
        break;
      case krSTLAction::SetNormal:
        facet_.normal = point_;
        break;
      case krSTLAction::SetFirstPoint:
        facet_.corners[0] = point_;
        break;
      case krSTLAction::SetSecondPoint:
        facet_.corners[1] = point_;
        break;
      case krSTLAction::SetThirdPoint:
        facet_.corners[2] = point_;
        break;
      case krSTLAction::OutputTriangle:
        gatherer_.Add(facet_);
        break;
    }
    return position;
  }

  // Nearly all numbers are read at once, and the machine goes on at their last character.
  const char* BeginNumber(const char* position, const char* end) {
    number_ = position;
    const auto [after, error] = std::from_chars(position, end, value_);
    // Words such as -nan are no numbers here: the machine refuses their letters.
    readUpTo_ = error == std::errc() && std::isfinite(value_) ? after : nullptr;
    return readUpTo_ ? after - 1 : position;
  }
  void EndNumber(const char* position) {
    if (readUpTo_ != position) value_ = ParseNumber(number_, position);
  }

  krFacetGatherer<T> gatherer_;
  std::exception_ptr failure_;
  State state_ = 0;
  size_t taken_ = 0;

  const char* number_ = nullptr;
  const char* readUpTo_ = nullptr;
  double value_ = 0;
  krTPoint3d<T> point_;
  krFacet<T> facet_;
};

// The start of the first line from a position on that begins with "facet", blanks aside; npos if there is
// none.
size_t FindFacetLine(std::string_view text, size_t position) {
  for (position = text.find('\n', position); position != text.npos;
       position = text.find('\n', position + 1)) {
    const size_t word = text.find_first_not_of(" \t\r\n", position);
    if (word == text.npos) return text.npos;
    const std::string_view line = text.substr(word, 5);
    if (line == "facet" || line == "FACET") return word;
    position = word;
  }
  return text.npos;
}
size_t FindLastFacetLine(std::string_view text) {
  for (size_t reach = 1 << 12; reach < text.size(); reach *= 2) {
    size_t last = text.npos;
    for (size_t next = FindFacetLine(text, text.size() - reach); next != text.npos;
         next = FindFacetLine(text, next)) {
      last = next;
    }
    if (last != text.npos) return last;
  }
  return text.npos;
}

// Cuts text before lines that begin with "facet": there the machine's state is nearly always the same.
std::vector<std::string_view> CutIntoPieces(std::string_view text, size_t count) {
  std::vector<std::string_view> pieces;
  const size_t size = std::max(kLeastPieceSize, text.size() / count + 1);
  while (text.size() > size) {
    const size_t cut = FindFacetLine(text, size);
    if (cut == text.npos) break;
    pieces.push_back(text.substr(0, cut));
    text.remove_prefix(cut);
  }
  pieces.push_back(text);
  return pieces;
}

// Says where the text of a file is wrong, with the lines around the place.
[[noreturn]] void ThrowSyntaxError(const misc::krstring& path, uint64_t position) {
  misc::krBufferedBinaryIFStream stream(path, kSTLBufferSize, kSTLPageSize);
  std::string previous, current;
  uint64_t line = 0;
  for (std::string_view block = stream.ReadBlock(); !block.empty(); block = stream.ReadBlock()) {
    const bool isLast = position < block.size();
    for (const char c : block.substr(0, isLast ? position + 1 : block.size())) {
      if (c == '\n') {
        previous.swap(current);
        current.clear();
        ++line;
      } else if (c != kSubstitute) {
        current.push_back(c);
      }
    }
    if (isLast) break;
    position -= block.size();
  }
  throw misc::krException(0, "\tUnexpected symbol at: " + std::to_string(line) + ":" +
                                 std::to_string(current.size()) + "\n Previous line: '" + previous +
                                 "'\n Current line: \"" + current + "\"\n");
}

// The text of a file, a segment at a time. What of one isn't used comes first in the next.
class SegmentReader {
 public:
  explicit SegmentReader(const misc::krstring& path) : stream_(path, kSTLBufferSize, kSTLPageSize) {}

  // All but the last segment end before a facet.
  std::string_view Read() {
    std::memmove(text_.get(), text_.get() + used_, size_ - used_);
    size_ -= used_;
    for (size_t added = kSegmentSize;; added *= 2) {
      Append(added);
      const std::string_view text(text_.get(), size_);
      const size_t cut = atEnd_ ? size_ : FindLastFacetLine(text);
      if (cut == text.npos) continue;
      used_ = cut;
      return text.substr(0, cut);
    }
  }
  bool IsAtEnd() const { return atEnd_; }
  double GetFractionRead() const {
    return static_cast<double>(read_) / static_cast<double>(stream_.GetFileSize());
  }

 private:
  void Append(size_t count) {
    if (size_ + count > capacity_) {
      capacity_ = size_ + count;
      // Not a string or a vector: they would fill the room first.
      std::unique_ptr<char[]> larger(new char[capacity_]);
      os::UseLargePages(larger.get(), capacity_);
      std::memcpy(larger.get(), text_.get(), size_);
      text_ = std::move(larger);
    }
    const size_t read = stream_.Read(text_.get() + size_, count);
    size_ += read;
    read_ += read;
    atEnd_ = read < count;
  }

  misc::krBufferedBinaryIFStream stream_;
  std::unique_ptr<char[]> text_{new char[1]};
  size_t size_ = 0, capacity_ = 1, used_ = 0;
  uint64_t read_ = 0;
  bool atEnd_ = false;
};

// Whether a text may end here; the last line needs no end.
bool IsComplete(State state) {
  const krSTLGrammar& grammar = krSTLGrammar::Get();
  grammar.machine.Feed(state, "\n", [](uint8_t, const char* place) { return place; });
  return state == grammar.complete;
}

}  // namespace

template <class T>
bool ParseAsciiSTL(const misc::krstring& path, krFacetGatherer<T>& facets,
                   interact::krUpdateHandlerBase& handler) {
  const krSTLGrammar& grammar = krSTLGrammar::Get();
  std::vector<PieceReader<T>> readers(kPiecesPerThread * krOpenMPParams::GetWorkerCount(),
                                      PieceReader<T>(facets));
  SegmentReader segments(path);
  State state = grammar.machine.GetStart();
  uint64_t position = 0;
  for (bool isFirst = true; isFirst || !segments.IsAtEnd(); isFirst = false) {
    if (handler.IsCancelled()) throw krmiscException(interact::kUserBreak);
    const std::vector<std::string_view> pieces = CutIntoPieces(segments.Read(), readers.size());
    misc::krParallelForEach({.chunkSize = 1}, pieces, [&](const auto& piece, size_t i) {
      readers[i].Read(piece, i == 0 ? state : grammar.afterFacet);
    });
    for (size_t i = 0; i < pieces.size(); ++i) {
      PieceReader<T>& reader = readers[i];
      if (i > 0 && state != grammar.afterFacet) reader.Read(pieces[i], state);
      facets.Append(reader.GetFacets());
      if (reader.GetState() == grammar.machine.GetError()) {
        const size_t right = reader.GetTaken() - 1;
        if (pieces[i][right] != '\0') ThrowSyntaxError(path, position + right);
        // The text ends at a byte 0.
        grammar.machine.Feed(state, pieces[i].substr(0, right),
                             [](uint8_t, const char* place) { return place; });
        return IsComplete(state);
      }
      state = reader.GetState();
      position += pieces[i].size();
    }
    const double fraction = segments.GetFractionRead();
    if (isFirst)
      facets.Reserve(static_cast<size_t>(1.05 * static_cast<double>(facets.GetCount()) / fraction));
    handler.SetProgress(fraction);
  }
  return IsComplete(state);
}

template bool ParseAsciiSTL(const misc::krstring&, krFacetGatherer<double>&, interact::krUpdateHandlerBase&);
template bool ParseAsciiSTL(const misc::krstring&, krFacetGatherer<float>&, interact::krUpdateHandlerBase&);

}  // namespace cadcam
