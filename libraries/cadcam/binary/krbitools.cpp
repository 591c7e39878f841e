/*
 * Builds a tool object from its binary record, with the layout chosen by the version of the file.
 * The stream operator at the end reads a code, translates it for old files and looks up a reader
 * in kReaders; that reader takes the fields in turn and hands them to the constructor of a
 * concrete tool. A reader must consume the fields exactly in stored order, unused ones included,
 * because one read too many or too few shifts whatever follows. The Parts object goes through all
 * the readers and gives them the stream, the version and the default units, and repairs of old
 * values are noted in it with AddLostData.
 */
#include "cadcam/binary/krbitools.h"

#include <cmath>

#include "cadcam/binary/krbicadcamtypes.h"
#include "cadcam/binary/krbitoolparts.h"
#include "cadcam/binary/krtoolcodes.h"
#include "cadcam/toolparts/krgenericextrudedtool.h"
#include "cadcam/toolparts/krtoolchecks.h"
#include "cadcam/tools/krbarrelmills.h"
#include "cadcam/tools/krdrills.h"
#include "cadcam/tools/krgenericrevolvedtool.h"
#include "cadcam/tools/krgenerictool.h"
#include "cadcam/tools/krmills.h"
#include "cadcam/tools/kropticdiamondtool.h"
#include "cadcam/tools/krsawingtool.h"
#include "cadcam/tools/krspeedshapetool.h"
#include "cadcam/tools/krwiretool.h"
#include "cadcam/turningtools/krcontourturningsoliddefinition.h"
#include "cadcam/turningtools/krturningtools.h"

namespace cadcam {
namespace {

using Parts = krBIToolParts;
using Tool = misc::krAutoPointer<krTool>;
using Units = krBITools::Units;
using Dimensions = krTypedRevolvedTool::Dimensions;
using CornerType = krCornerRadiusType;

// C++ doesn't fix the order in which function arguments are evaluated, so at most one argument of
// a call may read from the stream. The readers put the other values into locals first. Braced
// lists are different: they are evaluated from left to right, so several reads may stand in one.
template <class Concrete, class... Arguments>
Tool Make(const Arguments&... arguments) {
  return misc::MakeAutoPointer<Concrete>(arguments...);
}

double ReadDouble(Parts& in) {
  return in.Read<double>();
}
CornerType ReadCornerType(Parts& in) {
  return in.ReadEnumeration<CornerType>();
}

// Tools that are given by a few dimensions

Dimensions ReadDimensions(Parts& in, Units units) {
  // Expects the units to be read already. The order is diameter, flute length, shoulder length,
  // arbor, holder, shoulder, and the declarations below keep it, since the declarators of one
  // statement are evaluated in turn.
  const uint32_t version = in.GetVersion();
  const double diameter = ReadDouble(in), fluteLength = ReadDouble(in), shoulderLength = ReadDouble(in);
  // Old files describe arbor and holder by width and height only. The height of the arbor includes
  // the shoulder length, which is taken off: a height of 50 with a shoulder length of 30 gives an
  // arbor 20 high. The holder passes 0 and keeps its full height.
  const auto readCylinder = [&](auto create, double below) {
    const double width = ReadDouble(in), height = ReadDouble(in);
    return create(width, height - below, in.GetDefaultUnits());
  };
  // Arbor and holder changed their format one version apart. A file of version 22 therefore has a
  // cylinder of two numbers for the arbor, followed by a complete holder.
  const krArborDefinition arbor =
      version > 22 ? in.ReadArbor() : readCylinder(CreateCylindricalArbor, shoulderLength);
  const krHolderDefinition holder = version > 21 ? in.ReadHolder() : readCylinder(CreateCylindricalHolder, 0);
  // Before version 130 there is no shoulder in the stream, so one is made from the diameter and
  // flute length and nothing is consumed.
  krShoulderDefinitionExtender shoulder =
      version >= 130 ? in.ReadShoulder() : krShoulderDefinitionExtender(diameter, fluteLength, units);
  // Version 130 is the only one whose stored shoulder needs this; the ones constructed above for
  // older files pass through it as well.
  if (version < 131) shoulder.ChangeUnits(units, true);  // stored without units
  return {units, diameter, fluteLength, shoulderLength, holder, arbor, shoulder};
}

// For tools whose shoulder was stored wrongly once: their constructors work it out.
Dimensions ReadDimensionsForOwnShoulder(Parts& in, Units units) {
  // The shoulder has to be read even where it is thrown away, or the stream would stand in the
  // middle of the tool. A file of version 140 has its shoulder read and dropped, one of version
  // 154 keeps it.
  Dimensions dimensions = ReadDimensions(in, units);
  if (in.GetVersion() < 154) dimensions.shoulder.reset();
  return dimensions;
}

// For tools that have nothing but units and dimensions. The units are an argument of
// ReadDimensions and so are read before its body starts.
template <class Concrete>
Tool ReadPlain(Parts& in) {
  return Make<Concrete>(ReadDimensions(in, in.ReadUnits()));
}

// One further value, in front of the dimensions.
template <class Concrete>
Tool ReadWithValue(Parts& in) {
  const Units units = in.ReadUnits();
  // Has to be a local: as an argument next to ReadDimensions it could be read after the
  // dimensions, although it is stored in front of them.
  const double value = ReadDouble(in);
  return Make<Concrete>(ReadDimensions(in, units), value);
}

// The file has the radius before the angle, while Taper takes the angle first. That is why both go
// through locals instead of being read inside the braces.
krTaperedTool::Taper ReadTaper(Parts& in) {
  const double cornerRadius = ReadDouble(in), angle = ReadDouble(in);
  return {angle, cornerRadius, ReadCornerType(in)};
}

Tool ReadReamer(Parts& in) {
  const Dimensions dimensions = ReadDimensions(in, in.ReadUnits());
  // Here the additional value follows the dimensions, so ReadWithValue doesn't fit. Where
  // IsFrom(823) fails, nothing is read and the value is 0.
  return Make<krReamer>(dimensions, in.IsFrom(823) ? ReadDouble(in) : 0);
}

Tool ReadFaceMill(Parts& in) {
  const Units units = in.ReadUnits();
  // The outside diameter is stored between radius and angle, which rules out ReadTaper.
  const double cornerRadius = ReadDouble(in), outsideDiameter = ReadDouble(in), angle = ReadDouble(in);
  const krTaperedTool::Taper taper{angle, cornerRadius, ReadCornerType(in)};
  return Make<krFaceMill>(ReadDimensions(in, units), taper, outsideDiameter);
}

Tool ReadChamferMill(Parts& in) {
  const Units units = in.ReadUnits();
  const double cornerRadius = ReadDouble(in);
  // The corner type comes before the angle here, the reverse of what ReadTaper expects.
  const CornerType type = ReadCornerType(in);
  const krTaperedTool::Taper taper{ReadDouble(in), cornerRadius, type};
  const double outsideDiameter = ReadDouble(in);
  return Make<krChamferMill>(ReadDimensionsForOwnShoulder(in, units), taper, outsideDiameter);
}

Tool ReadDoveMill(Parts& in) {
  const Units units = in.ReadUnits();
  const auto taper = ReadTaper(in);
  return Make<krDoveMill>(ReadDimensionsForOwnShoulder(in, units), taper);
}

Tool ReadBoreBar(Parts& in) {
  const Units units = in.ReadUnits();
  const auto taper = ReadTaper(in);
  return Make<krBoreBar>(ReadDimensions(in, units), taper);
}

Tool ReadTaperMill(Parts& in) {
  const Units units = in.ReadUnits();
  const auto taper = ReadTaper(in);
  Dimensions dimensions = ReadDimensionsForOwnShoulder(in, units);
  // A corner radius of 3 with a diameter of 5 can't go together, so the diameter becomes 6 and the
  // change is noted as lost data. Differences within kLengthSlack are left alone. The shoulder
  // made from the smaller diameter does no harm, since versions below 154 have already lost it at
  // this point.
  if (in.GetVersion() < 33 && dimensions.diameter < 2 * taper.cornerRadius - kLengthSlack) {
    dimensions.diameter = 2 * taper.cornerRadius;
    in.AddLostData(4);
  }
  return Make<krTaperMill>(dimensions, taper);
}

Tool ReadCSink(Parts& in) {
  const Units units = in.ReadUnits();
  krCSink::Shape shape{};
  shape.cornerRadius = ReadDouble(in);
  shape.cornerRadiusType = ReadCornerType(in);
  shape.tipAngle = ReadDouble(in);
  // If the value isn't in the file, bottomDiameter keeps what the initialization of shape gave it.
  if (in.IsFrom(2207)) shape.bottomDiameter = ReadDouble(in);
  return Make<krCSink>(ReadDimensions(in, units), shape);
}

// Right-hand and left-hand taps share this layout and differ only in the class that is
// constructed.
template <class Tap>
Tool ReadTap(Parts& in) {
  const Units units = in.ReadUnits();
  krTap::Shape shape{};
  shape.cornerRadius = ReadDouble(in);
  shape.cornerRadiusType = ReadCornerType(in);
  shape.tipAngle = ReadDouble(in);
  shape.threadsNumber = in.Read<int32_t>();
  return Make<Tap>(ReadDimensions(in, units), shape);
}

Tool ReadSlotMill(Parts& in) {
  const Units units = in.ReadUnits();
  // Files with a single radius use it for both corners: a radius of 2 without a second value gives
  // 2 and 2. The second radius, if stored, directly follows the first and precedes the corner
  // type.
  const double radius = ReadDouble(in), upperRadius = in.IsFrom(2119) ? ReadDouble(in) : radius;
  const krSlotMill::Corners corners{radius, upperRadius, ReadCornerType(in)};
  Dimensions dimensions = ReadDimensions(in, units);
  // The stored shoulder is dropped up to version 551, far later than the limit of 154 in
  // ReadDimensionsForOwnShoulder, so that function can't be used here.
  if (in.GetVersion() < 552) dimensions.shoulder.reset();
  return Make<krSlotMill>(dimensions, corners);
}

Tool ReadConvexTipMill(Parts& in) {
  const Units units = in.ReadUnits();
  const double cornerRadius = ReadDouble(in), convexTipRadius = ReadDouble(in);
  // The third value is 0 for files before version 287, and nothing is read for it.
  const krConvexTipMill::Shape shape{cornerRadius, convexTipRadius,
                                     in.GetVersion() >= 287 ? ReadDouble(in) : 0};
  return Make<krConvexTipMill>(ReadDimensions(in, units), shape);
}

Tool ReadCtrDrill(Parts& in) {
  const Units units = in.ReadUnits();
  const double tipAngle = ReadDouble(in), shoulderAngle = ReadDouble(in);
  krCtrDrill::Shape shape{tipAngle, shoulderAngle};
  // The two optional values came with different versions, so a file may have the diameter without
  // the length. What is missing keeps the value that Shape starts with.
  if (in.IsFrom(729)) shape.tipDiameter = ReadDouble(in);
  if (in.IsFrom(832)) shape.tipLength = ReadDouble(in);
  return Make<krCtrDrill>(ReadDimensions(in, units), shape);
}

// Old files may lack the diameter of the neck or have one that the shank doesn't go with.
void RepairLolMill(Parts& in, Dimensions& dimensions, double& neck) {
  // The shoulder must be present, as it is dereferenced unchecked. ReadLolMill therefore calls
  // this before it drops the shoulder of old files.
  auto& shoulder = *dimensions.shoulder;
  // Take a neck of 0, a shoulder diameter of 6, a diameter of 10 and a flute length of 3. The
  // shoulder stays, as it is wider than the neck; the flute length grows to the ball radius of 5,
  // and the base of the shoulder to at least 5. The neck then becomes 6 further down. A neck of 8
  // would instead widen the shoulder to 8. If neck and shoulder agree within kSlack, the flute
  // length isn't examined at all.
  if (std::abs(neck - shoulder.GetShoulderDiameter()) > kSlack) {
    if (neck > shoulder.GetShoulderDiameter()) {
      shoulder.SetShoulderDiameter(neck);
      in.AddLostData(19);
    }
    const double ballRadius = dimensions.diameter / 2;
    if (ballRadius > dimensions.fluteLength + kSlack) {
      dimensions.fluteLength = ballRadius;
      shoulder.SetShoulderBaseLength(std::max(shoulder.GetShoulderBaseLength(), ballRadius));
      in.AddLostData(20);
    }
  }
  // Runs after the comparison above, which still needs to see the missing neck as 0.
  if (std::abs(neck) <= kSlack) {
    neck = shoulder.GetShoulderDiameter();
    in.AddLostData(21);
  }
}

Tool ReadLolMill(Parts& in) {
  const Units units = in.ReadUnits();
  const uint32_t version = in.GetVersion();
  double neck = version >= 155 ? ReadDouble(in) : 0;
  Dimensions dimensions = ReadDimensions(in, units);
  // The neck isn't stored before version 155, so it is taken from a temporary mill that is
  // constructed without a shoulder. The copy leaves the shoulder in dimensions, where
  // RepairLolMill needs it.
  if (version < 155) {
    Dimensions plain = dimensions;
    plain.shoulder.reset();
    neck = krLolMill(plain).GetOutsideDiameter();
  }
  if (version < 302) RepairLolMill(in, dimensions, neck);
  // Must come after the repair. For these versions only the repaired flute length and neck reach
  // the tool, while the changes to the shoulder go with it.
  if (version < 154) dimensions.shoulder.reset();
  return Make<krLolMill>(dimensions, neck);
}

Tool ReadThreadTap(Parts& in) {
  // Where IsFrom(2213) fails, the record ends with the code: the tool is a default one and not
  // even units are read.
  return in.IsFrom(2213) ? ReadWithValue<krThreadTapTool>(in) : Make<krThreadTapTool>();
}

Tool ReadPotGrinder(Parts& in) {
  if (!in.IsFrom(2195)) return Make<krPotGrinderTool>();
  const Units units = in.ReadUnits();
  const krPotGrinderTool::Cup cup{ReadDouble(in), ReadDouble(in), ReadDouble(in), ReadDouble(in)};
  return Make<krPotGrinderTool>(ReadDimensions(in, units), cup);
}

// Barrel mills

Tool ReadBarrelMill(Parts& in) {
  const Units units = in.ReadUnits();
  const krBarrelMill::Shape shape{ReadDouble(in), ReadDouble(in), ReadDouble(in)};
  // Versions 741 to 753 stored seven more values here. They are read with their exact types and
  // discarded so that the dimensions are found where they start.
  if (in.GetVersion() >= 741 && in.GetVersion() <= 753) {
    ReadDouble(in);
    for (int i = 0; i < 3; ++i) in.Read<int32_t>();
    ReadDouble(in);
    in.Read<int32_t>();
    ReadDouble(in);
  }
  return Make<krBarrelMill>(ReadDimensionsForOwnShoulder(in, units), shape);
}

Tool ReadBarrelLensMill(Parts& in) {
  const Units units = in.ReadUnits();
  // Stored in the opposite order to the one in which the constructor takes them.
  const double convexTipRadius = ReadDouble(in), cornerRadius = ReadDouble(in);
  return Make<krBarrelLensMill>(ReadDimensions(in, units), cornerRadius, convexTipRadius);
}

Tool ReadBarrelTangentMill(Parts& in) {
  const Units units = in.ReadUnits();
  const double upperDiameter = ReadDouble(in);
  const krBarrelTangentMill::Shape shape{ReadDouble(in), ReadDouble(in)};
  Dimensions dimensions = ReadDimensions(in, units);
  // The diameter within the dimensions is read but gives way to the upper diameter that was stored
  // in front. The shoulder was read or made before this and isn't adapted.
  dimensions.diameter = upperDiameter;
  return Make<krBarrelTangentMill>(dimensions, shape);
}

Tool ReadBarrelTangentMillConicalShaft(Parts& in) {
  const Units units = in.ReadUnits();
  const krBarrelTangentMillConicalShaft::Shape shape{ReadDouble(in), ReadDouble(in), ReadDouble(in),
                                                     ReadDouble(in)};
  return Make<krBarrelTangentMillConicalShaft>(ReadDimensions(in, units), shape);
}

Tool ReadBarrelTaperMill(Parts& in) {
  if (!in.IsFrom(1119)) return Make<krBarrelTaperMill>();
  const Units units = in.ReadUnits();
  // The fifth value is 0 where IsFrom(2031) fails. As the braces are evaluated from left to right,
  // it is read last, just before the dimensions.
  const krBarrelTaperMill::Shape shape{ReadDouble(in), ReadDouble(in), ReadDouble(in), ReadDouble(in),
                                       in.IsFrom(2031) ? ReadDouble(in) : 0};
  return Make<krBarrelTaperMill>(ReadDimensions(in, units), shape);
}

Tool ReadBarrelBarrSecMill(Parts& in) {
  if (!in.IsFrom(2085)) return Make<krBarrelBarrSecMill>();
  const Units units = in.ReadUnits();
  const krBarrelBarrSecMill::Shape shape{ReadDouble(in), ReadDouble(in), ReadDouble(in), ReadDouble(in),
                                         ReadDouble(in)};
  return Make<krBarrelBarrSecMill>(ReadDimensions(in, units), shape);
}

Tool ReadBarrelDProfMill(Parts& in) {
  if (!in.IsFrom(2085)) return Make<krBarrelDProfMill>();
  const Units units = in.ReadUnits();
  krBarrelDProfMill::Shape shape{ReadDouble(in), ReadDouble(in), ReadDouble(in)};
  // These three values were added together, so they are either all read or all left as Shape
  // initializes them.
  if (in.IsFrom(2196)) {
    shape.maximumDiameter = ReadDouble(in);
    shape.lowerProfileCenterDiameter = ReadDouble(in);
    shape.profileFlag = in.Read<bool>();
  }
  return Make<krBarrelDProfMill>(ReadDimensions(in, units), shape);
}

// Whatever units the definition is marked with, its value is in those of the tool.
template <class Definition>
Definition ReadProfileDefinition(Parts& in, Units units) {
  // Read only to get past it.
  in.ReadUnits();
  const uint32_t type = in.Read<uint32_t>();
  return Definition(type, ReadDouble(in), units);
}

Tool ReadBarrelAdvancedMill(Parts& in) {
  using Mill = krBarrelAdvancedMill;
  const Units units = in.ReadUnits();
  Mill::Shape shape{ReadDouble(in), ReadDouble(in)};
  // Reference and upper diameter and the distances follow from the definitions.
  for (int i = 0; i < 2; ++i) ReadDouble(in);
  shape.cornerRadiusType = ReadCornerType(in);
  // The corner type separates the two skipped pairs, so the four values can't be skipped in one
  // loop.
  for (int i = 0; i < 2; ++i) ReadDouble(in);
  shape.fluteHeight = ReadProfileDefinition<Mill::FluteHeightDefinition>(in, units);
  shape.axialPosition = ReadProfileDefinition<Mill::AxialPositionDefinition>(in, units);
  shape.radialPosition = ReadProfileDefinition<Mill::RadialPositionDefinition>(in, units);
  return Make<Mill>(ReadDimensions(in, units), shape);
}

// Turning tools

struct InsertBlock {
  double thickness;
  krHolderDefinition holder;
};

// What all inserts have in front of their own values.
InsertBlock ReadInsertBlock(Parts& in, krInsertType type) {
  // Leaves the stream at the first value of the particular insert. In version 700, a diamond has
  // units, thickness, a number, a byte, two integers, the holder and one more number; in version
  // 800 only thickness, holder and that last number remain.
  const uint32_t version = in.GetVersion();
  if (version < 747) in.ReadUnits();
  const double thickness = ReadDouble(in);
  if (version <= 716) {
    ReadDouble(in);
    in.Read<uint8_t>();
    for (int i = 0; i < 2; ++i) in.Read<int32_t>();
  }
  const krHolderDefinition holder =
      in.IsFrom(648) ? in.ReadHolder()
                     : krTurningSolidDefinition::CreateDefaultHolder(type, in.GetDefaultUnits());
  // Groove inserts never had this number, so reading it for them would swallow the start of their
  // own values.
  if (version < 916 && type != krInsertType::Groove) ReadDouble(in);
  return {thickness, holder};
}

krInscribedInsert ReadInscribedInsert(Parts& in, double thickness) {
  return {thickness, ReadDouble(in), ReadDouble(in)};
}

template <class Concrete, krInsertType kType>
Tool ReadInscribedTool(Parts& in) {
  // Triangles were stored earlier than the other shapes, hence the two limits. A file below the
  // limit has nothing after the code, and the tool is constructed from the default units alone.
  if (!in.IsFrom(kType == krInsertType::Triangle ? 595 : 601)) return Make<Concrete>(in.GetDefaultUnits());
  const auto [thickness, holder] = ReadInsertBlock(in, kType);
  return Make<Concrete>(holder, ReadInscribedInsert(in, thickness));
}

Tool ReadDiamondTool(Parts& in) {
  if (!in.IsFrom(601)) return Make<krDiamondTurningTool>(in.GetDefaultUnits());
  const auto [thickness, holder] = ReadInsertBlock(in, krInsertType::Diamond);
  const krInscribedInsert insert = ReadInscribedInsert(in, thickness);
  // The insert is read in a statement of its own because one more number follows it.
  return Make<krDiamondTurningTool>(holder, insert, ReadDouble(in));
}

Tool ReadParallelogramTool(Parts& in) {
  if (!in.IsFrom(601)) return Make<krParallelogramTurningTool>(in.GetDefaultUnits());
  const auto [thickness, holder] = ReadInsertBlock(in, krInsertType::Parallelogram);
  const krParallelogramTurningTool::Insert insert{thickness, ReadDouble(in), ReadDouble(in), ReadDouble(in),
                                                  ReadDouble(in)};
  return Make<krParallelogramTurningTool>(holder, insert);
}

Tool ReadRoundTool(Parts& in) {
  if (!in.IsFrom(601)) return Make<krRoundTurningTool>(in.GetDefaultUnits());
  const auto [thickness, holder] = ReadInsertBlock(in, krInsertType::Round);
  return Make<krRoundTurningTool>(holder, thickness, ReadDouble(in));
}

Tool ReadGrooveTool(Parts& in) {
  if (!in.IsFrom(601)) return Make<krGrooveTurningTool>(in.GetDefaultUnits());
  const auto [thickness, holder] = ReadInsertBlock(in, krInsertType::Groove);
  // The groove type comes before the six numbers; the braces guarantee that order.
  const krGrooveTurningTool::Insert insert{thickness,      in.ReadEnumeration<krGrooveType>(),
                                           ReadDouble(in), ReadDouble(in),
                                           ReadDouble(in), ReadDouble(in),
                                           ReadDouble(in), ReadDouble(in)};
  return Make<krGrooveTurningTool>(holder, insert);
}

Tool ReadContourTurningTool(Parts& in) {
  if (!in.IsFrom(915)) return Make<krContourTurningTool>(in.GetDefaultUnits());
  // This tool has no insert block: the contour comes first, then the thickness and, where
  // IsFrom(919) holds, the holder. Otherwise the holder is made from the default solid for contour
  // turning.
  kr2dContour<double> contour;
  in.GetHelper() >> contour;
  const double thickness = ReadDouble(in);
  const krHolderDefinition holder =
      in.IsFrom(919) ? in.ReadHolder()
                     : krHolderDefinition(krContourTurningSolidDefinition(in.GetDefaultUnits()));
  return Make<krContourTurningTool>(holder, contour, thickness);
}

// Tools made of parts

krGenericRevolvedTool::Parts ReadPartList(Parts& in) {
  // The number of parts comes first, and the parts keep their stored order, on which
  // MakeRevolvedTool relies.
  krGenericRevolvedTool::Parts parts;
  for (uint64_t count = in.GetHelper().GetBasicTypes().ReadSize(); count > 0; --count) {
    parts.push_back(in.ReadAnyPart());
  }
  return parts;
}

misc::krstring ReadText(Parts& in) {
  misc::krstring text;
  in.GetHelper().GetBasicTypes().Read(text);
  return text;
}

// Arbor and holder that a host asks for by name are the last parts, if there are both. Those of a list that
// was put together otherwise may have profiles that the tool takes as parts alone.
misc::krAutoPointer<krGenericRevolvedTool> MakeRevolvedTool(const krGenericRevolvedTool::Parts& parts,
                                                            Units units) {
  // The size is checked first because parts.end()[-2] needs two elements. With cutting part, arbor
  // and holder, the last two are passed by name and the list keeps one part. With the holder
  // before the arbor the casts fail, and the whole list is passed on as it is.
  if (parts.size() >= 2) {
    const auto* arbor = dynamic_cast<const krArborDefinition*>(parts.end()[-2].Get());
    const auto* holder = dynamic_cast<const krHolderDefinition*>(parts.back().Get());
    if (arbor && holder) {
      try {
        return misc::MakeAutoPointer<krGenericRevolvedTool>(
            *holder, *arbor, krGenericRevolvedTool::Parts(parts.begin(), parts.end() - 2), units);
      } catch (const krcadcamException&) {
      }
    }
  }
  return misc::MakeAutoPointer<krGenericRevolvedTool>(parts, units);
}

Tool ReadGenericRevolvedTool(Parts& in) {
  const Units units = in.ReadUnits();
  const uint32_t version = in.GetVersion();
  // Before version 260 there is no list but exactly four parts: cutting, non-cutting, arbor,
  // holder.
  if (version < 260) {
    const auto cuttingPart = in.ReadPart<krCuttingPartDefinition>();
    const auto nonCuttingPart = in.ReadPart<krNonCuttingPartDefinition>();
    // Kept in a local so that the arbor is read before the holder, which is read among the
    // arguments.
    const krArborDefinition arbor = in.ReadArbor();
    return Make<krGenericRevolvedTool>(in.ReadHolder(), arbor, nonCuttingPart, cuttingPart, units);
  }
  const auto parts = ReadPartList(in);
  misc::krAutoPointer<krGenericRevolvedTool> tool;
  // From 260 to 2065 arbor and holder follow the list separately; from 2066 on they are elements
  // of it and have to be picked out.
  if (version < 2066) {
    const krArborDefinition arbor = in.ReadArbor();
    tool = misc::MakeAutoPointer<krGenericRevolvedTool>(in.ReadHolder(), arbor, parts, units);
  } else {
    tool = MakeRevolvedTool(parts, units);
  }
  // The name is stored behind all parts, so it can only be set once the tool exists. This is why
  // the pointer has the concrete type until the return.
  if (version >= 1031) tool->SetName(ReadText(in));
  return tool;
}

constexpr wchar_t kReaderName[] = L"cadcam::krBITools::operator >>";

template <class Part>
krGenericTool::PlacedParts<Part> PlaceAtOrigin(const Part& part) {
  return {{misc::MakeAutoPointer<Part>(part), misc::MakeAutoPointer<krGenericTool::Matrix>()}};
}

Tool ReadGenericExtrudedTool(Parts& in) {
  const Units units = in.ReadUnits();
  const auto cuttingPart = in.ReadPart<krCuttingPartDefinition>();
  // Version 921 alone yields a krGenericTool for this code, since it stores arbor and holder side
  // by side, which krGenericExtrudedTool has no place for. Don't infer the class of the result
  // from the code.
  if (in.GetVersion() == 921) {
    const auto arbors = PlaceAtOrigin(in.ReadArbor());
    return Make<krGenericTool>(PlaceAtOrigin(in.ReadHolder()), arbors,
                               krGenericTool::PlacedParts<krNonCuttingPartDefinition>(),
                               PlaceAtOrigin(cuttingPart), units);
  }
  // Only versions 745 to 899 store an arbor here. Others get one constructed from the units, and
  // nothing is read for it.
  const bool hasArbor = in.GetVersion() >= 745 && in.GetVersion() < 900;
  const krArborDefinition arbor = hasArbor ? in.ReadArbor() : krArborDefinition(units);
  krHolderDefinition holder = in.ReadHolder();
  // An initialized bounding box is the sign that a part has a shape. The tool takes a holder but
  // no arbor: an arbor alone becomes the holder, and if both have shapes the file is rejected
  // rather than one of them dropped.
  if (arbor.GetSolidDefinition().GetBoundingBox().IsInitialized()) {
    if (holder.GetSolidDefinition().GetBoundingBox().IsInitialized()) {
      throw misc::krException(
          0, std::wstring(
                 L"Experimental support for krGenericExtrudedTool with arbors and holders was removed ") +
                 kReaderName);
    }
    holder = krHolderDefinition(arbor.GetSolidDefinition());
  }
  return Make<krGenericExtrudedTool>(cuttingPart, holder, units);
}

template <class Part, class ReadOne>
krGenericTool::PlacedParts<Part> ReadPlacedParts(Parts& in, uint64_t count, ReadOne readOne) {
  krGenericTool::PlacedParts<Part> parts;
  for (; count > 0; --count) {
    // The part is followed by its own 4 by 4 matrix, stored row by row. The way to read a part is
    // passed in because arbors and holders have functions of their own in Parts.
    const auto part = misc::MakeAutoPointer<Part>(readOne());
    const auto placement = misc::MakeAutoPointer<krGenericTool::Matrix>();
    for (int row = 0; row < 4; ++row) {
      for (int column = 0; column < 4; ++column) (*placement)(row, column) = ReadDouble(in);
    }
    parts.emplace_back(part, placement);
  }
  return parts;
}

Tool ReadGenericTool(Parts& in) {
  const Units units = in.ReadUnits();
  uint64_t counts[4];
  // All four counts precede the first part, so they must be read together. Their order is arbors,
  // holders, cutting, non-cutting, which isn't the order of the constructor's arguments below.
  for (uint64_t& count : counts) count = in.GetHelper().GetBasicTypes().ReadSize();
  const auto arbors = ReadPlacedParts<krArborDefinition>(in, counts[0], [&] { return in.ReadArbor(); });
  const auto holders = ReadPlacedParts<krHolderDefinition>(in, counts[1], [&] { return in.ReadHolder(); });
  const auto cuttingParts = ReadPlacedParts<krCuttingPartDefinition>(
      in, counts[2], [&] { return in.ReadPart<krCuttingPartDefinition>(); });
  const auto nonCuttingParts = ReadPlacedParts<krNonCuttingPartDefinition>(
      in, counts[3], [&] { return in.ReadPart<krNonCuttingPartDefinition>(); });
  return Make<krGenericTool>(holders, arbors, nonCuttingParts, cuttingParts, units);
}

// Saws, wires and special tools

Tool ReadGenericSawingTool(Parts& in) {
  // The version is checked before the units are read, as older files have neither.
  if (in.GetVersion() < 424) return Make<krGenericSawingTool>();
  const Units units = in.ReadUnits();
  const double thickness = ReadDouble(in);
  return Make<krGenericSawingTool>(in.ReadHolder(), thickness, units);
}

Tool ReadChainSawTool(Parts& in) {
  // For the chain saw the units are present in files before version 423 too, so they are read
  // ahead of the check.
  const Units units = in.ReadUnits();
  if (in.GetVersion() < 423) return Make<krChainSawTool>();
  const krChainSawTool::Blade blade{ReadDouble(in), in.Read<uint32_t>(), in.Read<uint32_t>(), ReadDouble(in),
                                    ReadDouble(in), ReadDouble(in),      ReadDouble(in),      ReadDouble(in)};
  return Make<krChainSawTool>(in.ReadHolder(), blade, units);
}

Tool ReadWireTool(Parts& in) {
  const Units units = in.ReadUnits();
  const auto readLength = [&]() -> double {
    // Lengths were single precision before version 1026; reading the wrong width would also
    // misplace the second length and the flag.
    return in.GetVersion() >= 1026 ? ReadDouble(in) : in.Read<float>();
  };
  const double diameter = readLength(), length = readLength();
  return Make<krWireTool>(diameter, length, units, in.IsFrom(599) ? in.Read<bool>() : true);
}

Tool ReadOpticDiamondTool(Parts& in) {
  if (!in.IsFrom(877)) return Make<krOpticDiamondTool>();
  const Units units = in.ReadUnits();
  const krOpticDiamondTool::Shape shape{
      ReadDouble(in), ReadDouble(in), in.ReadEnumeration<krOpticDiamondTool::ClearanceType>(),
      ReadDouble(in), ReadDouble(in), in.ReadEnumeration<krOpticDiamondTool::RadiusType>(),
      ReadDouble(in), ReadDouble(in), ReadDouble(in)};
  // Holder first and arbor second, the reverse of the generic revolved tool. The local fixes that
  // order.
  const krHolderDefinition holder = in.ReadHolder();
  return Make<krOpticDiamondTool>(holder, in.ReadArbor(), shape, units);
}

Tool ReadSpeedShapeTool(Parts& in) {
  if (!in.IsFrom(877)) return Make<krSpeedShapeTool>();
  const Units units = in.ReadUnits();
  // Files before version 1073 lack the eighth value and get 2.2 without a read.
  const krSpeedShapeTool::Shape shape{
      ReadDouble(in), ReadDouble(in), ReadDouble(in), ReadDouble(in),
      ReadDouble(in), ReadDouble(in), ReadDouble(in), in.GetVersion() >= 1073 ? ReadDouble(in) : 2.2};
  const krHolderDefinition holder = in.ReadHolder();
  return Make<krSpeedShapeTool>(holder, in.ReadArbor(), shape, units);
}

using Reader = Tool (*)(Parts&);

// Searched from the front for the code of the file. The order has no meaning, as no code occurs
// twice, but a new tool can't be read until it has an entry here.
constexpr std::pair<krToolCode, Reader> kReaders[] = {
    {krToolCode::CtrDrill, ReadCtrDrill},
    {krToolCode::SpotDrill, ReadWithValue<krSpotDrill>},
    {krToolCode::Drill, ReadWithValue<krDrill>},
    {krToolCode::TapRH, ReadTap<krTapRH>},
    {krToolCode::TapLH, ReadTap<krTapLH>},
    {krToolCode::Reamer, ReadReamer},
    {krToolCode::BoreBar, ReadBoreBar},
    {krToolCode::CntrBore, ReadPlain<krCntrBore>},
    {krToolCode::CSink, ReadCSink},
    {krToolCode::EndMill, ReadPlain<krEndMill>},
    {krToolCode::SpherMill, ReadPlain<krSpherMill>},
    {krToolCode::ChamferMill, ReadChamferMill},
    {krToolCode::FaceMill, ReadFaceMill},
    {krToolCode::SlotMill, ReadSlotMill},
    {krToolCode::RadMill, ReadWithValue<krRadMill>},
    {krToolCode::DoveMill, ReadDoveMill},
    {krToolCode::TaperMill, ReadTaperMill},
    {krToolCode::LolMill, ReadLolMill},
    {krToolCode::BullMill, ReadWithValue<krBullMill>},
    {krToolCode::BarrelMill, ReadBarrelMill},
    {krToolCode::ConvexTipMill, ReadConvexTipMill},
    {krToolCode::TriangleTurning, ReadInscribedTool<krTriangleTurningTool, krInsertType::Triangle>},
    {krToolCode::DiamondTurning, ReadDiamondTool},
    {krToolCode::ParallelogramTurning, ReadParallelogramTool},
    {krToolCode::SquareTurning, ReadInscribedTool<krSquareTurningTool, krInsertType::Square>},
    {krToolCode::PentagonalTurning, ReadInscribedTool<krPentagonalTurningTool, krInsertType::Pentagonal>},
    {krToolCode::RoundTurning, ReadRoundTool},
    {krToolCode::OctagonalTurning, ReadInscribedTool<krOctagonalTurningTool, krInsertType::Octagonal>},
    {krToolCode::HexagonalTurning, ReadInscribedTool<krHexagonalTurningTool, krInsertType::Hexagonal>},
    {krToolCode::GenericRevolved, ReadGenericRevolvedTool},
    {krToolCode::GrooveTurning, ReadGrooveTool},
    {krToolCode::GenericExtruded, ReadGenericExtrudedTool},
    {krToolCode::Wire, ReadWireTool},
    {krToolCode::GenericSawing, ReadGenericSawingTool},
    {krToolCode::ChainSaw, ReadChainSawTool},
    {krToolCode::Generic, ReadGenericTool},
    {krToolCode::BarrelAdvancedMill, ReadBarrelAdvancedMill},
    {krToolCode::OpticDiamond, ReadOpticDiamondTool},
    {krToolCode::SpeedShape, ReadSpeedShapeTool},
    {krToolCode::ContourTurning, ReadContourTurningTool},
    {krToolCode::BarrelTangentMill, ReadBarrelTangentMill},
    {krToolCode::BarrelLensMill, ReadBarrelLensMill},
    {krToolCode::BarrelTaperMill, ReadBarrelTaperMill},
    {krToolCode::BarrelBarrSecMill, ReadBarrelBarrSecMill},
    {krToolCode::BarrelDProfMill, ReadBarrelDProfMill},
    {krToolCode::PotGrinder, ReadPotGrinder},
    {krToolCode::ThreadTap, ReadThreadTap},
    {krToolCode::BarrelTangentMillConicalShaft, ReadBarrelTangentMillConicalShaft},
};

// The codes of today for those of old files; 0 names no tool.
constexpr uint8_t kCodesOfOldFiles[] = {7,  19, 12, 8,  9,  1,  16, 3,  10, 13, 18, 15, 6,  14, 11,
                                        2,  17, 5,  4,  40, 20, 21, 30, 41, 42, 43, 22, 23, 24, 25,
                                        26, 27, 28, 29, 31, 46, 50, 51, 52, 53, 54, 55, 0,  57};
// Counts only in files with the old codes and is compared before they are translated.
constexpr uint32_t kNoTool = 9999;

}  // namespace

krBITools::krBITools(misc::krBinInputStream& stream, const krBinaryFormat& format,
                     std::vector<misc::krBILostData>& lostData)
    : helper_(stream, format), lostData_(lostData) {
  // Runs once per object, before a tool can be read.
  krBICadcamTypes2::CheckVersion(format.version);
}

krBITools& krBITools::operator>>(misc::krAutoPointer<krTool>& tool) {
  Parts parts(helper_, defaultUnits_, lostData_);
  uint32_t code = parts.Read<uint32_t>();
  // Old codes are positions in kCodesOfOldFiles: 0 becomes 7 and 3 becomes 8. Code 42 and those
  // from 44 on become 0, which ends in the exception below. The test for kNoTool has to come
  // first, or 9999 would end there too; it leaves the caller's pointer as it was.
  if (!parts.IsFrom(698)) {
    if (code == kNoTool) return *this;
    code = code < std::size(kCodesOfOldFiles) ? kCodesOfOldFiles[code] : 0;
  }
  for (const auto& [kind, read] : kReaders) {
    if (kind != krToolCode{code}) continue;
    // Assigned only after the reader has returned, so the caller's tool is unchanged if reading
    // throws.
    tool = read(parts);
    return *this;
  }
  throw krcadcamException(2339);
}

}  // namespace cadcam
