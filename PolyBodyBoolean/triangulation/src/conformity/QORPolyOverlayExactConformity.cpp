/*
 * Cuts the triangles of an overlay where they touch or cross, so that both sides of each contact
 * end up with the same vertices and edges. All entry points lead to the overload that takes two
 * tree nodes: it collects the contacts, lets a filter change them, gathers the triangles concerned
 * in one permanent mesh and hands both to RunArrangement. There the contacts become constraints
 * for a triangulator, whose result IdToCV writes back to the overlay. Only the overload for two
 * operands first ties coincident vertices within each operand, because its search compares one
 * operand with the other.
 */
#include "QORPolyOverlayExactConformity.h"

#include <algorithm>

#include "ArrangementConstraints.h"
#include "ExactConformityIdToCV.h"
#include "PolyExceptionHR.h"
#include "PolyOverlayContactOperator.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayFaceTrees.h"
#include "PolyOverlayImplicitElements.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPermanentMerge.h"
#include "PolyOverlayStages.h"
#include "PolySortUnique.h"
#include "PolyWeldPoints.h"
#include "QORAssert.h"
#include "QORExpRounding.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayPermanentMesh.h"

using namespace PolyOverlay;
using Poly::Overlay::NonTolerantContactInfo;

namespace {

constexpr int FaceCells = 2;

/// Returns the mesh of the triangles that take part in a contact.
zul::SharedPtr<QORPolyOverlayPermanentMesh> BuildPermanentMesh(
    const QORPolyBodyOverlay& overlay, std::span<const NonTolerantContactInfo> contacts) {
  std::vector<Triangle> triangles;
  triangles.reserve(2 * contacts.size());
  for (const NonTolerantContactInfo& contact : contacts)
    for (const ContactSide& side : contact.sides) triangles.push_back(side.GetTriangle());
  // A triangle is entered once for each contact it has. The mesh finds its numbers by binary
  // search, so both lists must be sorted and free of duplicates before they are handed over.
  Poly::SortUnique(triangles);
  std::vector<Tip> tips(3 * triangles.size());
  for (std::size_t t = 0; t < triangles.size(); ++t)
    Poly::ThrowIfFailed(GetTriangleReferenceTipHandles(overlay, triangles[t], &tips[3 * t]));
  Poly::SortUnique(tips);
  return zul::SharedPtr<QORPolyOverlayPermanentMesh>::Attach(
      new QORPolyOverlayPermanentMesh(overlay, std::move(triangles), std::move(tips)));
}

/// Ties the vertices of an operand that lie at one place, and the edges and triangles between them. Nobody
/// looks for contacts within an operand that is only cut along the other one, so a body that touches itself
/// in vertices or edges would come apart there.
void TieVerticesAtOnePlace(QORPolyBodyOverlay& overlay, const QORPolyOverlayOperand& operand) {
  std::vector<Tip> keys;
  std::vector<QORMathPoint> points;
  for (const QORPolyOverlayFace* face : operand.faces)
    for (const int vertex : QORIPolySurfaceVertexIterator(*face->mesh)) {
      keys.push_back(MakeTipKey(face, vertex));
      Poly::ThrowIfFailed(face->GetVertexPosition(vertex, points.emplace_back()));
    }
  const std::vector<int> places = Poly::WeldPoints(points, overlay.GetThreadMode());
  std::vector<Tip> firstAt(points.size());
  std::vector<std::pair<int, Tip>> tied;
  for (std::size_t i = 0; i < keys.size(); ++i) {
    // An empty key marks a place that no vertex has reached yet. The first vertex is entered again
    // with each later one, and sorting drops the repeats: A, B and C at place 4 give (4,A), (4,B),
    // (4,A), (4,C), of which three remain. A vertex alone at its place enters nothing.
    Tip& first = firstAt[places[i]];
    if (first == Tip()) first = keys[i];
    if (first == keys[i]) continue;
    tied.emplace_back(places[i], first);
    tied.emplace_back(places[i], keys[i]);
  }
  if (tied.empty()) return;
  Poly::SortUnique(tied);

  std::vector<QORPolyOverlayTip*> tips;
  for (const auto& [place, key] : tied) tips.push_back(GetOrCreateTip(overlay, key));
  // The list is sorted by place, so the inner loop can stop at the first tip of another one. Each
  // pair gets its own point: three tips at one place give three points.
  for (std::size_t i = 0; i < tied.size(); ++i)
    for (std::size_t j = i + 1; j < tied.size() && tied[j].first == tied[i].first; ++j) {
      QORPolyOverlayPoint* point = nullptr;
      Poly::ThrowIfFailed(AddPermanentPoint(overlay, tips[i], tips[j], point));
    }
  // Edges and triangles can only be tied once their corners are, so this follows the points.
  Poly::ThrowIfFailed(AddImplicitElementsOnTips(overlay, tips));
}

}  // namespace

// Compares one tree of all operands with itself, so contacts within an operand are found as well.
HRESULT QORPolyOverlayExactConformity::Run() {
  const zul::SharedPtr<QORBVHTree> tree = BuildOperandBVHTree(_overlay, FaceCells, AllOperands);
  return tree ? Run(tree->GetRoot(), tree->GetRoot()) : E_FAIL;
}

// The trees are passed by reference so that a caller can supply its own; a null one is built here
// and handed back. Fails unless the overlay has exactly two operands.
HRESULT QORPolyOverlayExactConformity::Run(zul::SharedPtr<QORBVHTree>& first,
                                           zul::SharedPtr<QORBVHTree>& second) {
  if (_overlay.GetNbOperands() != 2) return E_FAIL;
  const HRESULT code = Poly::CodeOf([&] {
    for (const QORPolyOverlayOperand* operand : _overlay.GetOperands())
      TieVerticesAtOnePlace(_overlay, *operand);
  });
  if (FAILED(code)) return code;
  if (!first) first = BuildOperandBVHTree(_overlay, FaceCells, 0);
  if (!second) second = BuildOperandBVHTree(_overlay, FaceCells, 1);
  return first && second ? Run(first->GetRoot(), second->GetRoot()) : E_FAIL;
}

// With a null node the search is left out, but the filter and the arrangement still run, on an
// empty list unless the filter adds to it.
HRESULT QORPolyOverlayExactConformity::Run(const QORBVHNodeConst* first, const QORBVHNodeConst* second) {
  std::vector<NonTolerantContactInfo> contacts;
  std::vector<Triangle> noTriangles;
  const auto anyTriangle = [](const Triangle&) { return true; };
  const bool haveTriangles = first && second;
  if (haveTriangles && FAILED(Poly::Overlay::TriangleContactOperator(_overlay).GetNonTolerantContactInfo(
                           *first, *second, _operandFilter, anyTriangle, false, contacts, noTriangles)))
    return E_FAIL;
  if (_debug) _debug->BeginStage(Poly::Overlay::Debug::eGeneral, Poly::Overlay::Debug::eTriangulate);
  const HRESULT code = Poly::CodeOf([&] {
    // The filter must come before the mesh is built, since the mesh holds just the triangles that
    // the remaining contacts name.
    if (_contactFilter) _contactFilter(contacts);
    RunArrangement(contacts, *BuildPermanentMesh(_overlay, contacts));
  });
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
  // The triangulator must have run before this, and the triangles are subdivided before coinciding
  // images are merged.
  registry.Subdivide();
  registry.MergeImages();
  QOR_ASSERT(std::ranges::all_of(_overlay.Points().ToVector(), &QORPolyOverlayPoint::IsBetweenTips));
}
