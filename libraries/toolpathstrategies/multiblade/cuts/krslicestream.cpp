/*
 * Writes a slice as its own values followed by its cuts, each cut as its values followed by its
 * positions, and reads it back in the same order. Writer and Reader both serve as the archive for
 * the Exchange templates, so one list of members sets the order for both directions. Their
 * overloads have to match in pairs: a change to what one Put writes needs the same change in its
 * Get, or everything after it is read from the wrong place.
 */
#include "toolpathstrategies/multiblade/cuts/krslicestream.h"

#include "misc/krexception.h"
#include "misc/streams/krbasictypes.h"

namespace RotConfSpace {

namespace {

using Point = krToolPosition::Point;
using Reservoir = std::shared_ptr<krToolPosition::Reservoir>;

class Writer {
 public:
  explicit Writer(misc::krBinOutputStream& stream) : out_(stream) {}

  // The fold over the comma runs strictly from left to right, which keeps the values in the order
  // that Exchange lists them.
  template <class... T>
  void operator()(const T&... values) {
    (Put(values), ...);
  }
  template <class T>
  void PutAll(const std::list<std::shared_ptr<T>>& elements) {
    // The count goes first, in 64 bits on every platform, as nothing marks the end of a list.
    // Elements must not be null.
    out_.Write(uint64_t{elements.size()});
    for (const auto& element : elements) Put(*element);
  }
  void Put(const krToolPosition& position) { krToolPosition::Exchange(position, *this); }
  void Put(const krCut& cut) {
    krCut::Exchange(cut, *this);
    PutAll(cut);
  }

 private:
  template <misc::krBinaryValue T>
  void Put(T value) {
    out_.Write(value);
  }
  void Put(krFlank flank) { Put(static_cast<uint8_t>(flank)); }
  void Put(krSliceType type) { Put(static_cast<uint8_t>(type)); }
  void Put(const Point& point) { out_.WriteTPoint3d(point); }
  void Put(const std::pair<double, double>& range) { out_.WriteAll(range.first, range.second); }
  template <class T>
  void Put(const std::optional<T>& value) {
    Put(value.has_value());
    if (value) Put(*value);
  }
  // No reservoir is written like an empty one, as a count of 0; the Reader turns both into null.
  void Put(const Reservoir& reservoir) { PutAll(reservoir ? *reservoir : krToolPosition::Reservoir()); }

  misc::krBOBasicTypes out_;
};

class Reader {
 public:
  explicit Reader(misc::krBinInputStream& stream) : in_(stream) {}

  template <class... T>
  void operator()(T&... values) {
    (Get(values), ...);
  }
  template <class T>
  void GetAll(std::list<std::shared_ptr<T>>& elements) {
    // Elements are added one by one with no room reserved for the count, so a count that is too
    // high ends where the data do.
    for (uint64_t count = in_.Read<uint64_t>(); count > 0; --count) {
      elements.push_back(std::make_shared<T>());
      Get(*elements.back());
    }
  }

 private:
  void Get(krToolPosition& position) { krToolPosition::Exchange(position, *this); }
  void Get(krCut& cut) {
    krCut::Exchange(cut, *this);
    GetAll(cut);
  }
  template <misc::krBinaryValue T>
  void Get(T& value) {
    in_.Read(value);
  }
  void Get(krFlank& flank) { flank = static_cast<krFlank>(in_.Read<uint8_t>()); }
  void Get(krSliceType& type) { type = static_cast<krSliceType>(in_.Read<uint8_t>()); }
  void Get(Point& point) { in_.ReadAll(point.x, point.y, point.z); }
  void Get(std::pair<double, double>& range) { in_.ReadAll(range.first, range.second); }
  template <class T>
  void Get(std::optional<T>& value) {
    // Without a value nothing is assigned, so the optional must be empty before, as it is in newly
    // made objects.
    if (in_.Read<bool>()) Get(value.emplace());
  }
  void Get(Reservoir& reservoir) {
    // Cuts keep their reservoirs flat. Only damaged data nest them until the stack is full.
    constexpr int kDeepest = 100;
    // Every position comes through here, even one without a reservoir. A flat reservoir thus takes
    // two levels: its own, and that of the empty ones in its positions.
    if (depth_ == kDeepest) throw misc::krException(0, L"Positions of a slice are nested too deeply");
    reservoir = std::make_shared<krToolPosition::Reservoir>();
    ++depth_;
    GetAll(*reservoir);
    --depth_;
    // Brings back the null that stood for no reservoir.
    if (reservoir->empty()) reservoir = nullptr;
  }

  misc::krBIBasicTypes in_;
  int depth_ = 0;
};

}  // namespace

void WriteSlice(const krSlice& slice, misc::krBinOutputStream& stream) {
  Writer writer(stream);
  krSlice::Exchange(slice, writer);
  writer.PutAll(slice);
}

std::shared_ptr<krSlice> ReadSlice(misc::krBinInputStream& stream) {
  Reader reader(stream);
  auto slice = std::make_shared<krSlice>();
  krSlice::Exchange(*slice, reader);
  reader.GetAll(*slice);
  return slice;
}

}  // namespace RotConfSpace
