/*
 * Checks a body against itself by descending its own bounding volume tree and testing the couples
 * of leaves found. Both public checks go through Run and differ in the options and the clearance
 * they pass. Curves and triangles of the last run are kept in members, which the next run clears
 * first.
 */
#include "QORPolyBodySelfCheck.h"

#include <cmath>

#include "PolySet.h"
#include "PolyThreadLimit.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodySelfClearance.h"
#include "QORPolyBodySelfIntersector.h"

HRESULT QORPolyBodySelfCheck::Run(int options, double clearance, bool discardValidFaces,
                                  const QORRawCollint& faces, unsigned char& findings) {
  _curves.reset();
  _triangles.Reset();
  // Without faces there is nothing to find, and findings stays as the caller set it.
  if (_body.GetNbFaces() == 0) return S_OK;
  const Poly::ThreadLimit limit(_nbThreads);
  const zul::SharedPtr<QORBVHTree> tree = QORPolyBodyBVHTreeBuilder().Run(&_body);
  if (!tree) return E_FAIL;

  // Boxes that are apart, but by less than the clearance, must be descended too when closeness
  // counts.
  const double reach = options & QORPolyIntersectionChecker::Clearance ? clearance : 0.0;
  QORPolyBVHDescentSelf descent(*tree, QORPolyBVHDescentSelf::AllCouples, reach);
  descent.DiscardValidFaces(discardValidFaces);
  QORSetOfInt wanted;
  for (const int face : faces) wanted.Insert(face);

  QORPolyIntersectionChecker checker(descent.FindCouples(), _tolerance, *this);
  checker.SetCheckerOptions(options);
  checker.SetClearance(clearance);
  // A null set means all faces. Otherwise a couple is tested if at least one of its two faces is
  // wanted. The result holds either finding bits or a failure code, so it is tested before it is
  // narrowed.
  const int result = checker.Check(faces.IsEmpty() ? nullptr : &wanted);
  _curves = checker.GetCurves();
  _triangles = checker.GetTriangles();
  if (FAILED(result)) return result;
  findings = static_cast<unsigned char>(result);
  return S_OK;
}

HRESULT QORPolyBodySelfIntersector::Check(unsigned char& intersects, const QORRawCollint& faces) {
  using Checker = QORPolyIntersectionChecker;
  return Run(_computeCurves ? Checker::Curves : Checker::AllIntersections, 0.0, _optimize, faces, intersects);
}

HRESULT QORPolyBodySelfClearance::Check(double clearance, unsigned char& findings) {
  using Checker = QORPolyIntersectionChecker;
  // Must come before std::max below, which would hand NaN through. Negative clearances become 0
  // there.
  if (std::isnan(clearance)) return E_INVALIDARG;
  return Run(
      _computeAll ? Checker::Clearance | Checker::Curves | Checker::Outlines : Checker::AnyIntersection,
      std::max(clearance, 0.0), false, {}, findings);
}
