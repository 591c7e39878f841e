/*
 * Gives each post-processor error code its fixed text and builds the exception from both. The
 * constructor hands the code to GetText, which searches the table and falls back to a general
 * text, so raising a code without an entry still works and keeps its number. Callers pass nothing
 * but the code and, if there is one, the earlier exception; the wording is therefore decided here
 * alone. The table and its lookup are local to this source, and the exception class is the way to
 * reach them.
 */
#include "post/krpostexception.h"

namespace post {
namespace {

// The codes have gaps (5004, 5006, 5007 and 5124, and a long one between 5140 and 5303), so an
// entry can't be found by subtracting 5000 from its code. The limits follow a pattern: 5010 to
// 5014 are the minimum of x, y, z, first and second rotary axis, and 5015 to 5019 the maximum in
// the same order. An exceeded y axis is thus 5011 at its minimum and 5016, five more, at its
// maximum. A third rotary axis has no entry of its own in this pattern. The codes 5300 to 5302
// belong to the table of krOrbitranException, so they have no text here.
constexpr misc::krExceptionText kTexts[] = {
    {5000,
     L"Due to its physical limits, the current machine does not support one or more of the tool movements."},
    {5001, L"Null vector passed."},
    {5002, L"Equal rotation axis direction passed."},
    {5003, L"The number of axes names is invalid."},
    {5005, L"Only alphabetic characters are allowed in axes names."},
    {5008, L"The posted tool path exceeds one of the limits."},
    {5009, L"Pole Angle Tolerance out of limits"},
    {5010,
     L"The posted tool path exceeds one of the limits (The x axis exceeds the limit (The minimum limit is "
     L"reached))."},
    {5011,
     L"The posted tool path exceeds one of the limits (The y axis exceeds the limit (The minimum limit is "
     L"reached))."},
    {5012,
     L"The posted tool path exceeds one of the limits (The z axis exceeds the limit (The minimum limit is "
     L"reached))."},
    {5013,
     L"The posted tool path exceeds one of the limits (The first rotary axis exceeds the limit (The minimum "
     L"limit is reached))."},
    {5014,
     L"The posted tool path exceeds one of the limits (The second rotary axis exceeds the limit (The minimum "
     L"limit is reached))."},
    {5015,
     L"The posted tool path exceeds one of the limits (The x axis exceeds the limit (The maximum limit is "
     L"reached))."},
    {5016,
     L"The posted tool path exceeds one of the limits (The y axis exceeds the limit (The maximum limit is "
     L"reached))."},
    {5017,
     L"The posted tool path exceeds one of the limits (The z axis exceeds the limit (The maximum limit is "
     L"reached))."},
    {5018,
     L"The posted tool path exceeds one of the limits (The first rotary axis exceeds the limit (The maximum "
     L"limit is reached))."},
    {5019,
     L"The posted tool path exceeds one of the limits (The second rotary axis exceeds the limit (The maximum "
     L"limit is reached))."},
    {5020, L"The posted tool path exceeds the circular limit."},
    {5021,
     L"Exception in Orbitran in rewinding algorithm. Due to machine kinematic is not possible to generate a "
     L"retract move at some limit. There is maybe an workaroud if the post parameters are changed."},
    {5022, L"HeapCompact function failed while trying to allcoate memory for a vector."},
    {5023, L"Rewindind algorithm is not possible for 3 axis machine."},
    {5024, L"Spindle direction vector with length 0 passed."},
    {5025, L"Rotation axis direction with length 0 passed."},
    {5026, L"First rotation axis direction with length 0 passed."},
    {5027, L"Second rotation axis direction with length 0 passed."},
    {5028, L"Third rotation axis direction with length 0 passed."},
    {5029, L"Current toolpath is not for 3-axis machine. Posting process exception."},
    {5030, L"Current toolpath is not for 4-axis machine. Posting process exception."},
    {5031, L"Machine type is unknown."},
    {5032, L"Toolpath is in metric and machine definition is in inch."},
    {5033, L"Toolpath is in inch and machine definition is in metric."},
    {5034, L"Null pointer passed to class krMachDefBuilder."},
    {5035, L"Vector passed to class krMachDefBuilder is too short."},
    {5036, L"A duplicate axis has been found in xml."},
    {5037, L"A translation axis is missing in xml."},
    {5038, L"Too many translation axes were found in xml."},
    {5039, L"Invalid vector was passed."},
    {5040, L"Too many rotation axes were found in xml."},
    {5041,
     L"XML file contains axes of rotary, different from vector passed to krXMLInput(krXMLInterpreter)."},
    {5042, L"Synchronization between machine definition and xml passed to krXMLOutputInterpreter failed!"},
    {5043, L"Wrong static method called."},
    {5044, L"Toolpath can not be aligned with machine definition."},
    {5045,
     L"If machine definition contains an axis of rotation parallel with the spindle, then it must be defined "
     L"as first rotation axis.(If the axis is well defined, then please correct the spindle direction.)"},
    {5046, L"Unknown machine limits"},
    {5047, L"Null autopointer passed. (The list must be initialized before this method.)"},
    {5048,
     L"param krExtendedPostedMove is KR_NULL. This can be because post-kernel creates a list of smaller "
     L"krPostedMove."},
    {5049, L"Unknown definition for KR_RELMOVE"},
    {5050, L"Unknown definition for rapid move"},
    {5051,
     L"Rewind algorithm faild to create first move. This can happen because of machine limitations. One "
     L"reason may be the angle between axes of rotation which is different from 90 degrees."},
    {5052, L"Unknown definition for KR_MACHMOVE"},
    {5053, L"Unknown definition of RetractToMachineLimits move"},
    {5054, L"RetractToMachineLimits command requires at least one regular previous move to be available"},
    {5055, L"Unknown move type"},
    {5056, L"Offset is negative"},
    {5057, L"Offset is too big"},
    {5058, L"Error parsing xml file: The version is missing"},
    {5059, L"Error parsing xml file: Version is to old"},
    {5060, L"Error parsing xml file: No units found"},
    {5061, L"Error parsing xml file: Unknown units"},
    {5062, L"Error parsing xml file: Unknown detection mode"},
    {5063, L"Error parsing xml file: Unknown axis order"},
    {5064, L"Error parsing xml file: Unknown axis position"},
    {5065, L"krGenericPostDef object: Invalid number of axis"},
    {5066, L"A rotation axis is missing."},
    {5067, L"Error parsing xml file: Transformation matrix is not 4x4"},
    {5068, L"Error parsing xml file: Transformation matrix is not isometric"},
    {5069, L"Error parsing xml file: Unknown transformation matrix id"},
    {5070, L"Error parsing xml file: Invalid axis names"},
    {5071, L"Error parsing xml file: Post Settings ID is missing"},
    {5072, L"Error reading xml file: A duplicate tool name was found"},
    {5073, L"Error reading xml file: A duplicate workpiece name was found"},
    {5074, L"Error parsing xml file: Tool does not exist"},
    {5075, L"Error parsing xml file: Workpiece does not exist"},
    {5076,
     L"Error parsing xml file: The third axis with unknown fixed angle(fixed angle must be equal with min "
     L"and max)"},
    {5077, L"Error parsing xml file: Only manual_mode is possible in short-xml file"},
    {5078, L"Toolpath tolerance is exceeding max limit."},
    {5079,
     L"Post error: retract failed to create a move (the command: "
     L"KR_RELMOVE_ALONG_TOOLAXIS_TO_MACHINE_LIMITS)"},
    {5080,
     L"Can't create a machine with current axes of translation. (These axes of translation defines a "
     L"singular matrix (with Det = 0))."},
    {5081, L"Axis name passed is too short"},
    {5082, L"Excetion for rotation axis it is not correlated with type of machine definition."},
    {5083, L"Excetion in class krMachDef2XML. Unknown 5 axis machine type."},
    {5084, L"Excetion in class krMachDef2XML. Axis name invalid."},
    {5085, L"DISPLAY_ABSOLUTE_WITH_TLC used with null machine definition."},
    {5086, L"An error occurred while trying to extract a parent from a xml file."},
    {5087, L"Orbitran can not interpolate between two moves with opposite orientations."},
    {5088, L"Missing feed rate"},
    {5089, L"Missing block ID"},
    {5090, L"Exception in Orbitran. Can't find a new link."},
    {5091, L"Too many axes provided for given move"},
    {5092, L"Orbitran can not create a retracted move because the input used is out of machine limits."},
    {5093, L"Exception parsing the toolpath: Unknown toolpath section type."},
    {5094, L"Exception parsing the toolpath: Unable to get coordinates from an abstract class."},
    {5095, L"Exception parsing the toolpath: Unable to get Helix coordinates from a krTCoordSystem3d."},
    {5096, L"Exception parsing the toolpath: Unable to get Helix coordinates from a krTiCoordSystem3d."},
    {5097, L"Arc or Helix normal is not supported. The normal must be parallel with X-, Y- or Z- axis."},
    {5098,
     L"Arc or Helix with insufficient points. The arc/helix has too few points and the direction can't be "
     L"determined."},
    {5099, L"Exeption in Orbitran. Can not find solutions for angles."},
    {5100, L"Exeption in Orbitran. The orientation for saw is invalid."},
    {5101, L"Exeption in Orbitran. The 3rd rotary axis for 6-axis machine is not fixed."},
    {5102, L"Invalid Toolpath. 6 Axis Chain Saw machine can post only 6 Axis toolpath."},
    {5103,
     L"Invalid Toolpath. 6 Axis toolpath can be posted only with 6 Axis Chain Saw machine, or on 5 Axis "
     L"machine with some limitations (first rotation, spindle direction, and move orientation are parallel, "
     L"and tool cuting direction is hardcoded as (1,0,0))."},
    {5104,
     L"Invalid toolpath for turning tool. For a turning tool the toolpath must belong to a plane, machine "
     L"table direction must be contained in this plan, and all orientations of the toolpath must belong to "
     L"this plane."},
    {5105,
     L"The toolpath is not compatible with the machine definition. (If machine definition contains a turret "
     L"then one reason can be because the turret has an angle that is not well synchronized with machine "
     L"holder-transform matrix)."},
    {5106, L"First translation(X) for machine definition is invalid. The translation vector cannot be null."},
    {5107,
     L"Second translation(Y) for machine definition is invalid. The translation vector cannot be null."},
    {5108, L"Third translation(Z) for machine definition is invalid. The translation vector cannot be null."},
    {5109, L"Unknown turning machine definition"},
    {5110, L"Unknown 4-axis turning machine definition. (Machine table rotation is missing)"},
    {5111, L"Post Definition ID does not exist"},
    {5112, L"Duplicate Post Definition ID"},
    {5113, L"Invalid Machine Type. This machine can not be set as Milling."},
    {5114, L"Invalid Machine Type. This machine can not be set as Turning."},
    {5115, L"Invalid Machine Type. This machine can not be set as 6-axis Contour."},
    {5116,
     L"Unknown Machine Definition Type (Machine Type must be Mill, Turning, Contour, Laser or Knife "
     L"Grinding)."},
    {5117,
     L"5-axis machine definition with turret mounted on table detected (Turret must be mounted on Head)."},
    {5118, L"Lathe tool cannot be used with this type of machine."},
    {5119,
     L"Abstract krCNCMove class used (Must be used a derived class: kr3axMove, kr5axMove or kr6axMove)."},
    {5120,
     L" autodetect_full flag used in post definition with more than 2 rotation or 3 translation axis "
     L"detected (can be used only manual_mode or autodetect_semiautomatic flags)."},
    {5121, L"Invalid Arc/Helix detected."},
    {5122, L"Duplicate axis name found."},
    {5123, L"Unknown definition of Orbitran Parameters in XML File."},
    {5125, L"Unsupported 6axis machine (3rd rotation axis max value must be equal with min value)."},
    {5126,
     L"Unsupported transformation matrix found in machine definition (to avoid this exception use a Post "
     L"Section in Manual Mode. we will add support for these transform later/contact support for more "
     L"details...)."},
    {5127,
     L"Unsupported 5+1 machine definition. This machine kinematic is not supported: this can happend because "
     L"your 3rd fixed rotation. Spinde can not be parallel with 2nd rotation axis."},
    {5128,
     L"Reports are not available for short-moves. (to disable short-moves use "
     L"krPostedXXXaxTPCreator::Post(cadcam::toolpath, const bool createShortList = false,...) )."},
    {5129, L"Post calculation is canceled"},
    {5130,
     L"Move Attributes are not available for short-moves. (to disable short-moves use "
     L"krPostedXXXaxTPCreator::Post(cadcam::toolpath, const bool createShortList = false,...) )."},
    {5131, L"Invalid section index used. (toolpath contains less sections)."},
    {5132,
     L"Post Machine Definition Spindle cannot be set as 3D vector because is defined as matrix. (Spindle "
     L"direction (and 6axis cutting direction) cannot be changed with a 3D vector if Machine Definition is "
     L"created without Spindle direction, please use SetHolderTransform instead)."},
    {5133,
     L"Spindle direction or Cutting direction are not supported in XML post_defnition versioon bigger than "
     L"0.0f (Tool direction is defined using a matrix)."},
    {5134, L"Invalid holder-transform definition: holder-tranform generates an invalid tool rotation."},
    {5135, L"Invalid axis index."},
    {5136, L"Rotational axis output format interval provided/detected is not a multiple of 360 degree."},
    {5137, L"Additional axis added is not found in machine kinematic: "},
    {5138, L"If post definition is missing, then additional axes map can not be larger than 1"},
    {5139, L"Invalid Machine Type. This machine can not be set as Laser."},
    {5140, L"Invalid Machine Type. This machine can not be set as Kinfe-Grinding."},
    {5303, L"Use of a member function of an abstract class."},
};

// Doesn't return null, so the constructor can pass the result on unchecked. A found text and the
// fallback are both string literals, which live as long as the program; the exception can outlast
// this call without the pointer going stale.
const wchar_t* GetText(unsigned int code) {
  // The lookup takes a signed code while exceptions carry an unsigned one, hence the cast; the
  // codes of the table fit both types.
  const wchar_t* text = misc::FindExceptionText(kTexts, static_cast<int>(code));
  // A code from a gap, such as 5004, ends up here. Nothing reports a forgotten entry when the
  // program is built, so a new code needs its line in the table before its message says more than
  // this.
  return text ? text : L"Unknown exception.";
}

}  // namespace

// The text is chosen while the base is being initialized, which works because GetText is a free
// function and needs no member of the unfinished object. The code goes to the base unchanged even
// when its text is the general one, so a handler can still tell the cases apart by number. The
// earlier exception is handed on as it is, and is null unless the caller names one.
krPostException::krPostException(unsigned int code, const misc::krException* earlier)
    : krExceptionOf(code, GetText(code), earlier) {}

}  // namespace post
