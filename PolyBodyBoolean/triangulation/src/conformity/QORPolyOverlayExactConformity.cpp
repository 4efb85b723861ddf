#include "QORPolyOverlayExactConformity.h"

#include <algorithm>

#include "ArrangementConstraints.h"
#include "ExactConformityIdToCV.h"
#include "PolyExceptionHR.h"
#include "PolyOverlayContactOperator.h"
#include "PolyOverlayFaceTrees.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayStages.h"
#include "QORExpRounding.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayPermanentMesh.h"

using namespace PolyOverlay;
using Poly::Overlay::NonTolerantContactInfo;

namespace {

constexpr int FaceCells = 2;

template <class Key>
void SortKeys(std::vector<Key>& keys) {
  std::sort(keys.begin(), keys.end());
  keys.erase(std::unique(keys.begin(), keys.end()), keys.end());
}

/// Returns the mesh of the triangles that take part in a contact.
zul::SharedPtr<QORPolyOverlayPermanentMesh> BuildPermanentMesh(
    const QORPolyBodyOverlay& overlay, std::span<const NonTolerantContactInfo> contacts) {
  std::vector<Triangle> triangles;
  triangles.reserve(2 * contacts.size());
  for (const NonTolerantContactInfo& contact : contacts)
    for (const ContactSide& side : contact.sides) triangles.push_back(side.GetTriangle());
  SortKeys(triangles);
  std::vector<Tip> tips(3 * triangles.size());
  for (std::size_t t = 0; t < triangles.size(); ++t)
    Poly::ThrowIfFailed(GetTriangleReferenceTipHandles(overlay, triangles[t], &tips[3 * t]));
  SortKeys(tips);
  return zul::SharedPtr<QORPolyOverlayPermanentMesh>::Attach(
      new QORPolyOverlayPermanentMesh(overlay, std::move(triangles), std::move(tips)));
}

}  // namespace

HRESULT QORPolyOverlayExactConformity::Run() {
  const zul::SharedPtr<QORBVHTree> tree = BuildOperandBVHTree(_overlay, FaceCells, AllOperands);
  return tree ? Run(tree->GetRoot(), tree->GetRoot()) : E_FAIL;
}

HRESULT QORPolyOverlayExactConformity::Run(zul::SharedPtr<QORBVHTree>& first,
                                           zul::SharedPtr<QORBVHTree>& second) {
  if (_overlay.GetNbOperands() != 2) return E_FAIL;
  if (!first) first = BuildOperandBVHTree(_overlay, FaceCells, 0);
  if (!second) second = BuildOperandBVHTree(_overlay, FaceCells, 1);
  return first && second ? Run(first->GetRoot(), second->GetRoot()) : E_FAIL;
}

HRESULT QORPolyOverlayExactConformity::Run(const QORBVHNodeConst* first, const QORBVHNodeConst* second) {
  if (!first || !second) return E_FAIL;
  std::vector<NonTolerantContactInfo> contacts;
  std::vector<Triangle> noTriangles;
  const auto anyTriangle = [](const Triangle&) { return true; };
  if (FAILED(Poly::Overlay::TriangleContactOperator(_overlay).GetNonTolerantContactInfo(
          *first, *second, _operandFilter, anyTriangle, false, contacts, noTriangles)))
    return E_FAIL;
  if (_debug) _debug->BeginStage(Poly::Overlay::Debug::eGeneral, Poly::Overlay::Debug::eTriangulate);
  HRESULT code = S_OK;
  try {
    if (_contactFilter) _contactFilter(contacts);
    RunArrangement(contacts, *BuildPermanentMesh(_overlay, contacts));
  } catch (const Poly::ExceptionHR& failure) {
    code = failure.code;
  }
  if (_debug)
    _debug->EndStage(Poly::Overlay::Debug::eGeneral, Poly::Overlay::Debug::eTriangulate, &_overlay, code);
  return code;
}

void QORPolyOverlayExactConformity::RunArrangement(Contacts contacts,
                                                   const QORPolyOverlayPermanentMesh& mesh) {
  const ArrangementConstraints constraints(contacts, mesh, _cutsBordersOnly);
  const QORExpRounding nearest;
  Poly::MeshArrangement::TriangulatorWithFiliation triangulator(
      mesh, constraints.points, constraints.segments, constraints.groups, _overlay.GetThreadMode());
  triangulator.Triangulate();

  IdToCV registry(_overlay, mesh, triangulator, _observers);
  registry.Subdivide();
  registry.MergeImages();
}
