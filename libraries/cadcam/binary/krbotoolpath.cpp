/*
 * Writes a toolpath as its units, the tree of passes, slices, sections, fits and moves, and then
 * the markers and reports of the moves. Each level of the tree starts with the count of its
 * children. Markers and reports stand outside the tree and refer back into it, markers by the
 * value of their move and reports by its index, so both rely on the moves keeping the order in
 * which the tree stores them.
 */
#include "cadcam/binary/krbotoolpath.h"

#include "cadcam/binary/krtoolpathcodes.h"

namespace cadcam {

namespace {

using misc::krBOBasicTypes;

// Takes enums alone and gives them a signed 32-bit form, whatever their underlying type is.
template <class Code>
  requires std::is_enum_v<Code>
void WriteCode(krBOBasicTypes& basic, Code code) {
  basic.Write(static_cast<int32_t>(code));
}

// Called while the arguments of WriteAll are made, so a move of no known kind raises before any of
// its own values are written. What came before it is in the stream by then.
krMoveCode GetCode(const krCNCMove& move) {
  switch (move.GetType()) {
    case krMoveType::ThreeAxis:
      return krMoveCode::ThreeAxis;
    case krMoveType::FiveAxis:
      return krMoveCode::FiveAxis;
    case krMoveType::SixAxis:
      return krMoveCode::SixAxis;
    case krMoveType::MarkedFiveAxis:
      return krMoveCode::MarkedFiveAxis;
    default:
      throw krcadcamException(2637);
  }
}

void WriteContact(krBOBasicTypes& basic, const kr5axMove& move) {
  // A move without contact costs a single false. Otherwise true is followed by three coordinates
  // of the point, three of the normal and the id.
  if (!move.HasContactData()) {
    basic.Write(false);
    return;
  }
  const krCNCMove::Point& point = move.GetContactPoint();
  const krCNCMove::Vector& normal = move.GetContactNormal();
  basic.WriteAll(true, point.x, point.y, point.z, normal.x, normal.y, normal.z, move.GetContactId());
}

void WriteMove(krBOBasicTypes& basic, const krCNCMove& move) {
  const krCNCMove::Point& position = move.GetPosition();
  const krCNCMove::Vector& orientation = move.GetToolOrientation();
  basic.WriteAll(static_cast<int32_t>(GetCode(move)), position.x, position.y, position.z,
                 move.GetMoveScalar(), move.GetMoveBoolean(), move.GetMoveFlags(), orientation.x,
                 orientation.y, orientation.z, move.GetMoveValue());
  // The code at the head of the move tells readers which tail to expect here: none, the contact
  // data, or the contact data and then the side angle. The first lambda takes the moves that have
  // no tail.
  VisitWith(move,
            krOverloaded{[](const krCNCMove&) {}, [&](const kr5axMove& own) { WriteContact(basic, own); },
                         [&](const kr6axMove& own) {
                           WriteContact(basic, own);
                           basic.Write(own.GetSideAngle());
                         }});
}

void WriteHelix(krBOBasicTypes& basic, const krTPHelixFit& fit) {
  const geoDef::Helix3d& helix = fit.GetHelix();
  const auto frame = geoDef::GetijkCoordSystem3d(helix.GetCoordSystem());
  // The start move is written in full, with its own code, ahead of the numbers of the helix.
  WriteMove(basic, fit.GetStartMove());
  for (const double value : {helix.GetRadius(), helix.GetRisePerRadian(), helix.GetSweepAngle()})
    basic.Write(value);
  // Twelve numbers describe the frame: the origin and then axes 0, 1 and 2.
  basic.WriteTPoint3d(frame.GetOrigin());
  for (int axis = 0; axis < 3; ++axis) basic.WriteTPoint3d(frame.GetAxis(axis));
  basic.Write(fit.GetDistanceTolerance());
  basic.Write(fit.GetAngleTolerance());
}

void WriteFit(krBOBasicTypes& basic, const krTPSectionFit& fit) {
  // A fit that is no helix is stored as a polyline, that is by its moves alone. A helix stores its
  // moves as well, and its own values come after them.
  const auto* helix = dynamic_cast<const krTPHelixFit*>(&fit);
  WriteCode(basic, helix ? krSectionFitCode::Helix : krSectionFitCode::PolyLine);
  basic.WriteCount(fit.GetMovesCount());
  for (const auto& move : fit) WriteMove(basic, *move);
  if (helix) WriteHelix(basic, *helix);
}

void WriteSectionAttributes(krBOBasicTypes& basic, const krTPGenericAttributes& attributes) {
  basic.Write<uint64_t>(attributes.GetAttributes().size());
  for (const auto& [id, value] : attributes.GetAttributes()) {
    basic.Write(id);
    std::visit(
        [&](const auto& typed) {
          // The size is that of the alternative held, not of the variant, so a double would have 8
          // in front of it.
          basic.Write<uint64_t>(sizeof typed);
          basic.Write(typed);
        },
        value);
  }
}

void WriteSection(krBOBasicTypes& basic, const krTPSection& section) {
  const auto* link = dynamic_cast<const krTPLink*>(&section);
  WriteCode(basic, link ? krSectionCode::Link : krSectionCode::Contour);
  basic.WriteCount(section.GetChildren().size());
  for (const auto& fit : section.GetChildren()) WriteFit(basic, *fit);
  // Stands between the fits and the attributes, and only the Link code tells readers that it is
  // there.
  if (link) basic.Write(link->GetLinkValue());
  WriteSectionAttributes(basic, section);
}

void WritePasses(krBOBasicTypes& basic, const krToolPath& toolPath) {
  // Passes, slices and sections are nested by counts alone; an empty one is a count of 0 with
  // nothing behind it.
  basic.WriteCount(toolPath.GetPassesCount());
  for (const auto& pass : toolPath.GetChildren()) {
    basic.WriteCount(pass->GetChildren().size());
    for (const auto& slice : pass->GetChildren()) {
      basic.WriteCount(slice->GetChildren().size());
      for (const auto& section : slice->GetChildren()) WriteSection(basic, *section);
    }
  }
}

// Points into the groups that WriteMarkers holds, so it is valid as long as they are.
struct MarkerEntry {
  double key;
  const std::vector<krMoveGenericMarker>* markers;  // null: the reader shall pass over this move
};

// Readers go on from the entry before to the next move with the entry's value. Moves between the two that
// have the same value get an entry without markers, so that the markers stay with their move.
std::vector<MarkerEntry> CollectMarkerEntries(const krToolPath& toolPath, const auto& groups) {
  std::vector<MarkerEntry> entries;
  std::vector<double> skipped;
  auto group = groups.begin();
  // Stops after the last group, not after the last move. The groups have to be in the order of the
  // moves, because the walk goes forward once and takes one group after the other.
  for (auto move = toolPath.begin(); group != groups.end(); ++move) {
    const double value = (*move)->GetMoveValue();
    if (move->Get() != group->first.Get()) {
      skipped.push_back(value);
      continue;
    }
    // Take moves with the values 5, 7 and 5, of which the last has markers. The skipped values are
    // 5 and 7, so the entries are 5 without markers and 5 with them. Without the first entry a
    // reader would hang the markers on the first move.
    for (const double key : skipped)
      if (IsSameMoveKey(key, value)) entries.push_back({key, nullptr});
    entries.push_back({value, &group->second});
    // Readers go on from the move just matched, so values before it no longer matter.
    skipped.clear();
    ++group;
  }
  return entries;
}

void WriteMarkers(krBOBasicTypes& basic, const krToolPath& toolPath) {
  const auto groups = toolPath.GetAllGenericMarkers();
  const std::vector<MarkerEntry> entries = CollectMarkerEntries(toolPath, groups);
  const auto isStored = [](const krMoveGenericMarker& marker) { return marker.type != kUnstoredMarker; };
  basic.Write<uint64_t>(entries.size());
  for (const auto& [key, markers] : entries) {
    // Counts by the same test that the loop below uses, so count and content agree. A group with
    // nothing but unstored markers gets 0, which to readers is a move to pass over.
    basic.Write<uint64_t>(markers ? std::count_if(markers->begin(), markers->end(), isStored) : 0);
    basic.Write(key);
    if (!markers) continue;
    for (const krMoveGenericMarker& marker : *markers) {
      if (!isStored(marker)) continue;
      basic.Write(marker.id);
      basic.Write(marker.type);
    }
  }
}

// An absent part costs one false. The parts need no codes because WriteReport puts all twelve in a
// fixed order, which must therefore stay as it is.
template <class Part, class WriteFields>
void WritePart(krBOBasicTypes& basic, const std::optional<Part>& part, WriteFields writeFields) {
  basic.Write(part.has_value());
  if (part) writeFields(*part);
}

void WriteReport(krBOBasicTypes& basic, const krMoveReports& report) {
  const auto writeAll = [&](const auto& values) {
    for (const auto value : values) basic.Write(value);
  };
  const auto writeValue = [&](const auto& part) { basic.Write(part.value); };
  const auto writeValues = [&](const auto& part) { writeAll(part.values); };
  const auto writeFlags = [&](const auto& part) { writeAll(part.flags); };

  WritePart(basic, report.swarf, writeValues);
  WritePart(basic, report.geodesic, writeValues);
  WritePart(basic, report.grinding, writeValue);
  WritePart(basic, report.extrusion, writeValue);
  WritePart(basic, report.engagement, writeValue);
  WritePart(basic, report.drilling, writeFlags);
  WritePart(basic, report.welding, [&](const krMoveWeldingReport& part) {
    basic.Write(part.value);
    // In the file flags 6 and 7 come before 4 and 5. A plain loop from 0 to 7 would swap the two
    // pairs for readers.
    for (const int flag : {0, 1, 2, 3, 6, 7, 4, 5}) basic.Write(part.flags[flag]);
  });
  WritePart(basic, report.adaptiveRough, [&](const auto& part) { basic.Write(part.GetDirection()); });
  WritePart(basic, report.layerTime, [&](const auto& part) { basic.Write(part.flag); });
  WritePart(basic, report.cutterRadiusCompensation, writeValue);
  WritePart(basic, report.threadTapping, writeFlags);
  WritePart(basic, report.additiveFdm, [&](const auto& part) {
    basic.Write(part.value);
    basic.Write(part.flag);
  });
}

void WriteReports(krBOBasicTypes& basic, const krToolPath& toolPath) {
  const krMoveReportsToolPathMapper& mapper = toolPath.GetMoveReportsMapper();
  // Collected first because their number has to precede them.
  std::vector<std::pair<uint32_t, const krMoveReports*>> reports;
  if (!mapper.IsEmpty()) {
    uint32_t index = 0;
    for (const auto& move : toolPath) {
      if (const krMoveReports* report = mapper.FindMoveReport(move)) reports.emplace_back(index, report);
      // Moves without a report are counted too: reports on the first and the fifth move get the
      // indices 0 and 4.
      ++index;
    }
  }
  // With no report to store, this false is the end of the toolpath's record, and no count follows.
  basic.Write(!reports.empty());
  if (reports.empty()) return;
  basic.Write<uint64_t>(reports.size());
  for (const auto& [index, report] : reports) {
    basic.WriteCount(index);
    WriteReport(basic, *report);
  }
}

}  // namespace

void WriteToolPath(krBOBasicTypes& basic, const krToolPath& toolPath) {
  // The moves must precede the markers and reports, which mean nothing to a reader that doesn't
  // have the moves yet.
  basic.Write(static_cast<int32_t>(toolPath.GetUnits()));
  WritePasses(basic, toolPath);
  WriteMarkers(basic, toolPath);
  WriteReports(basic, toolPath);
}

}  // namespace cadcam
