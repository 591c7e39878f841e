// The attributes of a toolpath section: small values that the strategies and the engine attach to a cut or a
// link. Each is known by a number from 1 to 76 and has one type.
#pragma once

#include <concepts>
#include <cstdint>
#include <map>
#include <variant>

#include "misc/krexception.h"

namespace cadcam {

class KR_EXPORT krTPGenericAttributes {
 public:
  using Value = std::variant<bool, int32_t, uint32_t, double>;

  // Attributes with a name; all others go by their number.
  enum Attribute : int {
    // Where a multiblade slice runs and what it is.
    StartNearLeadingEdge = 1,
    StartNearTrailingEdge = 2,
    AllAroundClockwise = 3,
    AllAroundCounterClockwise = 4,
    FirstSlice = 5,  // has its own feed rate
    RightSide = 6,
    LeftSide = 7,
    Incomplete = 8,
    SliceIndex = 9,     // of the blade or channel
    PassIndex = 10,     // of the channel
    BladeIndex = 11,    // in the layer; of adaptive paths the channel's
    ChannelIndex = 12,  // in the layer
    LayerIndex = 13,
    LostChannels = 16,  // on the first contour: the tool reached nothing in some channel
    NonCutting = 22,
    FinalCut = 36,
    ShiftedLevel = 37,  // above the layer, for final cuts
    LeansBack = 40,     // somewhere the tool leans against its motion
  };

  static constexpr int kCount = 76;
  // The value of a new attribute, which tells its type; there is none for other numbers.
  static constexpr Value GetDefault(int id) {
    if ((id >= 9 && id <= 14) || id == 54) return int32_t(0);
    if (id == 18 || id == 19 || id == 30 || id == 38 || id == 58 || id == 59 || (id >= 69 && id <= 71))
      return uint32_t(0);
    if (id == 28 || (id >= 55 && id <= 57) || id == 72 || id == 73) return 0.0;
    return false;
  }
  template <int Id>
    requires(Id >= 1 && Id <= kCount)
  using Type = std::variant_alternative_t<GetDefault(Id).index(), Value>;

  // A value of another type doesn't compile.
  template <int Id, std::same_as<Type<Id>> T>
  void SetAttribute(T value) {
    values_[Id] = value;
  }
  template <int Id>
  bool HasAttribute() const {
    return values_.contains(Id);
  }
  // An attribute that has not been set raises.
  template <int Id>
  const Type<Id>& GetAttribute() const {
    const auto found = values_.find(Id);
    if (found == values_.end()) throw misc::krException(0, L"Attribute not set");
    return std::get<Type<Id>>(found->second);
  }

  // All that are set, by their numbers.
  const std::map<int, Value>& GetAttributes() const { return values_; }
  // For numbers that are only known at run time. A number without attribute and a wrong type raise.
  void SetAttribute(int id, const Value& value) {
    if (id < 1 || id > kCount || value.index() != GetDefault(id).index())
      throw misc::krException(0, L"Wrong attribute type");
    values_[id] = value;
  }

 private:
  std::map<int, Value> values_;
};

}  // namespace cadcam
