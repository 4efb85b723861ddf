/*
 * Judges the outcome of a healing in three separate checks. CheckLosses reads winding numbers and
 * filiations of the overlay's triangles to find solids or sheets that went missing. CheckSheets
 * groups the faces of a body that bound no volume and weighs their area against that of the
 * solids. CheckReady translates the readiness test and its diagnoses into an Outcome. The first
 * two share one measure of width, by which narrow slivers are told from real surface.
 */
#include "PolyHWOResultChecks.h"

#include <algorithm>
#include <vector>

#include "PolyDisjointSets.h"
#include "PolyHWOEngineOptions.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayVolumeFiliation.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyDiagnosis.h"
#include "QORPolyBodyGeoChecker.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodyToQORBodyChecker.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace Poly::HWO {

using namespace PolyOverlay;

namespace {

// Twice the area over the longest side is the smallest height: sides of 3, 4 and 5 give 12 / 5 =
// 2.4. Three equal corners give 0 instead of a division by zero.
double GetWidth(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
  const double longest = std::max({a.DistanceTo(b), b.DistanceTo(c), c.DistanceTo(a)});
  return longest > 0 ? ((b - a) ^ (c - a)).Norm() / longest : 0;
}

/// Returns true for a triangle that has no solid on either side; it may stand in a cavity.
bool IsBesideSolids(QORPolyOverlayFace* face, int triangle) {
  int back = 0, front = 0;
  GetTriangleSecondAndTotalWN(face, triangle, 0, back, front);
  return back == 0 && front == 0 && GetTriangleFirstWN(face, triangle, 0) == 0;
}

/// Returns false for a triangle that only stands for lids and bridges.
bool HasComeIn(QORPolyOverlayFace* face, int triangle) {
  FiliationList faces;
  GetTriangleFiliation(face, triangle, faces);
  return std::ranges::any_of(faces, [](const FiliationEntry& entry) { return entry.face->origin; });
}

}  // namespace

// Lost outranks LacksSheet. A lacking sheet is therefore just remembered while the loop goes on,
// since a later triangle may still prove a loss.
Outcome CheckLosses(const QORPolyBodyOverlay& overlay, bool keepsSheets, double widestFin) {
  Outcome outcome = Outcome::Sound;
  bool hasSolid = false, hasSheet = false;
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay))
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      if (!IsInPlay(face, triangle)) continue;
      if (!IsBesideSolids(face, triangle)) {
        hasSolid = true;
        continue;
      }
      // With no solid on either side, an enabled triangle is a sheet of the result. A volume in
      // its filiation means that it once bounded a solid which is now gone.
      if (keepsSheets && IsTriangleEnabled(face, triangle)) {
        if (HasVolumeInFiliation(face, triangle)) return Outcome::Lost;
        hasSheet = true;
        continue;
      }
      if (outcome != Outcome::Sound) continue;
      QORMathPoint a, b, c;
      face->mesh->GetTrianglePoints(triangle, a, b, c);
      // A triangle up to widestFin wide may disappear unreported, and so may one without an origin
      // in its filiation.
      if (GetWidth(a, b, c) > widestFin && HasComeIn(face, triangle)) outcome = Outcome::LacksSheet;
    }
  const bool hadSheets = overlay.GetOperand(0)->dimensions != QORPolyOverlayOperand::Solids;
  return hasSolid && hasSheet && !hadSheets ? Outcome::Lost : outcome;
}

Outcome CheckSheets(const QORPolyBody& body, double gap) {
  if (body.GetNbVolumes() == 0) return Outcome::Sound;
  const auto isSheet = [](const QORPolyFace* face) { return face && face->GetVolumeUses().empty(); };
  Poly::DisjointSets sheets(body.GetNbFaces() + 1);  // by the numbers of their faces, which begin with 1
  // An edge with three or more uses joins nothing, so sheets that meet there are judged one by
  // one.
  for (const QORPolyEdge* edge : body.GetEdges())
    if (const auto uses = edge->GetUses(); uses.size() == 2 && isSheet(uses[0].face) && isSheet(uses[1].face))
      sheets.Unite(uses[0].face->GetIndex(), uses[1].face->GetIndex());

  // The normals of a sheet add up to its area only if they all agree.
  std::vector<double> areas(sheets.Size()), widths(sheets.Size());
  std::vector<QORMathVector> sums(sheets.Size());
  double areaOfSolids = 0, areaOfBentSheets = 0;
  for (const QORPolyFace* face : body.GetFaces())
    for (const int triangle : QORIPolyMeshTriangleIterator(face->GetMesh())) {
      QORMathPoint a, b, c;
      face->GetMesh()->GetTrianglePoints(triangle, a, b, c);
      // The norm is twice the area of the triangle. Solids and sheets are doubled alike, so the
      // comparisons below need no halving.
      const QORMathVector normal = (b - a) ^ (c - a);
      if (!isSheet(face)) {
        areaOfSolids += normal.Norm();
        continue;
      }
      const int sheet = sheets.Find(face->GetIndex());
      areas[sheet] += normal.Norm();
      sums[sheet] = sums[sheet] + normal;
      widths[sheet] = std::max(widths[sheet], GetWidth(a, b, c));
    }
  // Slot 0, faces of solids and faces that do not represent their set keep an area of 0 and pass
  // both tests.
  for (int i = 0; i < sheets.Size(); ++i) {
    if (areas[i] > 0 && widths[i] <= gap) return Outcome::Open;
    // Two triangles of equal area at a right angle add up to 1.41 against 2 and count as bent. In
    // a flat sheet both numbers agree up to rounding.
    if (sums[i].Norm() < (1 - RoundingOfFiles) * areas[i]) areaOfBentSheets += areas[i];
  }
  if (areaOfBentSheets == 0) return Outcome::Sound;
  return areaOfBentSheets < areaOfSolids ? Outcome::OpenSheet : Outcome::Open;
}

Outcome CheckReady(QORPolyBody& body, const QORTolerance& tolerance) {
  const HRESULT code = QORPolyIsQORBodyReady(body, tolerance);
  if (code == S_OK) return Outcome::Sound;
  // S_FALSE alone leaves room for a milder outcome, and then just if the first diagnosis has no
  // errors.
  if (code != S_FALSE || !Poly::GetDiagnosis(body)->GetErrors().empty()) return Outcome::Unsound;
  const auto isHarmless = [](const QORPolyBodyDiagnosis::Error& error) {
    return error.code == QORPolyBodyGeoChecker::CloseVertices;
  };
  return std::ranges::all_of(Poly::GetGeoDiagnosis(body)->GetErrors(), isHarmless) ? Outcome::CloseVertices
                                                                                   : Outcome::Unsound;
}

}  // namespace Poly::HWO
