/*
 * Turns a parameter set into a block of keyed values and back, guided by the tables that describe
 * each class. Writing and reading take the kind letters and fixed lengths from the same two
 * functions, so a change there affects both directions. Objects and lists nest, which is why the
 * functions for objects and for content call each other on either side. The writer gathers the
 * whole block before any of it reaches the stream, and the reader fills a set of its own that
 * replaces the caller's at the very end.
 */
#include "params/kr5axparamsbinary.h"

#include <cmath>
#include <string>
#include <string_view>

#include "params/kr5axparams.h"
#include "params/krparamstable.h"
#include "params/krtpengineex.h"
#include "platform/os/codepage.h"

namespace {

using krtpengine::krParamsList;
using krtpengine::krParamsTable;
using krtpengine::krParamsValue;
using krtpengine::krValueKind;

// With the lowest byte first the number lies in memory as 4B 52 35 50, which reads as the four
// letters.
constexpr uint32_t kMarker = 0x5035524B;  // "KR5P"
// Reading accepts this number alone. New or dropped keys don't need another one, since values are
// found by key, but a different arrangement of the bytes does.
constexpr uint32_t kLayout = 1;
// Far more than a new version has added to a job. An object that the file leaves empty is large in memory.
constexpr size_t kMaxLostValues = 100000;

// The kinds in files. Values of one kind here may change places in the schema, such as lengths and angles.
char GetFileKind(krValueKind kind) {
  switch (kind) {
    case krValueKind::Bool:
      return 'b';
    case krValueKind::Int:
    case krValueKind::UInt:
    case krValueKind::Enum:
      // These three share a letter and four bytes, so a value may turn from a number into an
      // enumeration and old files still fit.
      return 'i';
    case krValueKind::Size:
      return 's';
    case krValueKind::Text:
      return 't';
    case krValueKind::Class:
    case krValueKind::Record:
      return 'o';
    case krValueKind::List:
      return 'l';
    default:
      // Whatever isn't named above counts as a run of doubles. A new kind made of anything else
      // needs its own case, or it gets a wrong length.
      return 'd';
  }
}

// The length of values that always have the same one, else 0.
size_t GetFixedLength(krValueKind kind) {
  // A kind of three doubles gives 24. Text, objects and lists give 0, which callers take as the
  // sign to treat them one by one.
  switch (GetFileKind(kind)) {
    case 'b':
      return 1;
    case 'i':
      return 4;
    case 's':
      return 8;
    case 'd':
      return krtpengine::GetNumberOfDoubles(kind) * sizeof(double);
    default:
      return 0;
  }
}

// Writing

template <class T>
void Append(std::string& bytes, T value) {
  // Copies the value as it lies in memory, so T must be a plain type without pointers.
  bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

void AppendObject(std::string& bytes, const krParamsTable& table, const void* object);

void AppendContent(std::string& bytes, const krParamsValue& value, const void* address) {
  if (const size_t length = GetFixedLength(value.kind)) {
    // Relies on the member being exactly as long as its kind says, such as four bytes for an
    // enumeration.
    bytes.append(static_cast<const char*>(address), length);
  } else if (value.kind == krValueKind::Text) {
    bytes += os::ToAnsi(static_cast<const misc::krstring*>(address)->Wide());
  } else if (value.kind == krValueKind::List) {
    const krParamsList& list = value.GetList();
    const uint64_t size = list.getSize(address);
    // The number of elements leads the content: a list of three doubles takes 8 + 24 = 32 bytes.
    Append(bytes, size);
    for (size_t i = 0; i < size; ++i) AppendContent(bytes, list.element, list.GetElement(address, i));
  } else {
    AppendObject(bytes, value.GetTable(), address);
  }
}

void AppendObject(std::string& bytes, const krParamsTable& table, const void* object) {
  const size_t start = bytes.size();
  uint32_t count = 0;
  // Holds the place of the count, which is known only after the values that aren't stored have
  // been passed over.
  Append(bytes, count);
  krtpengine::krValueBuffer unused;
  for (const krParamsValue& value : table.values) {
    if (!value.IsStored()) continue;
    const std::string_view key = value.key;
    // One byte holds the key's length, so keys must not exceed 255 characters.
    Append(bytes, static_cast<uint8_t>(key.size()));
    bytes += key;
    bytes += GetFileKind(value.kind);
    // A position, not a pointer: the string may move in memory while the content is added.
    const size_t lengthAt = bytes.size();
    Append(bytes, uint64_t{0});
    AppendContent(bytes, value, value.Find(object, unused));
    // Leaves out the length field itself. If that starts at 20 and a double follows, the string
    // ends at 36 and the length is 36 - 20 - 8 = 8.
    const uint64_t length = bytes.size() - lengthAt - sizeof(uint64_t);
    std::memcpy(&bytes[lengthAt], &length, sizeof length);
    ++count;
  }
  std::memcpy(&bytes[start], &count, sizeof count);
}

// Reading

// Hands out the bytes of a block; asking for more than there are raises.
class Bytes {
 public:
  // Keeps only a view, so the block must outlive this object.
  explicit Bytes(std::string_view bytes) : rest_(bytes) {}

  std::string_view Take(uint64_t count) {
    // Must come before substr, which would quietly return fewer bytes than asked for.
    if (count > rest_.size()) throw krmiscException(2018);
    const std::string_view taken = rest_.substr(0, count);
    rest_.remove_prefix(count);
    return taken;
  }
  template <class T>
  T Take() {
    T value;
    // Values follow each other without padding, so they may lie at addresses where a direct read
    // as T isn't allowed.
    std::memcpy(&value, Take(sizeof value).data(), sizeof value);
    return value;
  }
  size_t GetSize() const { return rest_.size(); }

 private:
  std::string_view rest_;
};

class Reader {
 public:
  Reader(krParamsBase::Units units, std::vector<misc::krBILostData>& lostData)
      : units_(units), lostData_(lostData) {}

  // The path names the object's place in the set for the list of lost data.
  void ReadObject(Bytes& bytes, const krParamsTable& table, void* object, const std::string& path) {
    std::vector<bool> found(table.values.size());
    size_t expected = 0;
    for (uint32_t count = bytes.Take<uint32_t>(); count > 0; --count) {
      const std::string_view key = bytes.Take(bytes.Take<uint8_t>());
      const char kind = bytes.Take<char>();
      // Takes the whole content before the value is judged. Whether it is then skipped or only
      // partly read, the next key is found at the right place.
      Bytes content(bytes.Take(bytes.Take<uint64_t>()));
      const size_t i = FindValue(table, key, expected);
      // An unknown key is passed over. A known one of another kind or length is too, and then
      // counts as lost below.
      if (i == table.values.size() || !HasForm(table.values[i].kind, kind, content.GetSize())) continue;
      const krParamsValue& value = table.values[i];
      found[i] = ReadContent(content, value, value.FindStored(object), path + value.key);
      expected = i + 1;
    }
    // Paths grow with the nesting, as in "a.b[2].c". An object that is missing altogether gives
    // one entry, not one for each of its values.
    for (size_t i = 0; i < found.size(); ++i) {
      if (found[i] || !table.values[i].IsStored()) continue;
      // Nested objects share the list, so the limit holds for the whole set. Checking before
      // adding keeps it at 100000 entries at most.
      if (lostData_.size() == kMaxLostValues) {
        throw kr5axParamsEx(0, L"The machining parameters lack too many values");
      }
      lostData_.push_back({path + table.values[i].key});
    }
  }

 private:
  // Values stand in the order of the table, unless the schema has changed.
  static size_t FindValue(const krParamsTable& table, std::string_view key, size_t expected) {
    const auto matches = [&](size_t i) { return table.values[i].IsStored() && table.values[i].key == key; };
    // In a table A, B, C, D with B missing from the file, the search after A starts at 1, finds C
    // at 2 and goes on from 3. Only values that have moved need the second loop.
    for (size_t i = expected; i < table.values.size(); ++i) {
      if (matches(i)) return i;
    }
    for (size_t i = 0; i < expected; ++i) {
      if (matches(i)) return i;
    }
    return table.values.size();
  }

  static bool HasForm(krValueKind kind, char fileKind, size_t length) {
    const size_t fixed = GetFixedLength(kind);
    // A single double stored where the table now has three matches the letter, but its 8 bytes
    // aren't 24.
    return GetFileKind(kind) == fileKind && (!fixed || fixed == length);
  }

  // False for a value that can't be used; it keeps its default.
  bool ReadContent(Bytes& bytes, const krParamsValue& value, void* address, const std::string& path) {
    if (const size_t length = GetFixedLength(value.kind)) {
      return ReadFixed(bytes.Take(length), value.kind, address);
    }
    if (value.kind == krValueKind::Text) {
      *static_cast<misc::krstring*>(address) = os::FromAnsi(bytes.Take(bytes.GetSize()));
    } else if (value.kind == krValueKind::List) {
      return ReadList(bytes, value.GetList(), address, path);
    } else {
      ReadObject(bytes, value.GetTable(), address, path + ".");
    }
    // Also true for an object that lacks values, because ReadObject has already listed those one
    // by one.
    return true;
  }

  static bool ReadFixed(std::string_view bytes, krValueKind kind, void* address) {
    // Any byte but 0 means true. Copying it unchanged could give a bool that is neither true nor
    // false.
    if (kind == krValueKind::Bool) {
      *static_cast<bool*>(address) = bytes[0] != 0;
      return true;
    }
    // Checks all the numbers before copying any, so a point with one infinite coordinate keeps its
    // default as a whole.
    for (size_t i = 0; i < krtpengine::GetNumberOfDoubles(kind); ++i) {
      double number;
      std::memcpy(&number, &bytes[i * sizeof number], sizeof number);
      if (!std::isfinite(number)) return false;
    }
    std::memcpy(address, bytes.data(), bytes.size());
    return true;
  }

  bool ReadList(Bytes& bytes, const krParamsList& list, void* address, const std::string& path) {
    const uint64_t size = bytes.Take<uint64_t>();
    const size_t length = GetFixedLength(list.element.kind);
    // Every object begins with a count.
    if (size > bytes.GetSize() / (length ? length : sizeof(uint32_t))) throw krmiscException(2018);
    // Elements of fixed length get their room at once, as the check above has shown that their
    // bytes are there: 24 bytes hold at most three doubles. Others start from none, which also
    // removes default elements, and are added as they are read.
    list.resize(address, length ? size : 0, units_);
    bool isUsable = true;
    for (size_t i = 0; i < size; ++i) {
      if (!length) list.resize(address, i + 1, units_);
      // Goes on after an unusable element, so that those behind it are still read from the right
      // place. The list as a whole then counts as lost.
      isUsable &=
          ReadContent(bytes, list.element, list.GetElement(address, i), path + "[" + std::to_string(i) + "]");
    }
    return isUsable;
  }

  krParamsBase::Units units_;
  std::vector<misc::krBILostData>& lostData_;
};

}  // namespace

misc::krBinOutputStream& krBO5axParams::operator<<(const kr5axParams& given) {
  kr5axParams params = given;
  // The block has one units number for everything in it, so this must happen before the values are
  // collected. It works on a copy because the given set is constant.
  params.UnifyUnits();
  std::string bytes;
  AppendObject(bytes, params.GetTable(), &params);
  misc::krBOBasicTypes writer(*stream_);
  writer.Write(kMarker);
  writer.Write(kLayout);
  writer.Write(static_cast<uint32_t>(params.GetUnits()));
  writer.Write(static_cast<uint64_t>(bytes.size()));
  return writer.WriteArray<char>(bytes.data(), bytes.size());
}

misc::krBinInputStream& krBI5axParams4::operator>>(kr5axParams& params) {
  misc::krBIBasicTypes reader(*stream_);
  // The layout is read only if the marker fits, so a foreign stream has lost four bytes when this
  // raises.
  if (reader.Read<uint32_t>() != kMarker || reader.Read<uint32_t>() != kLayout) {
    throw kr5axParamsEx(0, L"The machining parameters were stored by another version and can't be read");
  }
  const auto units = static_cast<krParamsBase::Units>(reader.Read<uint32_t>());
  std::vector<char> block;
  reader.ReadArray<char>(block, reader.Read<uint64_t>());
  // Built in the block's units, so what the block lacks keeps the defaults of a set in those
  // units.
  kr5axParams result(units);
  Bytes bytes({block.data(), block.size()});
  std::vector<misc::krBILostData> lostData;
  Reader(units, lostData).ReadObject(bytes, result.GetTable(), &result, "");
  // Nothing of the caller's has changed up to here, so an exception while reading leaves both the
  // set and the list as they were.
  params = std::move(result);
  lostData_->insert(lostData_->end(), lostData.begin(), lostData.end());
  return *stream_;
}
