// Reads and writes single CAD files. Reading appends to the lists.
#pragma once

#include <istream>

#include "nurbs/curves/krcurvarray.h"
#include "nurbs/surfaces/krsurfarray.h"

struct KR_EXPORT krIGESTranslator {
  using Points = std::vector<cadcam::krTPoint3d<double>>;
  using Units = measures::krUnitsFactory::Units;

  // Lengths stay as the file has them; its units and resolution are given back where the pointers aren't
  // null. Raise "IGES file can't be read". Characters of a stream are bytes.
  static void IGESRead(const misc::krstring& path, krSurfArray& surfaces, krCurvArray& curves, Points& points,
                       Units* units, double* resolution);
  static void IGESRead(std::wistream& stream, krSurfArray& surfaces, krCurvArray& curves, Points& points,
                       Units* units, double* resolution);
  // The units say how the lengths are to be read; the resolution has no effect. Raises "IGES file can't be
  // written".
  static void IGESWrite(const misc::krstring& path, const krSurfArray& surfaces, const krCurvArray& curves,
                        const Points& points, Units units, double resolution);
};

struct KR_EXPORT krSTEPTranslator {
  using Points = std::vector<cadcam::krTPoint3d<double>>;
  using Units = measures::krUnitsFactory::Units;

  // Lengths stay as the file has them, and its units are given back. Both raise krCADFileTranslatorException
  // 2004 for a file that can't be read.
  static void STEPRead(const misc::krstring& path, krSurfArray& surfaces, krCurvArray& curves, Points& points,
                       Units& units);
  static void STEPRead(std::wistream& stream, krSurfArray& surfaces, krCurvArray& curves, Points& points,
                       Units& units);
  // Turns lengths into the given units.
  static void STEPReadAndScale(const misc::krstring& path, krSurfArray& surfaces, krCurvArray& curves,
                               Points& points, Units units);
  static void STEPReadAndScale(std::wistream& stream, krSurfArray& surfaces, krCurvArray& curves,
                               Points& points, Units units);
};
