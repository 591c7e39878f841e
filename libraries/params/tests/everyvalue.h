// Visits every value that a parameter set stores, through the tables, so that a new value is covered at once.
#pragma once

#include <functional>
#include <string>

#include "mathdef/krboundingbox.h"
#include "mathdef/krcoordinatesystem.h"
#include "mathdef/krmatrix.h"
#include "params/kr5axparams.h"
#include "params/krparamstable.h"

namespace everyvalue {

using krtpengine::krParamsValue;
using krtpengine::krValueKind;
using Visitor = std::function<void(const std::string& path, const krParamsValue&, void* address)>;

// Declared ahead because VisitValue and this function call each other to get through nested
// objects.
inline void Visit(const krtpengine::krParamsTable& table, void* object, const std::string& path,
                  const Visitor& visitor);

// Lists are visited before their elements.
inline void VisitValue(const krParamsValue& value, void* address, const std::string& path,
                       const Visitor& visitor) {
  // A nested object isn't reported itself. Its values are, with its key and a dot before theirs.
  if (value.kind == krValueKind::Class || value.kind == krValueKind::Record) {
    return Visit(value.GetTable(), address, path + ".", visitor);
  }
  visitor(path, value, address);
  if (value.kind != krValueKind::List) return;
  // The size and the address are asked for anew in each round, after the visitor has run. So a
  // visitor may resize the list, and the elements it adds are visited as well, even in a list that
  // was empty.
  for (size_t i = 0; i < value.GetList().getSize(address); ++i) {
    VisitValue(value.GetList().element, value.GetList().GetElement(address, i),
               path + "[" + std::to_string(i) + "]", visitor);
  }
}

inline void Visit(const krtpengine::krParamsTable& table, void* object, const std::string& path,
                  const Visitor& visitor) {
  for (const krParamsValue& value : table.values) {
    // Rows that are computed have no place to write to, and FindStored raises for them. Rows that
    // stand for a value of a nested object are left out, too, as they have no storage of their
    // own.
    if (value.IsStored()) VisitValue(value, value.FindStored(object), path + value.key, visitor);
  }
}

inline void Visit(kr5axParams& params, const Visitor& visitor) {
  Visit(params.GetTable(), &params, "", visitor);
}

template <class T>
T& As(void* address) {
  return *static_cast<T*>(address);
}

// Gives a value another content, which depends on the number. Lists get two elements.
inline void Change(const krParamsValue& value, void* address, int number,
                   measures::krUnitsFactory::Units units) {
  // The fraction keeps x above zero for number 0, so that adding it is a change, and 0.625 is
  // exact in binary.
  const double x = number + 0.625;
  switch (value.kind) {
    case krValueKind::Bool:
      // The number plays no part here, and a second call brings the old value back.
      As<bool>(address) = !As<bool>(address);
      break;
    case krValueKind::Int:
    case krValueKind::UInt:
      As<int>(address) += number + 1;
      break;
    case krValueKind::Size:
      As<size_t>(address) += number + 1;
      break;
    case krValueKind::Text:
      // Appends what a text form has to encode or escape: characters beyond ASCII, one of them
      // beyond 16 bits, markup signs and a line break.
      As<misc::krstring>(address) += L"\u00e4\U0001F600 <&>\n" + misc::ToString(number);
      break;
    case krValueKind::Length:
    case krValueKind::Feed:
    case krValueKind::Area:
    case krValueKind::Angle:
    case krValueKind::Number:
      As<double>(address) += x;
      break;
    case krValueKind::Point2:
      As<cadcam::krTPoint2d<double>>(address) += {x, -x};
      break;
    case krValueKind::Point3:
    case krValueKind::Direction3:
      As<cadcam::krTPoint3d<double>>(address) += {x, -x, 2 * x};
      break;
    case krValueKind::Box2:
      // Set outright instead of added to, since a box may be uninitialized. As x is positive, min
      // stays below max: 0.625 gives (-0.625, -1.25) and (0.625, 1.875).
      As<cadcam::kr2dBoundingBox<double>>(address) = {{-x, -2 * x}, {x, 3 * x}};
      break;
    case krValueKind::Matrix:
      for (double& entry : As<cadcam::krMatrix<double, 4, 4>>(address).values) entry += x;
      break;
    case krValueKind::Frame:
      // The unit vectors are the usual axes in cyclic order, so they stay perpendicular and
      // right-handed.
      As<krCoordinateSystem>(address) = {{x, 2 * x, 3 * x}, {0, 1, 0}, {0, 0, 1}, {1, 0, 0}};
      break;
    case krValueKind::Enum: {
      const auto& texts = *static_cast<const krtpengine::krEnumTexts*>(value.type);
      int old;
      // Copied as bytes, because the enumeration's own type isn't known here and access through an
      // int reference would break the aliasing rules.
      std::memcpy(&old, address, sizeof old);
      // Takes the last value of the table, or one less where that is already set: with 3 as the
      // last, 3 becomes 2 and 0 becomes 3.
      const int next = texts.back().value == old ? old - 1 : texts.back().value;
      std::memcpy(address, &next, sizeof next);
      break;
    }
    case krValueKind::List:
      // A list that already has two elements gets three, so that the size changes in any case.
      value.GetList().resize(address, value.GetList().getSize(address) == 2 ? 3 : 2, units);
      break;
    default:
      // A kind without a case, such as Pointer, fails the test instead of staying unchanged
      // unnoticed.
      FAIL() << value.key;
  }
}

// A set in which every value differs from its default.
inline kr5axParams MakeChanged(measures::krUnitsFactory::Units units) {
  kr5axParams params(units);
  int number = 0;
  Visit(params, [&](const std::string&, const krParamsValue& value, void* address) {
    // Neighbouring values get different numbers, so that a mix-up shows. The count starts over
    // after 999.
    Change(value, address, number++ % 1000, units);
  });
  return params;
}

}  // namespace everyvalue
