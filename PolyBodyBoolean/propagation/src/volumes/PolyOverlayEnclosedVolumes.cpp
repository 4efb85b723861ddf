/*
 * Sums up the volume that each operand encloses, triangle by triangle, and judges from volumes
 * taken before and after a change whether a solid has suffered. SolidSizes keeps the volumes and
 * areas as they are when it is made, so it must be made before the change, and HaveChanged is
 * given the later volumes.
 */
#include "PolyOverlayEnclosedVolumes.h"

#include <cmath>

#include "PolyOverlayShapes.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTriangleStateTable.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

// Where triangles of two operands lie on each other, one of them stands for both.
std::vector<double> GetEnclosedVolumes(const QORPolyBodyOverlay& overlay) {
  std::vector<double> volumes(overlay.GetNbOperands());
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands())
    for (QORPolyOverlayFace* face : operand->faces)
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
        if (!IsInPlay(face, triangle)) continue;
        const double share = GetTriangleVolumeContribution(overlay, Triangle(face, triangle));
        const auto add = [&](int solid) {
          // The jump is a signed factor, so one triangle can serve several solids: it adds its
          // share at 1, subtracts it at -1 and leaves the volume alone at 0.
          volumes[solid] += GetTriangleFirstWN(face, triangle, solid) * share;
        };
        if (!face->IsUntouched()) {
          face->GetTriangleStateTable()->ForEachStoredOperand(triangle, add);  // all others have no jump here
          continue;
        }
        for (int solid = 0; solid < std::ssize(volumes); ++solid) add(solid);
      }
  // Other operands report 0, which the comparisons below never take for crushed or changed as long
  // as it is 0 both times.
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands())
    if (operand->dimensions != QORPolyOverlayOperand::Solids) volumes[operand->index] = 0;
  return volumes;
}

// A solid of 10 is crushed at 4.9 but not at 5. Both lists go by operand index, and the second
// must be at least as long as the first.
bool IsSolidCrushed(const std::vector<double>& before, const std::vector<double>& after) {
  constexpr double LeastShare = 0.5;
  for (std::size_t i = 0; i < before.size(); ++i)
    if (std::fabs(after[i]) < LeastShare * std::fabs(before[i])) return true;
  return false;
}

bool HasSolidChanged(double volumeBefore, double volumeAfter) {
  // With ten times as much, plates hardly thicker than the tolerance would come out thinner without a word.
  constexpr double MostChange = 0.03;
  return std::fabs(volumeAfter - volumeBefore) > MostChange * std::fabs(volumeBefore);
}

// The areas take their length from the volumes, which must therefore be initialised first.
SolidSizes::SolidSizes(const QORPolyBodyOverlay& overlay)
    : volumes(GetEnclosedVolumes(overlay)), areas(volumes.size()) {
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands())
    for (const QORPolyOverlayFace* face : operand->faces)
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
        areas[operand->index] += GetTriangleArea(face, triangle);
}

bool SolidSizes::HaveChanged(const std::vector<double>& volumesNow, double tolerance) const {
  // Solids no thicker than the tolerance are left out, since for them a move within the tolerance
  // can be a large share of the volume.
  for (int operand = 0; operand < std::ssize(volumes); ++operand)
    if (GetThickness(operand) > tolerance && HasSolidChanged(volumes[operand], volumesNow[operand]))
      return true;
  return false;
}

}  // namespace PolyOverlay
