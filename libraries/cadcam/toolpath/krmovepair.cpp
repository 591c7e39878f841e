/*
 * Blends two moves of one kind into a new move of that kind, with VisitWith supplying the class to
 * build.
 */
#include "cadcam/toolpath/krmovepair.h"

namespace cadcam {

misc::krAutoPointer<krCNCMove> krMovePair::Interpolate(double weightFirst, double weightSecond) const {
  if (first->GetType() != second->GetType()) throw misc::krException(0, L"Mixed move type defined");
  // At an equal match, overload resolution prefers this plain lambda to the template, which could
  // not build a kr6axMove from weights.
  return VisitWith(*first, krOverloaded{[](const kr6axMove&) -> misc::krAutoPointer<krCNCMove> {
                                          throw misc::krException(0, L"Undefined move type");
                                        },
                                        [&]<class Own>(const Own& a) -> misc::krAutoPointer<krCNCMove> {
                                          // The cast holds because both types were found equal
                                          // above.
                                          const Own& b = static_cast<const Own&>(*second);
                                          return misc::MakeAutoPointer<Own>(weightFirst, a, weightSecond, b);
                                        }});
}

}  // namespace cadcam
