// The turning inserts.
//
// Constructors take a holder made for the insert; a value that can't be raises "Couldn't construct ..." on
// top of the cause. Angles are in degrees.
#pragma once

#include "cadcam/turningtools/krtypedextrudedtool.h"

namespace cadcam {

// A regular polygon with rounded corners, or a diamond, given by the circle that touches its sides.
struct krInscribedInsert {
  double thickness;
  double cornerRadius;
  double inscribedCircleDiameter;
};

class KR_EXPORT krInscribedTurningTool : public krTypedExtrudedTool {
 public:
  double GetCornerRadius() const { return cornerRadius_; }
  double GetInscribedCircleDiameter() const { return inscribedCircleDiameter_; }

 protected:
  krInscribedTurningTool(const krHolderDefinition& holder, const krInscribedInsert& insert);
  // The usual sizes.
  krInscribedTurningTool(krInsertType insertType, Units units);

  // Checks holder type, radius and diameter, and for round holders that they leave room for the insert.
  void Validate(krInsertType insertType) const;
  void ValidateCornerFits() const;
  void ScaleInsert(double factor) override;

 private:
  double cornerRadius_, inscribedCircleDiameter_;
};

#define KR_INSCRIBED_TOOL(Tool)                                               \
  class KR_EXPORT Tool : public krToolOf<Tool, krInscribedTurningTool> {      \
   public:                                                                    \
    explicit Tool(Units units);                                               \
    Tool(const krHolderDefinition& holder, const krInscribedInsert& insert);  \
    kr2dContour<double> GetInsertOutline() const override;                    \
    kr2dContour<double> GetHolderOutline(bool forGenericTool) const override; \
  }
KR_INSCRIBED_TOOL(krTriangleTurningTool);
KR_INSCRIBED_TOOL(krSquareTurningTool);
KR_INSCRIBED_TOOL(krPentagonalTurningTool);
KR_INSCRIBED_TOOL(krHexagonalTurningTool);
KR_INSCRIBED_TOOL(krOctagonalTurningTool);
#undef KR_INSCRIBED_TOOL

class KR_EXPORT krDiamondTurningTool : public krToolOf<krDiamondTurningTool, krInscribedTurningTool> {
 public:
  explicit krDiamondTurningTool(Units units);
  krDiamondTurningTool(const krHolderDefinition& holder, const krInscribedInsert& insert, double formAngle);
  double GetFormAngle() const { return formAngle_; }
  kr2dContour<double> GetInsertOutline() const override;
  kr2dContour<double> GetHolderOutline(bool forGenericTool) const override;

 private:
  double formAngle_;
};

class KR_EXPORT krParallelogramTurningTool
    : public krToolOf<krParallelogramTurningTool, krTypedExtrudedTool> {
 public:
  struct Insert {
    double thickness;
    double cornerRadius;
    double formAngle;
    double width;
    double length;  // of the cutting edge
  };
  explicit krParallelogramTurningTool(Units units);
  krParallelogramTurningTool(const krHolderDefinition& holder, const Insert& insert);
  double GetCornerRadius() const { return insert_.cornerRadius; }
  double GetFormAngle() const { return insert_.formAngle; }
  double GetWidth() const { return insert_.width; }
  double GetLength() const { return insert_.length; }
  kr2dContour<double> GetInsertOutline() const override;
  kr2dContour<double> GetHolderOutline(bool forGenericTool) const override;

 private:
  void ScaleInsert(double factor) override;
  Insert insert_;
};

class KR_EXPORT krRoundTurningTool : public krToolOf<krRoundTurningTool, krTypedExtrudedTool> {
 public:
  explicit krRoundTurningTool(Units units);
  krRoundTurningTool(const krHolderDefinition& holder, double thickness, double diameter);
  double GetDiameter() const { return diameter_; }
  kr2dContour<double> GetInsertOutline() const override;
  kr2dContour<double> GetHolderOutline(bool forGenericTool) const override;

 private:
  void ScaleInsert(double factor) override { diameter_ *= factor; }
  double diameter_;
};

// Where the insert's head stands on its base, with the cutting edge on top.
enum class krGrooveType : uint32_t {
  A,  // on the left
  B,  // in the middle, with leaning sides
  C,  // on the right, with a leaning edge
  D,  // in the middle, widening from the base
  E,  // the same with a leaning edge
};

class KR_EXPORT krGrooveTurningTool : public krToolOf<krGrooveTurningTool, krTypedExtrudedTool> {
 public:
  struct Insert {
    double thickness;
    krGrooveType type;
    double cornerRadius;
    double a;  // height of the insert
    double b;  // width of the head
    double c;  // height of the head in A and C, of the base in the others
    double d;  // width of the base
    double e;  // how far sides or edge lean
  };
  explicit krGrooveTurningTool(Units units, krGrooveType type = krGrooveType::A);
  krGrooveTurningTool(const krHolderDefinition& holder, const Insert& insert);
  // All but the thickness, which stands at the tool.
  const Insert& GetInsert() const { return insert_; }
  double GetCornerRadius() const { return insert_.cornerRadius; }
  kr2dContour<double> GetInsertOutline() const override;
  kr2dContour<double> GetHolderOutline(bool forGenericTool) const override;

 private:
  void ScaleInsert(double factor) override;
  Insert insert_;
};

// An insert given by its outline, in a holder given by its outline.
class KR_EXPORT krContourTurningTool : public krToolOf<krContourTurningTool, krTypedExtrudedTool> {
 public:
  // Has no outlines: it can't be measured or drawn.
  explicit krContourTurningTool(Units units);
  krContourTurningTool(const krHolderDefinition& holder, const kr2dContour<double>& insert, double thickness);
  const kr2dContour<double>& GetInsertContour() const { return insert_; }
  kr2dContour<double> GetInsertOutline() const override { return insert_; }
  kr2dContour<double> GetHolderOutline(bool forGenericTool) const override;

 private:
  void ScaleInsert(double factor) override;
  kr2dContour<double> insert_;
};

}  // namespace cadcam
