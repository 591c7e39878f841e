/*
 * Scales, unifies and compares parameter objects through the table that each class returns from
 * GetTable, so the classes need no such code of their own. A table entry finds its value in an
 * object as an untyped address, and its kind decides how that memory is treated. Nested objects
 * and lists lead to recursion. An entry whose kind doesn't match its member would corrupt memory
 * or compare the wrong bytes.
 */
#include "params/krparamsbase.h"

#include "mathdef/krboundingbox.h"
#include "mathdef/krcoordinatesystem.h"
#include "mathdef/krmatrix.h"
#include "params/krparamstable.h"

using Point2 = cadcam::krTPoint2d<double>;
using Point3 = cadcam::krTPoint3d<double>;
using Box2 = cadcam::kr2dBoundingBox<double>;
using Matrix = cadcam::krMatrix<double, 4, 4>;

namespace krtpengine {
namespace {

// Nested objects are held by pointer.
void* GetNested(const void* address) {
  // The type of the holder isn't known here, so its bytes are copied. The holder must therefore
  // begin with a plain pointer, as one with just a std::unique_ptr does in common implementations.
  void* object;
  std::memcpy(&object, address, sizeof object);
  return object;
}

}  // namespace

// Derived from sizes, so these types may contain nothing but doubles: a point of three has 24 / 8
// = 3. Kinds that aren't made of doubles give 0.
size_t GetNumberOfDoubles(krValueKind kind) {
  static_assert(std::is_trivially_copyable_v<krCoordinateSystem> && std::is_trivially_copyable_v<Matrix>);
  switch (kind) {
    case krValueKind::Length:
    case krValueKind::Feed:
    case krValueKind::Area:
    case krValueKind::Angle:
    case krValueKind::Number:
      return 1;
    case krValueKind::Point2:
      return sizeof(Point2) / sizeof(double);
    case krValueKind::Point3:
    case krValueKind::Direction3:
      return sizeof(Point3) / sizeof(double);
    case krValueKind::Box2:
      return sizeof(Box2) / sizeof(double);
    case krValueKind::Matrix:
      return sizeof(Matrix) / sizeof(double);
    case krValueKind::Frame:
      return sizeof(krCoordinateSystem) / sizeof(double);
    default:
      return 0;
  }
}

// Valid for enumerations only, since type is taken to point to their texts. An unknown number
// gives an empty text instead of an error.
const char* krParamsValue::GetEnumText(int value) const {
  for (const krEnumText& text : *static_cast<const krEnumTexts*>(type)) {
    if (text.value == value) return text.text;
  }
  return "";
}

// A reader function takes precedence over the offset. With nested set, the offset leads to the
// holder of an inner object, and the search goes on there. For a class the result is the object
// itself, not its holder.
const void* krParamsValue::Find(const void* object, krValueBuffer& buffer) const {
  if (read) return read(object, buffer);
  const void* address = static_cast<const unsigned char*>(object) + offset;
  if (nested) return nested->Find(GetNested(address), buffer);
  return kind == krValueKind::Class ? GetNested(address) : address;
}

void* krParamsValue::FindStored(void* object) const {
  krValueBuffer computed;
  const void* value = Find(object, computed);
  // The buffer dies with this call, so an address inside it must not be returned.
  if (computed.Holds(value))
    throw misc::krException(0, L"This parameter follows from others and can't be set");
  return const_cast<void*>(value);
}

}  // namespace krtpengine

using krtpengine::krParamsValue;
using krtpengine::krValueKind;

namespace {

// Nothing checks the type. A nested object's address must also be that of its krParamsBase part,
// since the cast from void can't adjust it.
template <class T>
T& As(void* address) {
  return *static_cast<T*>(address);
}

void ScaleBox(Box2& box, double factor) {
  // A box without content has no corners to convert and stays uninitialized.
  if (!box.IsInitialized()) return;
  box.min *= factor;
  box.max *= factor;
}

void ScaleValue(const krParamsValue& value, void* address, krParamsBase::Units units, double factor) {
  switch (value.kind) {
    case krValueKind::Length:
    case krValueKind::Feed:
      As<double>(address) *= factor;
      break;
    case krValueKind::Area:
      // Areas need the factor twice: from inches to millimetres, 1 becomes 25.4 * 25.4 = 645.16.
      As<double>(address) *= factor * factor;
      break;
    case krValueKind::Point2:
      As<Point2>(address) *= factor;
      break;
    case krValueKind::Point3:
      As<Point3>(address) *= factor;
      break;
    case krValueKind::Box2:
      ScaleBox(As<Box2>(address), factor);
      break;
    case krValueKind::Matrix:
      // Only the last column, the translation, is a length. Scaling the others would distort the
      // rotation.
      As<Matrix>(address).SetColumn(3, As<Matrix>(address).GetColumn(3) * factor);
      break;
    case krValueKind::Frame:
      As<krCoordinateSystem>(address).SetOrigin(As<krCoordinateSystem>(address).GetOrigin() * factor);
      break;
    case krValueKind::Class:
      // Gets the target units rather than the factor, because a nested object may be in other
      // units than its owner.
      As<krParamsBase>(address).ChangeUnits(units, factor == 1.0);
      break;
    case krValueKind::List:
      for (size_t i = 0; i < value.GetList().getSize(address); ++i) {
        ScaleValue(value.GetList().element, value.GetList().GetElement(address, i), units, factor);
      }
      break;
    default:
      break;
  }
}

void UnifyValue(const krParamsValue& value, void* address, krParamsBase::Units units) {
  if (value.kind == krValueKind::Class) {
    // Comes first because UnifyUnits takes the object's own units as the target for whatever lies
    // deeper.
    As<krParamsBase>(address).ChangeUnits(units);
    As<krParamsBase>(address).UnifyUnits();
  } else if (value.kind == krValueKind::List && value.GetList().element.kind == krValueKind::Class) {
    for (size_t i = 0; i < value.GetList().getSize(address); ++i) {
      UnifyValue(value.GetList().element, value.GetList().GetElement(address, i), units);
    }
  }
}

template <class T>
bool Equal(const void* a, const void* b) {
  return *static_cast<const T*>(a) == *static_cast<const T*>(b);
}

// Declared ahead because values, records and lists are compared by mutual recursion.
bool AreRecordsEqual(const krtpengine::krParamsTable& table, const void* a, const void* b);
bool AreListsEqual(const krtpengine::krParamsList& list, const void* a, const void* b);

bool AreValuesEqual(const krParamsValue& value, const void* a, const void* b) {
  switch (value.kind) {
    case krValueKind::Bool:
      return Equal<bool>(a, b);
    case krValueKind::Int:
    case krValueKind::UInt:
    case krValueKind::Enum:
      return std::memcmp(a, b, sizeof(int)) == 0;
    case krValueKind::Size:
      return Equal<size_t>(a, b);
    case krValueKind::Text:
      return Equal<misc::krstring>(a, b);
    case krValueKind::Class:
      return Equal<krParamsBase>(a, b);
    case krValueKind::Record:
      return AreRecordsEqual(value.GetTable(), a, b);
    case krValueKind::Pointer:
      return a == b;
    case krValueKind::List:
      return AreListsEqual(value.GetList(), a, b);
    default:
      // Compares without tolerance, so a NaN makes even a copy of the same object unequal.
      const auto* doubles = static_cast<const double*>(a);
      return std::equal(doubles, doubles + krtpengine::GetNumberOfDoubles(value.kind),
                        static_cast<const double*>(b));
  }
}

bool AreRecordsEqual(const krtpengine::krParamsTable& table, const void* a, const void* b) {
  krtpengine::krValueBuffer unused;
  for (const krParamsValue& value : table.values) {
    // Values that aren't stored are passed over, except pointers, whose identity counts.
    if (!value.IsStored() && value.kind != krValueKind::Pointer) continue;
    if (!AreValuesEqual(value, value.Find(a, unused), value.Find(b, unused))) return false;
  }
  return true;
}

bool AreListsEqual(const krtpengine::krParamsList& list, const void* a, const void* b) {
  const size_t size = list.getSize(a);
  // Must precede the loop, which uses one index for both lists.
  if (list.getSize(b) != size) return false;
  for (size_t i = 0; i < size; ++i) {
    if (!AreValuesEqual(list.element, list.GetElement(a, i), list.GetElement(b, i))) return false;
  }
  return true;
}

}  // namespace

void krParamsBase::Scale(Units units, const double& factor) {
  for (const krParamsValue& value : GetTable().values) {
    if (value.IsStored()) ScaleValue(value, value.FindStored(this), units, factor);
  }
}

void krParamsBase::UnifyUnits() {
  for (const krParamsValue& value : GetTable().values) {
    // Lengths held directly are left alone, as they are in the target units already.
    if (value.IsStored()) UnifyValue(value, value.FindStored(this), GetUnits());
  }
}

bool operator==(const krParamsBase& a, const krParamsBase& b) {
  // Equal table addresses stand for the same class. This must be checked before the records, where
  // the offsets of a's table are applied to b as well. One inch and 25.4 mm are unequal here.
  return a.GetUnits() == b.GetUnits() && &a.GetTable() == &b.GetTable() &&
         AreRecordsEqual(a.GetTable(), &a, &b);
}
