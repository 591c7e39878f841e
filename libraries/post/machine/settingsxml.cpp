/*
 * Turns the settings of a post-processor into "param" elements and back. One list, CodeSettings,
 * pairs each key with its setting and shows them to a coder. With a Writer, a call appends an
 * element. With a Reader, made anew for each element, the calls ask in turn whether the element
 * has their key, until one is found. Both classes therefore need methods of the same names that
 * take the same arguments. The output formats of the rotation axes stand outside the list, since
 * their keys are built from the number of the axis.
 */
#include "post/machine/settingsxml.h"

#include <algorithm>
#include <span>

#include "post/krpostexception.h"
#include "post/machine/postxml.h"

namespace post {

using namespace xml;

namespace {

// In these tables the place of a word is the number of its enumerator, so both must keep the same
// order. With all_limits in place 3, GetWord writes it for the value 3 and FindWord gives 3 back.
// A word put in the middle would shift the meaning of those behind it.
constexpr const wchar_t* kMachineLimits[] = {L"no_limits", L"translational_limits", L"rotational_limits",
                                             L"all_limits"};
constexpr const wchar_t* kStartAngles[] = {L"between_two_solutions", L"first_solution", L"second_solution",
                                           L"provide_translation", L"third_solution"};
constexpr const wchar_t* kStartAngleSolutions[] = {L"use_first_solution", L"use_second_solution"};
constexpr const wchar_t* kPoleHandlings[] = {L"freeze_angle_around_pole", L"use_rotation_angle_around_pole",
                                             L"linear_interpolation", L"smooth_interpolation",
                                             L"force_head_and_table_rotation"};
constexpr const wchar_t* kInterpolations[] = {L"vectors", L"angles", L"axis"};
constexpr const wchar_t* kStartTranslations[] = {L"use_x_plus", L"use_x_minus", L"use_y_plus", L"use_y_minus",
                                                 L"use_z_plus", L"use_z_minus", L"use_custom"};
constexpr const wchar_t* kOutputFormats[] = {L"no_formating", L"value_between_0_and_350_deg",
                                             L"value_between_minus_180_and_180_deg",
                                             L"value_based_on_machine_limits", L"custom_values"};
// Stands for krORXParam::NoLimit in both directions, so that the file has a word there instead of
// the digits of a huge number.
constexpr const wchar_t* kNoLimit = L"KR_MAX_DOUBLE";

// Shows all settings to a coder, in the order of the file.
template <class Settings, class Coder>
void CodeSettings(Settings& s, Coder& coder) {
  // The order matters for reading, too: if an element has several keys, the one that comes first
  // in this list wins, not the first attribute. Settings is deduced as const for the Writer and as
  // changeable for the Reader.
  coder.Flag(L"auto_angle_pair", s.autoAnglePair);
  coder.Flag(L"angle_select_other_pair", s.angleSelectOtherPair);
  coder.Number(L"angle_change_limit", s.angleChangeLimit);
  coder.Number(L"interpolation_step", s.interpolationStep);
  coder.Number(L"interpolation_rapid_rate_step", s.interpolationRapidRateStep);
  coder.Number(L"interpolation_dist", s.interpolationDist);
  coder.Number(L"interpolation_rapid_rate_dist", s.interpolationRapidRateDist);
  coder.Flag(L"interpolation_dist_enable", s.interpolationDistEnable);
  coder.Flag(L"interpolation_rapid_rate_dist_enable", s.interpolationRapidRateDistEnable);
  coder.Flag(L"interpolation_step_enable", s.interpolationStepEnable);
  coder.Flag(L"interpolation_rapid_rate_step_enable", s.interpolationRapidRateStepEnable);
  coder.Number(L"retract_dist_for_large_angle_change", s.retractDistForLargeAngleChange);
  // Goes through a getter and a setter, hence the whole settings object as argument.
  coder.PoleAngleTolerance(L"pole_angle_tol_degree", s);
  coder.Number(L"angle_tol_degree_for_machine_limits", s.angleToleranceForMachineLimits);
  coder.Word(L"machine_limits", s.machineLimits, kMachineLimits);
  coder.Word(L"start_angle_type", s.startAngleType, kStartAngles);
  coder.Word(L"solution_for_start_angle_type", s.solutionForStartAngleType, kStartAngleSolutions);
  coder.Number(L"preferred_start_angle_val_degree", s.preferredStartAngle);
  coder.Flag(L"start_rotation_angle_enable", s.startRotationAngleEnable);
  coder.Word(L"pole_handling", s.poleHandling, kPoleHandlings);
  coder.Flag(L"toolpath_alignment_enable", s.toolpathAlignmentEnable);
  coder.Word(L"interpolation_type", s.interpolationType, kInterpolations);
  coder.Flag(L"retract_tool_at_max_enable", s.retractToolAtMaxEnable);
  // Six decimals would cut a tolerance of 0.00000125 down to 0.000001, so this one is written with
  // 13.
  coder.Number(L"toolpath_tolerance", s.toolpathTolerance, 13);
  coder.Flag(L"first_solution_close_to_0_enable", s.firstSolutionCloseTo0Enable);
  coder.Flag(L"filter_duplicate_moves", s.filterDuplicateMoves);
  coder.Flag(L"retract_and_rewind_enable", s.retractAndRewindEnable);
  coder.Flag(L"retract_and_rewind_angle_enable", s.retractAndRewindAngleEnable);
  coder.Number(L"retract_and_rewind_angle_step", s.retractAndRewindAngleStep);
  coder.StartTranslation(L"solution_for_start_translation", s);
  // For a StrictFlag a text such as "no" keeps the present value, while for a Flag it means false.
  // The difference exists only in reading.
  coder.StrictFlag(L"limit_linear_axis_travel", s.limitLinearAxisTravel);
  coder.StrictFlag(L"additional_retract_enable", s.additionalRetractEnable);
  coder.StrictFlag(L"additional_retract_tool_at_max_enable", s.additionalRetractToolAtMaxEnable);
  coder.Number(L"additional_retract_dist_for_large_angle_change", s.additionalRetractDistForLargeAngleChange);
  coder.Direction(L"additional_retract_direction", s.additionalRetractDirection);
  coder.StrictFlag(L"values_Of_tool_tip_in_fixed_workpiece_CS", s.valuesOfToolTipInFixedWorkpieceCS);
  coder.StrictFlag(L"allow_solution_change_for_min_retracts_and_rewinds",
                   s.allowSolutionChangeForMinRetractsAndRewinds);
  coder.StrictFlag(L"enable_filter_arcs_and_helices", s.enableFilterArcsAndHelices);
  coder.Number(L"filter_max_sweep_angle", s.filterMaxSweepAngle, 13);
  coder.StrictFlag(L"filter_helices", s.filterHelices);
  coder.StrictFlag(L"filter_arcs", s.filterArcs);
  coder.StrictFlag(L"filter_with_max_split_sweep_angle", s.filterWithMaxSplitSweepAngle);
  coder.StrictFlag(L"filter_using_arc_planes", s.filterUsingArcPlanes);
  coder.Directions(L"filter_arc_plane_normals", s.filterArcPlaneNormals);
}

// The names of the coordinates of the n-th direction in one element.
Triple GetNumberedNames(size_t number) {
  // Counts from 0: the first direction has the names x0, y0 and z0.
  const krstring text = misc::ToString(number);
  return {L"x" + text, L"y" + text, L"z" + text};
}

// Keys count from 1, the array from 0: axis 0 gives rot_axis_1_output_format_angle_type.
krstring GetOutputFormatKey(size_t axis) {
  return L"rot_axis_" + misc::ToString(axis + 1) + L"_output_format_angle_type";
}

// Adds one "param" element for each setting.
class Writer {
 public:
  explicit Writer(TiXmlElement& parent) : parent_(parent) {}

  // Returns the new element so that callers can put more attributes behind the key, such as the
  // coordinates of a direction or min and max.
  TiXmlElement& Add(const krstring& key, const krstring& value) {
    TiXmlElement& param = Append(parent_, "param");
    Set(param, key, value);
    return param;
  }
  void Flag(const wchar_t* key, bool value) { Add(key, value ? L"true" : L"false"); }
  void StrictFlag(const wchar_t* key, bool value) { Flag(key, value); }
  void Number(const wchar_t* key, double value, unsigned short decimals = 6) {
    Add(key, value == krORXParam::NoLimit ? krstring(kNoLimit) : misc::ToString(value, decimals));
  }
  template <class Enum>
  TiXmlElement& Word(const krstring& key, Enum value, std::span<const wchar_t* const> words) {
    return Add(key, GetWord(value, words));
  }
  void PoleAngleTolerance(const wchar_t* key, const krORXParam& settings) {
    Number(key, settings.GetPoleAngleTolerance());
  }
  void StartTranslation(const wchar_t* key, const krORXParam& settings) {
    TiXmlElement& param = Word(key, settings.solutionForStartTranslation, kStartTranslations);
    // Only a custom translation has a direction of its own; for the other choices the word says it
    // all.
    if (settings.solutionForStartTranslation != krORXParam::StartTranslation::Custom) return;
    SetPoint(param, kDirection, settings.customStartTranslation, 6);
  }
  void Direction(const wchar_t* key, const Point& direction) {
    // The value lies in the coordinates, but the key still needs some text: Reader::Find takes an
    // empty attribute for a missing one.
    SetPoint(Add(key, L"..."), kDirection, direction, 6);
  }
  void Directions(const wchar_t* key, const std::vector<Point>& directions) {
    // The text of the key is the number of directions, which tells the reader how many numbered
    // names to try. Two directions give "2" and the names x0 to z1.
    TiXmlElement& param = Add(key, misc::ToString(directions.size()));
    for (size_t i = 0; i < directions.size(); ++i) SetPoint(param, GetNumberedNames(i), directions[i], 6);
  }

 private:
  TiXmlElement& parent_;
};

// Takes from one "param" element the first setting that it names.
class Reader {
 public:
  explicit Reader(const TiXmlElement& param) : param_(param) {}
  bool IsDone() const { return isDone_; }

  void Flag(const wchar_t* key, bool& value) {
    // Any text other than "true" switches the setting off.
    if (Find(key)) value = Is(text_, L"true");
  }
  // Other words than "true" and "false" change nothing.
  void StrictFlag(const wchar_t* key, bool& value) {
    if (Find(key) && (Is(text_, L"true") || Is(text_, L"false"))) value = Is(text_, L"true");
  }
  // The unnamed argument takes the decimals that CodeSettings passes for the Writer; reading has
  // no use for them.
  void Number(const wchar_t* key, double& value, int = 0) {
    if (Find(key)) value = Is(text_, kNoLimit) ? krORXParam::NoLimit : ToNumber<double>(key, text_);
  }
  template <class Enum>
  void Word(const krstring& key, Enum& value, std::span<const wchar_t* const> words) {
    // An unknown word leaves the value alone, yet the element counts as done, because Find has
    // already met its key.
    if (Find(key)) FindWord(text_, words, value);
  }
  void PoleAngleTolerance(const wchar_t* key, krORXParam& settings) {
    if (Find(key)) settings.SetPoleAngleTolerance(ToNumber<double>(key, text_));
  }
  void StartTranslation(const wchar_t* key, krORXParam& settings) {
    if (!Find(key)) return;
    // The word is stored first, since it decides whether a direction is looked for. An unknown
    // word ends the condition early, so a direction next to it is not taken even if the settings
    // were custom before.
    if (FindWord(text_, kStartTranslations, settings.solutionForStartTranslation) &&
        settings.solutionForStartTranslation == krORXParam::StartTranslation::Custom) {
      ReadPoint(kDirection, settings.customStartTranslation);
    }
  }
  // The element may name another setting, too.
  void Direction(const wchar_t* key, Point& direction) {
    if (!Find(key)) return;
    ReadPoint(kDirection, direction);
    // Undoes what Find has set, so the keys further down the list still get their turn. Keys above
    // it have had theirs: had one matched, Find would have refused this key.
    isDone_ = false;
  }
  void Directions(const wchar_t* key, std::vector<Point>& directions);

 private:
  // Once a key is found, all later calls fail, and so the rest of the list passes without effect.
  // The text_ belongs to the last key asked for and is of use only right after a true result.
  bool Find(const krstring& key) {
    if (isDone_) return false;
    text_ = Get(param_, key);
    return isDone_ = !text_.IsEmpty();
  }
  bool ReadPoint(const Triple& names, Point& point) const {
    if (!HasPoint(param_, names)) return false;
    point = GetPoint<double>(param_, names);
    return true;
  }

  const TiXmlElement& param_;
  krstring text_;
  bool isDone_ = false;
};

// The count may be anything: no more directions are looked for than the element has attributes.
void Reader::Directions(const wchar_t* key, std::vector<Point>& directions) {
  if (!Find(key)) return;
  size_t attributes = 0;
  for (const TiXmlAttribute* a = param_.FirstAttribute(); a; a = a->Next()) ++attributes;
  // Stays a double, so that a negative or huge count needs no conversion to size_t. A count of -1
  // gives no turn of the loop; a million on an element with 7 attributes gives 7.
  const double count = ToNumber<double>(key, text_);
  std::vector<Point> found;
  for (size_t i = 0; i < attributes && static_cast<double>(i) < count; ++i) {
    Point direction;
    // A number without coordinates is skipped and leaves no gap: with a count of 3 and only
    // directions 0 and 2 present, the result has two entries.
    if (ReadPoint(GetNumberedNames(i), direction)) found.push_back(direction);
  }
  // If no direction is found, the settings keep those they had.
  if (!found.empty()) directions = std::move(found);
}

// Runs after CodeSettings with the same reader, so it does nothing for an element in which a
// setting was found.
void ReadOutputFormat(const TiXmlElement& param, Reader& reader, kr5axControlDef& formats) {
  for (size_t i = 0; i < std::size(formats.axes) && !reader.IsDone(); ++i) {
    kr5axControlDef::Axis& axis = formats.axes[i];
    reader.Word(GetOutputFormatKey(i), axis.format, kOutputFormats);
    // Not done means that the element doesn't name this axis, so the next one is tried. Otherwise
    // min and max belong to this axis, and each that is missing or empty keeps its default.
    if (!reader.IsDone()) continue;
    if (!Get(param, L"min").IsEmpty()) axis.min = GetNumber<double>(param, L"min");
    if (!Get(param, L"max").IsEmpty()) axis.max = GetNumber<double>(param, L"max");
  }
}

}  // namespace

void WriteSettings(const krORXParam& settings, const krGenericPostDef& definition, TiXmlElement& element) {
  Writer writer(element);
  CodeSettings(settings, writer);
  const auto isRotation = [](const GenericAxis& axis) { return axis.type == GenericAxis::Type::Rotation; };
  // Decides which formats are written even if they are defaults. With one rotation axis, the first
  // format is always written and the second only if it differs from a default one.
  const auto rotations =
      static_cast<size_t>(std::count_if(definition.axes.begin(), definition.axes.end(), isRotation));
  for (size_t i = 0; i < std::size(definition.outputFormats.axes); ++i) {
    const kr5axControlDef::Axis& axis = definition.outputFormats.axes[i];
    // Definitions that leave the axes to the kinematics have formats, too.
    if (i >= rotations && axis == kr5axControlDef::Axis()) continue;
    TiXmlElement& param = writer.Word(GetOutputFormatKey(i), axis.format, kOutputFormats);
    Set(param, L"min", misc::ToString(axis.min));
    Set(param, L"max", misc::ToString(axis.max));
  }
}

void ReadSettings(const TiXmlElement& element, krORXParam& settings, kr5axControlDef& outputFormats) try {
  // Happens before the first element is read, and settings are changed one by one, so after an
  // exception the caller holds fresh formats and possibly some new settings.
  outputFormats = {};
  for (const TiXmlElement* param = element.FirstChildElement("param"); param;
       param = param->NextSiblingElement("param")) {
    At(*param, [&] {
      // A reader serves one element only, as it stays done after its first find. If two elements
      // name the same setting, the later one wins.
      Reader reader(*param);
      CodeSettings(settings, reader);
      ReadOutputFormat(*param, reader, outputFormats);
    });
  }
} catch (const misc::krException& exception) {
  // Gives one code to whatever krException comes from the values, with the original passed on as
  // the cause.
  throw krPostException(5123, &exception);
}

}  // namespace post
