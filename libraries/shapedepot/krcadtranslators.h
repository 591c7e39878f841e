// Read and write CAD files: STEP, IGES and DXF.
//
// Readers append what they find to surfaces, curves and points. Streams hold the text of a file.
#pragma once

#include <istream>

#include "mathdef/krunits.h"
#include "nurbs/curves/krcurvarray.h"
#include "nurbs/surfaces/krsurfarray.h"

struct KR_EXPORT krSTEPTranslator {
  using Points = std::vector<cadcam::krTPoint3d<double>>;
  using Units = measures::krUnitsFactory::Units;

  // Files in mm and inches keep their lengths, and the units tell which they are; others get one of the two.
  // A file that can't be read raises krCADFileTranslatorException 2004 here and below.
  static void STEPRead(const misc::krstring& path, krSurfArray& surfaces, krCurvArray& curves, Points& points,
                       Units& units);
  static void STEPRead(const std::wistream& stream, krSurfArray& surfaces, krCurvArray& curves,
                       Points& points, Units& units);
  // Lengths are turned into the given units.
  static void STEPReadAndScale(const misc::krstring& path, krSurfArray& surfaces, krCurvArray& curves,
                               Points& points, Units units);
  static void STEPReadAndScale(const std::wistream& stream, krSurfArray& surfaces, krCurvArray& curves,
                               Points& points, Units units);
};

struct KR_EXPORT krIGESTranslator {
  using Points = std::vector<cadcam::krTPoint3d<double>>;
  using Units = measures::krUnitsFactory::Units;

  // Units are those of STEPRead; the resolution is the smallest distance that counts in the file. Either
  // pointer may be null. A file that can't be read or written raises misc::krException.
  static void IGESRead(const misc::krstring& path, krSurfArray& surfaces, krCurvArray& curves, Points& points,
                       Units* units = nullptr, double* resolution = nullptr);
  static void IGESRead(const std::wistream& stream, krSurfArray& surfaces, krCurvArray& curves,
                       Points& points, Units* units = nullptr, double* resolution = nullptr);
  static void IGESWrite(const misc::krstring& path, const krSurfArray& surfaces, const krCurvArray& curves,
                        const Points& points, Units units);
};

struct KR_EXPORT krDXFTranslator {
  // Joins all curves whose ends meet to chains, also those that were there before. DXF files have no units. A
  // file that can't be read raises VException, and the curves stay as they were.
  static void DXFRead(const misc::krstring& path, krCurvArray& curves);
  static void DXFRead(const std::wistream& stream, krCurvArray& curves);
};
