// From the operands of an overlay to the lines along which their shells meet.

#include <algorithm>
#include <cmath>
#include <numbers>
#include <set>

#include "PolyDisjointSets.h"
#include "PolyHWONormalGeoLayer.h"
#include "PolyHWOOffsetContactBorderDetector.h"
#include "PolyIsBorder.h"
#include "PolyOverlayContactOperator.h"
#include "PolyOverlayCreation.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTriangleState.h"
#include "QORIPolySurfaceVertexLine.h"
#include "QORMathConstants.h"
#include "QORPolyBodyBoundingEdgesChecker.h"
#include "QORPolyBodyBoundingEdgesCreator.h"
#include "QORPolyBodyCopier.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyBodyUnaryObserver.h"
#include "QORPolyMeshNormalComputer.h"
#include "QORPolyOverlayContactDetector.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayMakeManifold.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayOperandEditor.h"

namespace Poly::HWO {

using namespace PolyOverlay;
using PolyOverlay::Triangle;  // Poly has one, too

namespace {

/// Gives the edges and vertices that a body gets to its operand.
class BorderCellObserver final : public QORPolyBodyUnaryObserver {
 public:
  explicit BorderCellObserver(QORPolyOverlayOperand& operand) : _operand(operand) {}
  using QORPolyBodyUnaryObserver::EndEdge;
  using QORPolyBodyUnaryObserver::EndVertex;
  void EndVertex(QORPolyVertex* vertex, QORPolyCell*) override { _operand.GetOrAddVertexCell(vertex); }
  void EndEdge(QORPolyEdge* edge, QORPolyCell*) override { _operand.AddEdgeCell(edge); }

 private:
  QORPolyOverlayOperand& _operand;
};

/// Makes the operand manifold and gives its faces the edges that they lack along their borders.
HRESULT PrepareForThickness(QORPolyOverlayOperand& operand) {
  // Making the operand manifold can change which edges are borders, so it has to come before the
  // search for them.
  if (const HRESULT code = QORPolyOverlayMakeManifold(operand).Run(); FAILED(code)) return code;
  // A free edge that is a ring without vertices cannot be thickened. It gets two edges in its place.
  for (QORPolyOverlayEdge* edge : std::vector(operand.edges))
    if (Poly::IsBorder(edge->GetPolyEdge()) && !edge->GetPolyEdge()->GetStartVertex())
      if (const HRESULT code = QORPolyOverlayOperandEditor::DeleteEdge(edge, /*keepContacts=*/false);
          FAILED(code))
        return code;
  QORPolyBody& body = *operand.editable;
  // S_FALSE means that bounding edges are missing, among them the rings just deleted. With another
  // answer nothing is created.
  if (QORPolyBodyBoundingEdgesChecker::Check(body) != S_FALSE) return S_OK;
  using Creator = QORPolyBodyBoundingEdgesCreator;
  // The observer passes on what is created in the body. Without it, the operand would not know its
  // new edges and vertices.
  BorderCellObserver observer(operand);
  return Creator().Run(body, &Creator::SharpAnglesVertexCreator(QORPI / 4), &observer);
}

/// Gives each sheet a small length of its own. Without it, sheets in one plane and the walls of their shells
/// would meet in areas instead of curves.
std::map<Tip, double> GetShifts(const QORPolyBodyOverlay& overlay, double distance) {
  constexpr double LargestShift = 1e-3;  // in distances
  std::map<Tip, int> numbers;
  Poly::DisjointSets sheets;
  for (const Triangle& triangle : OverlayFaceIterator(overlay)) {
    Tip tips[3];
    if (FAILED(GetTriangleTipHandles(overlay, triangle, tips))) continue;
    for (const Tip& tip : tips) {
      const auto [entry, isNew] = numbers.try_emplace(tip);
      if (isNew) entry->second = sheets.Add();
      // The tips of one triangle join one set, and so do triangles that share a tip. A connected
      // sheet thus gets one shift and is not torn.
      sheets.Unite(numbers[tips[0]], entry->second);
    }
  }
  std::map<Tip, double> shifts;
  for (const auto& [tip, number] : numbers) {
    // Multiples of the golden ratio keep apart.
    const double spread = (sheets.Find(number) + 1) * std::numbers::phi;
    // The fraction of the spread counts: set 0 gives 1.618 and so 0.618 thousandths of the
    // distance, set 1 gives 3.236 and 0.236, set 2 gives 4.854 and 0.854. Without the 1 added
    // above, set 0 would get no shift.
    shifts[tip] = LargestShift * distance * (spread - std::floor(spread));
  }
  return shifts;
}

/// Copies the body of an operand, without volumes, and moves the sheets of the copy by their shifts: along
/// their normals, and at their borders also outwards.
zul::SharedPtr<QORPolyBody> CopyShifted(const QORPolyOverlayOperand& operand,
                                        const std::map<Tip, double>& shifts) {
  const QORPolyBodyOverlay& overlay = *operand.overlay;
  const auto copy = QORPolyBodyCopier(QORPolyBodyCopier::Editable).DoCopy(*operand.editable);
  if (!copy) return nullptr;
  while (QORPolyVolume* volume = copy->GetVolume(1)) copy->DeleteVolume(volume);
  // The layer is made from the overlay, not from the copy, so points that have been moved already
  // do not affect those still to come.
  const NormalGeoLayer layer(overlay);
  std::set<Tip> moved;
  for (const Triangle& triangle : OperandFaceCellIterator(&operand)) {
    Tip tips[3];
    if (FAILED(GetTriangleTipHandles(overlay, triangle, tips))) return nullptr;
    for (const Tip& tip : tips) {
      if (!moved.insert(tip).second) continue;
      const double shift = shifts.at(tip);
      QORMathPoint position;
      QORMathVector normal;
      layer.GetOffsetPosition(triangle, tip, shift, position, normal);
      const QORPolyCell& cell = *overlay.GetCell(tip.cellId)->cell;
      // The cell belongs to the operand's body, which must stay as it is. Its counterpart in the
      // copy is found by dimension and tag.
      if (FAILED(Poly::MovePoint(copy->FindCell(cell.GetDimension(), cell.GetTag()), tip.vertex,
                                 position + normal * shift)))
        return nullptr;
    }
  }
  // The normals from before still fit the unmoved points.
  for (const QORPolyFace* const face : copy->GetFaces())
    QORPolyMeshNormalComputer::ComputeVertexNormals(*face->GetMesh());
  return copy;
}

}  // namespace

// Prepares the operands, thickens a shifted copy of each one that has faces, overlays the
// resulting shells with one another and keeps the contacts of their triangles as segments. A
// distance of 0 or less ends it after the preparation.
HRESULT OffsetContactBorderDetector::BuildOffsetShells(QORPolyBodyOverlay& overlay, double distance) {
  for (QORPolyOverlayOperand* const operand : overlay.GetOperands())
    if (const HRESULT code = PrepareForThickness(*operand); FAILED(code)) return code;
  if (distance <= 0) return S_OK;

  // Tips name cells and mesh vertices, which the preparation can change, so the shifts wait until
  // the last operand is done.
  const std::map<Tip, double> shifts = GetShifts(overlay, distance);
  std::vector<QORPolyBodyOperandInfo> bodies;
  for (QORPolyOverlayOperand* const operand : overlay.GetOperands()) {
    // Operands without faces get no shell, so a shell's place in _shells need not be the index of
    // its operand. The link is shell.source.
    if (OperandFaceCellIterator(operand).empty()) continue;
    const zul::SharedPtr<QORPolyBody> body = CopyShifted(*operand, shifts);
    if (!body) return E_FAIL;
    OffsetShell& shell = _shells.emplace_back();
    shell.source = operand;
    // The observer gets the operand's own body, not the copy: the copy is let go at the end of
    // this round, while origins are asked for later.
    shell.origins = std::make_unique<ShellOriginObserver>(*operand->editable);
    QORPolyBodyThicknessOperator thickness;
    thickness.CleanInvalidityInput(false);
    thickness.SetThicknessValues(distance, distance);
    const HRESULT code = thickness.Run(*body, nullptr, shell.origins.get());
    shell.body = thickness.GetResult();
    // A run that leaves no body is a failure, even if its code is a success.
    if (FAILED(code) || !shell.body) return FirstFailure(code, E_FAIL);
    bodies.push_back({shell.body.get(), nullptr, operand->tag});
  }
  if (_shells.empty()) return S_OK;

  // The options are copied so that the changes below do not reach the overlay of the operands.
  const auto options = std::make_shared<QORPolyBodyOverlayOptions>(overlay.GetOptions());
  // The shifts are below a thousandth of the distance. A tolerance could swallow them, and the
  // sheets would coincide again.
  options->SetDoTolerant(false);
  options->SetAcceptNonManifoldElement(true);
  std::shared_ptr<QORPolyBodyOverlay> shells;
  const QORMathTransformation* frame = nullptr;
  HRESULT code = ComputeOverlayRange(options, bodies, shells, frame, nullptr);
  // bodies and _shells were filled in step, so operand i of the new overlay is shell i. This holds
  // until the sort below.
  for (std::size_t i = 0; i < _shells.size(); ++i)
    if (SUCCEEDED(code)) code = _shells[i].Prepare(*shells->GetOperand(static_cast<int>(i)));
  if (FAILED(code)) return code;
  // GetContacts takes the triangles of the earlier shell of a pair and searches the tree of the
  // later one. In ascending order, the shell with fewer triangles does the asking.
  std::ranges::stable_sort(_shells, {}, [](const OffsetShell& shell) { return shell.triangles.size(); });
  code = GetContacts(*shells);
  _shells.clear();  // The segments are all that is needed from here on.
  return code;
}

// Collects what GetContacts needs of a shell: its triangles, a box for quick rejection and a tree
// to search. The operand is the shell's own in the overlay of the shells, not its source.
HRESULT OffsetContactBorderDetector::OffsetShell::Prepare(QORPolyOverlayOperand& operand) {
  triangles = OperandFaceCellIterator(&operand);
  for (const Triangle& triangle : triangles) {
    QORMathPoint corners[3];
    if (const HRESULT code = GetTrianglePositions(*operand.overlay, triangle, corners); FAILED(code))
      return code;
    box.AddInside(QORMathBox(corners[0], corners[1], corners[2]));
  }
  tree = std::make_unique<QORPolyOverlayTriangleKDTree>(*operand.overlay);
  tree->SetThreadMode(operand.overlay->GetThreadMode());
  // The overlay holds the triangles of the other shells, too. The filter has to be set before the
  // build, or a search for one pair would bring contacts with others.
  tree->SetOperandFilter(operand.index);
  const HRESULT code = tree->BuildAll();
  tree->ReleaseObserver();
  return code;
}

// Leads a shell triangle back to the operand triangle that it was made from, and gives for each of
// its corners the source corner over which it lies. Triangle 0 in the result means that no origin
// was found.
OffsetContactBorderDetector::ShellOrigin OffsetContactBorderDetector::OffsetShell::GetOrigin(
    const QORPolyOverlayFace& face, int triangle) const {
  const ShellOriginObserver::Origin origin = origins->GetOrigin(face.origin, triangle);
  if (!origin.cell) return {};
  // If the code is not positive, the shell triangle is wound the other way round, so corners 1 and
  // 2 change places.
  if (const QORPolyFace* const own = origin.cell->CastToFace())
    return {{source->FindFace(own), origin.number},
            origin.codes[0] > 0 ? std::array{0, 1, 2} : std::array{0, 2, 1}};

  // The triangle belongs to a wall over a border edge. Its origin becomes the triangle of the
  // adjoining face that has the border bar as a side.
  QORPolyFace* own = nullptr;
  QORIPolyCurve* curve = nullptr;
  if (!Poly::IsBorder(origin.cell->CastToEdge(), &own, &curve)) return {};
  const QORIPolySurfaceVertexLine* const line = QORIPolySurfaceVertexLine::Cast(curve);
  // The number is a place on the line, not a vertex of the mesh. The bar runs from there to the
  // next place.
  const int bar[2] = {line->GetSurfaceVertex(origin.number),
                      line->GetSurfaceVertex(line->GetNextVertex(origin.number))};
  int number = 0, second = 0, vertices[3];
  if (FAILED(own->GetMesh()->GetTriangleNeighborsOfBar(bar[0], bar[1], number, second)) ||
      FAILED(own->GetMesh()->GetTriangle(number, vertices)))
    return {};
  // The codes name the corners over the start and the end of the bar. Over the one whose code is raised by 3
  // lies the third corner, too.
  const int raised = origin.codes[0] >= 3 ? 0 : 1;
  ShellOrigin result{{source->FindFace(own), number}, {}};
  // With codes 1 and 5, the end of the bar is raised: 5 names corner 2, and corner 0 lies there,
  // too. If the bar runs from vertex 9 to 7 and the triangle is 7, 9, 4, the corners are filled
  // with 0, then corner 1 is set to 1, which gives 0, 1, 0.
  result.corners.fill(static_cast<int>(std::find(vertices, vertices + 3, bar[raised]) - vertices));
  result.corners[origin.codes[1 - raised]] =
      static_cast<int>(std::find(vertices, vertices + 3, bar[1 - raised]) - vertices);
  return result;
}

HRESULT OffsetContactBorderDetector::GetContacts(QORPolyBodyOverlay& shells) {
  const auto setUp = [](QORPolyOverlayContactDetector& detector) {
    detector.SetTolerance(0);
    return S_OK;
  };
  for (auto first = _shells.begin(); first != _shells.end(); ++first)
    for (auto second = first; second != _shells.end(); ++second) {
      if (!first->box.IsIntersecting(second->box)) continue;
      Poly::Overlay::TriangleContactOperator search(shells);
      // Within one shell, two triangles could turn up as a with b and as b with a, and a triangle
      // could meet itself. The order lets one case through.
      if (first == second) search.SetFilter([](const Triangle& a, const Triangle& b) { return a < b; });
      search.SetDegenerateCallback([](QORPolyBodyOverlay&, const Triangle&) { return S_OK; });
      search.SetContactCallback([&](ContactRecord& contact) {
        return AddShellContact(shells, contact, {&*first, &*second});
      });
      if (const HRESULT code = search.GetContacts(first->triangles, *second->tree, setUp, 0); FAILED(code))
        return code;
    }
  return S_OK;
}

// Turns the contact of two shell triangles into a segment between the operand triangles they come
// from. The shells in pair have to be in the order of contact.sides.
HRESULT OffsetContactBorderDetector::AddShellContact(const QORPolyBodyOverlay& shells,
                                                     const ContactRecord& contact,
                                                     const std::array<const OffsetShell*, 2>& pair) {
  using Code = QORPolyIntersectionPoint;
  const auto& points = contact.points;
  // A segment needs two ends. Other contacts, and those at shared vertices or registered points,
  // are passed over without a failure.
  if (points.size() != 2 || points[0].isSharedVertex || points[1].isSharedVertex || points[0].registered ||
      points[1].registered)
    return S_OK;
  GapSegment segment{};
  PointId ids[2] = {};
  for (const int side : {0, 1}) {
    const QORPolyOverlayFace& face = *shells.GetFace(contact.sides[side].cellId);
    const ShellOrigin origin = pair[side]->GetOrigin(face, contact.sides[side].number);
    if (origin.triangle.triangle == 0) return E_FAIL;
    if (!IsInPlay(*pair[side]->source->overlay, origin.triangle)) return S_OK;
    segment.triangles[side] = origin.triangle;
    for (const int end : {0, 1}) {
      // The kind doubles as the number of corners that define the point. With a count of 2 and
      // number 2, these are corners 2 and 0.
      const int count = points[end].place.GetKind(side),
                first = count == Code::Inside ? 0 : points[end].place.GetNumber(side);
      for (int i = 0; i < count; ++i) {
        const int corner = (first + i) % 3;
        // Weights are added up because two corners of a wall triangle lie over the same source
        // corner. With corners 0, 1, 0 and coordinates 0.25, 0.35, 0.4, source corner 0 gets 0.65
        // and corner 1 gets 0.35.
        segment.ends[end][side][origin.corners[corner]] +=
            count == Code::Corner ? 1 : points[end].coordinates[side][i];
        ids[end][side][i] = MakeTipKey(&face, contact.sides[side].vertices[corner]);
      }
      // A neighbouring triangle can reach the same end with its corners in another order. Sorting
      // makes both ids equal.
      std::sort(ids[end][side].begin(), ids[end][side].end());
    }
  }
  // The segment is entered four times: from either end and with the sides in either order. Two
  // reversals bring the ends back, so the mirrored round starts in the first direction again.
  for (int mirror = 0; mirror < 2; ++mirror) {
    for (int reversal = 0; reversal < 2; ++reversal) {
      _segments[ids[0]].emplace(ids[1], segment);
      std::swap(ids[0], ids[1]);
      std::swap(segment.ends[0], segment.ends[1]);
    }
    std::swap(segment.triangles[0], segment.triangles[1]);
    for (const int end : {0, 1}) {
      std::swap(ids[end][0], ids[end][1]);
      std::swap(segment.ends[end][0], segment.ends[end][1]);
    }
  }
  return S_OK;
}

}  // namespace Poly::HWO
