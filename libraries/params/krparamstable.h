// Tables of the values that the machining parameter classes hold.
//
// The text dump, the binary form, the XML text, comparison and unit conversion are loops over these tables,
// so that a new value needs none of them changed. The tables are made from parameters.schema.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <type_traits>
#include <vector>

#include "mathdef/krunits.h"

class krParamsBase;

namespace krtpengine {

enum class krValueKind : uint8_t {
  Bool,
  Int,
  UInt,
  Size,  // size_t
  Text,
  // Doubles. Angles are in degrees; feeds are also speeds and accelerations.
  Length,
  Feed,
  Area,
  Angle,
  Number,
  Point2,
  Point3,
  Direction3,
  Box2,
  Matrix,   // 4x4
  Frame,    // krCoordinateSystem
  Enum,     // any enumeration over int
  Class,    // a parameter class
  Record,   // an object of another class that has a table
  Pointer,  // an object that may be missing
  List      // a std::vector
};

// How many doubles a value consists of, which lie one after the other; 0 for values of other types.
KR_EXPORT size_t GetNumberOfDoubles(krValueKind kind);

enum class krDumpForm : uint8_t {
  Value,
  KeyOnly,
  KeyTwice,
  Required  // a missing object is shown as a failure
};

struct krEnumText {
  int value;
  const char* text;
};
using krEnumTexts = std::span<const krEnumText>;

// Room for a value that is computed.
class krValueBuffer {
 public:
  // The address of the value, which is copied here unless it lives elsewhere.
  template <class T>
  const void* Keep(T&& value) {
    if constexpr (std::is_lvalue_reference_v<T>) {
      return &value;
    } else {
      static_assert(sizeof value <= sizeof bytes_ && std::is_trivially_copyable_v<T>);
      return std::memcpy(bytes_, &value, sizeof value);
    }
  }
  template <class T>
  const void* Keep(const misc::krAutoPointer<T>& pointer) {
    return pointer.Get();
  }
  // Whether the address is that of a copy here.
  bool Holds(const void* value) const { return value == bytes_; }

 private:
  alignas(8) unsigned char bytes_[8];
};

struct krParamsTable;
struct krParamsList;

// A row of a table. A value is stored in its object, or read from there, or belongs to a nested object.
struct krParamsValue {
  const char* key;
  krValueKind kind;
  // The table of classes and records, the texts of enumerations, the kind of lists and pointers.
  const void* type = nullptr;
  size_t offset = 0;
  // Where set, this value of the nested object at the offset is meant.
  const krParamsValue* nested = nullptr;
  const void* (*read)(const void* object, krValueBuffer& buffer) = nullptr;
  krDumpForm dumpForm = krDumpForm::Value;
  // Where set, the text dump shows this value of the class instead of the whole.
  const krParamsValue* dumped = nullptr;
  bool isUnused = false;  // no toolpath depends on it, nor on what it holds

  const krParamsTable& GetTable() const { return *static_cast<const krParamsTable*>(type); }
  const krParamsList& GetList() const { return *static_cast<const krParamsList*>(type); }
  const krParamsValue& GetPointee() const { return *static_cast<const krParamsValue*>(type); }
  // The text of an enumeration's value; empty where it has none.
  KR_EXPORT const char* GetEnumText(int value) const;

  bool IsStored() const { return !read && !nested; }
  // The address of the value, or of the object that a class or pointer value stands for; null for a missing
  // one. Raises what the value's getter raises.
  KR_EXPORT const void* Find(const void* object, krValueBuffer& buffer) const;
  // The same to change the value. Raises for one that is computed from others.
  KR_EXPORT void* FindStored(void* object) const;
};

struct krParamsTable {
  const char* name;                       // of the class, without its namespace
  std::span<const krParamsValue> values;  // in alphabetical order, case ignored
};

// A std::vector whose element type isn't known.
struct krParamsList {
  krParamsValue element;
  size_t elementSize;
  size_t (*getSize)(const void* list);
  void* (*getData)(void* list);
  // New parameter objects have the given units.
  void (*resize)(void* list, size_t size, measures::krUnitsFactory::Units units);

  void* GetElement(void* list, size_t i) const {
    return static_cast<unsigned char*>(getData(list)) + i * elementSize;
  }
  const void* GetElement(const void* list, size_t i) const { return GetElement(const_cast<void*>(list), i); }
};

template <class T>
constexpr krParamsList MakeList(const krParamsValue& element) {
  using List = std::vector<T>;
  return {element, sizeof(T), [](const void* list) { return static_cast<const List*>(list)->size(); },
          [](void* list) -> void* { return static_cast<List*>(list)->data(); },
          [](void* list, size_t size, measures::krUnitsFactory::Units units) {
            if constexpr (std::is_base_of_v<krParamsBase, T>)
              static_cast<List*>(list)->resize(size, T(units));
            else
              static_cast<List*>(list)->resize(size);
          }};
}

}  // namespace krtpengine
