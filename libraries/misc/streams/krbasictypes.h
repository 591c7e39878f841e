// The coding of plain values in every binary file: the bytes of the value, little-endian, without tags or
// padding. Texts and arrays carry their count in front.
#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>
#include <string>
#include <type_traits>
#include <vector>

#include "misc/files/krfile.h"
#include "misc/krstring.h"
#include "misc/streams/krbinstream.h"
#include "platform/os/krexport.h"
#include "platform/os/largepages.h"

namespace misc {

static_assert(std::endian::native == std::endian::little, "values are stored as they lie in memory");

// Versions of the binary formats. From CompactFormatFirst to before CompactFormatEnd characters have two
// bytes whatever the file says of itself.
struct krBinaryVersion {
  static constexpr uint32_t Current = 2242;
  static constexpr uint32_t CompactFormatFirst = 429;
  static constexpr uint32_t CompactFormatEnd = 437;
};

// How wide a file's values are. The defaults are what is written today; the others serve old files.
struct krBinaryWidths {
  bool compact = false;  // 32-bit integers take 2 bytes, doubles 4
  bool twoByteCharacters = true;
  bool eightByteSizes = true;  // else sizes are 32-bit values
};

// A value that an old file lacks, or that had to be changed while reading.
struct krBILostData {
  krstring name;
  int32_t code = 0;
};

template <class T>
concept krBinaryValue = std::is_arithmetic_v<T> && sizeof(T) <= 8 && !std::is_same_v<T, wchar_t>;

// A record that is nothing but Values, such as a point of doubles.
template <class T, class Value>
concept krBinaryRecord = krBinaryValue<Value> && std::is_trivially_copyable_v<T> &&
                         sizeof(T) % sizeof(Value) == 0 && alignof(T) == alignof(Value);

namespace detail_ {

template <class T>
constexpr bool narrows = std::is_same_v<T, double> || (std::is_integral_v<T> && sizeof(T) == 4);
template <class T>
using compactForm = std::conditional_t<std::is_floating_point_v<T>, float,
                                       std::conditional_t<std::is_signed_v<T>, int16_t, uint16_t>>;

}  // namespace detail_

// Writes values to a stream, which must outlive the writer.
class KR_EXPORT krBOBasicTypes {
 public:
  explicit krBOBasicTypes(krBinOutputStream& stream, bool compact = false)
      : stream_(&stream), compact_(compact) {}

  krBinOutputStream& GetStream() const { return *stream_; }

  template <krBinaryValue T>
  krBinOutputStream& Write(T value) {
    if constexpr (detail_::narrows<T>) {
      if (compact_) return Put(static_cast<detail_::compactForm<T>>(value));
    }
    return Put(value);
  }
  // Several values at once, which takes less time than one by one.
  template <krBinaryValue... T>
  krBinOutputStream& WriteAll(T... values) {
    if (compact_) return (Write(values), ...);
    char packed[(sizeof(T) + ...)];
    char* position = packed;
    ((std::memcpy(position, &values, sizeof(T)), position += sizeof(T)), ...);
    stream_->Write(packed, sizeof packed);
    return *stream_;
  }
  // A number of 32 bits by which a reader finds what follows: raises where the file has no room for it.
  krBinOutputStream& WriteCount(uint64_t count);
  krBinOutputStream& Write(const krstring& text);
  krBinOutputStream& Write(const std::wstring& text) { return Write(krstring(text)); }
  krBinOutputStream& Write(const wchar_t* text) { return Write(krstring(text)); }
  // The file's size and bytes. A missing file raises.
  krBinOutputStream& Write(const krFile& file);

  // The records' values in order, without a count: WriteArray<double>(points.data(), points.size()).
  template <krBinaryValue Value, krBinaryRecord<Value> Record>
  krBinOutputStream& WriteArray(const Record* records, size_t count) {
    if (!compact_ || !detail_::narrows<Value>) {
      stream_->Write(records, count * sizeof(Record));
    } else {
      const auto* values = reinterpret_cast<const Value*>(records);
      for (size_t i = 0; i < count * (sizeof(Record) / sizeof(Value)); ++i) Write(values[i]);
    }
    return *stream_;
  }

  template <class Point>
  krBinOutputStream& WriteTPoint3d(const Point& point) {
    const double values[] = {point.x, point.y, point.z};
    return WriteArray<double>(values, 3);
  }

 private:
  template <class T>
  krBinOutputStream& Put(T value) {
    stream_->Write(&value, sizeof value);
    return *stream_;
  }

  krBinOutputStream* stream_;
  bool compact_;
};

// Reads back what krBOBasicTypes wrote, also in older widths. Raises 2018 when the data ends early.
class KR_EXPORT krBIBasicTypes {
 public:
  explicit krBIBasicTypes(krBinInputStream& stream, const krBinaryWidths& widths = {})
      : stream_(&stream), widths_(widths) {}

  krBinInputStream& GetStream() const { return *stream_; }
  const krBinaryWidths& GetWidths() const { return widths_; }
  void SetWidths(const krBinaryWidths& widths) { widths_ = widths; }

  template <krBinaryValue T>
  T Read() {
    if constexpr (std::is_same_v<T, bool>) return Get<uint8_t>() != 0;
    if constexpr (std::is_same_v<T, double>) {
      if (widths_.compact) return RestoreCompactDouble(Get<float>());
    } else if constexpr (detail_::narrows<T>) {
      if (widths_.compact) return Get<detail_::compactForm<T>>();
    }
    return Get<T>();
  }
  template <krBinaryValue T>
  krBinInputStream& Read(T& value) {
    value = Read<T>();
    return *stream_;
  }
  // Several values at once, which takes less time than one by one.
  template <krBinaryValue... T>
  krBinInputStream& ReadAll(T&... values) {
    if (widths_.compact) return (Read(values), ...);
    char packed[(sizeof(T) + ...)];
    ReadBytes(packed, sizeof packed);
    const char* position = packed;
    const auto unpack = [&]<class Value>(Value& value) {
      if constexpr (std::is_same_v<Value, bool>)
        value = *position != 0;
      else
        std::memcpy(&value, position, sizeof value);
      position += sizeof value;
    };
    (unpack(values), ...);
    return *stream_;
  }
  krBinInputStream& Read(krstring& text);
  // Creates or replaces the file; it appears only when it is complete.
  krBinInputStream& Read(const krFile& file);

  // All of them, or 2018.
  void ReadBytes(void* buffer, size_t count);

  // A count of elements or bytes. It comes from outside: never allocate by it alone.
  uint64_t ReadSize() { return widths_.eightByteSizes ? Read<uint64_t>() : Read<uint32_t>(); }

  // Replaces the records by count records of the stream. Memory grows only as the data really comes.
  template <krBinaryValue Value, krBinaryRecord<Value> Record>
  krBinInputStream& ReadArray(std::vector<Record>& records, uint64_t count) {
    constexpr uint64_t kBlock = (1 << 20) / sizeof(Record) + 1;
    records.clear();
    if (count > kBlock && count <= stream_->GetSizeToReserve() / sizeof(Record))
      os::ReserveLarge(records, count);
    while (records.size() < count) {
      const size_t done = records.size(), block = std::min(count - done, kBlock);
      records.resize(done + block);
      ReadValues(reinterpret_cast<Value*>(records.data() + done), block * (sizeof(Record) / sizeof(Value)));
    }
    return *stream_;
  }

 private:
  static double RestoreCompactDouble(float value);

  template <class T>
  T Get() {
    T value;
    ReadBytes(&value, sizeof value);
    return value;
  }
  template <class Value>
  void ReadValues(Value* values, size_t count) {
    if (!widths_.compact || !detail_::narrows<Value>)
      ReadBytes(values, count * sizeof(Value));
    else
      for (size_t i = 0; i < count; ++i) Read(values[i]);
  }

  krBinInputStream* stream_;
  krBinaryWidths widths_;
};

}  // namespace misc
