/*
 * Splits the surfaces of operands where several fans of triangles meet at one tip, so that each
 * fan gets a vertex of its own. Run treats all faces of an operand together: BodyOperator plans
 * the new edges as strands, deletes the edges that change, parts the mesh vertices and then
 * rebuilds body vertices and edges. RunFaces looks at each face alone, and deletes the cells on
 * parted vertices before it parts the meshes. Both depend on the order of the corners from
 * FindPartedCorners, and on corner numbers that stay valid while the vertices behind them change.
 */
#include "QORPolyOverlayMakeManifold.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <memory>

#include "PolyHWOPatches.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayCellWalks.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementsList.h"
#include "PolyOverlayImplicitElements.h"
#include "PolyOverlayResultServices.h"
#include "PolyOverlaySurfaceFans.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayOperandEditor.h"
#include "QORPolyOverlayVertex.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"

using namespace PolyOverlay;

namespace {

using Corner = SurfaceFans::Corner;

std::shared_ptr<ITrianglesPatches> FindPatches(QORPolyBodyOverlay& overlay,
                                               const QORPolyOverlayOperand& operand) {
  std::shared_ptr<ITrianglesPatches> patches;
  Poly::HWO::GetPatchCPMB(overlay, Poly::HWO::CellPredicate(operand), {}, {}, {}, patches);
  return patches;
}

/// Gives each fan a vertex of its own in the meshes; the first one keeps the old vertex.
HRESULT PartVertices(const SurfaceFans& fans, const std::vector<Corner>& corners, bool connect) {
  struct Image {
    int fan, vertex;
  };
  // The key holds the face because each mesh needs its own copy. If vertex 5 has the fans 12 and
  // 30 and its duplicate is 41, the list becomes {12, 5}, {30, 41}, and the corners of fan 30 move
  // to 41. A vertex with one fan in its face is not touched, even if other faces have further fans
  // at that tip.
  std::map<std::pair<QORPolyOverlayFace*, int>, std::vector<Image>> images;
  for (const Corner& corner : corners) {
    QORPolyOverlayFace* const face = fans.GetFace(corner.number);
    if (!face->RebuildEditableMesh()) return E_FAIL;
    const int vertex = fans.GetVertex(corner.number);
    std::vector<Image>& known = images[{face, vertex}];
    // The last entry is enough for the comparison, because the corners of a tip come sorted by
    // fan.
    if (known.empty() || known.back().fan != corner.fan) {
      int image = vertex;
      if (!known.empty())
        if (const HRESULT code =
                QORPolyOverlayOperandEditor::DuplicateFaceVertex(face, vertex, image, connect);
            FAILED(code))
          return code;
      known.push_back({corner.fan, image});
    }
    if (known.back().vertex == vertex) continue;
    // The triangle is read afresh, so that another corner of it that was replaced before keeps its
    // new vertex.
    int vertices[3];
    face->mesh->GetTriangle(fans.GetTriangle(corner.number), vertices);
    vertices[corner.number % 3] = known.back().vertex;
    if (const HRESULT code = face->mesh->UpdateTriangle(fans.GetTriangle(corner.number), vertices);
        FAILED(code))
      return code;
  }
  return S_OK;
}

HRESULT DeleteOwnerCells(QORPolyOverlayFace* face, int vertex, bool keepContacts) {
  // Under a body vertex that has gone, an edge may still come to light.
  for (;;) {
    int number = vertex;
    QORPolyOverlayCell* owner = GetOverlayCellOfVertex(face, number);
    // The loop ends when the face itself owns the vertex, or nothing does. Only then can the
    // vertex be parted without a body edge or vertex on it.
    if (!owner || owner == face) return S_OK;
    if (const HRESULT code = QORPolyOverlayOperandEditor::DeleteCell(owner, keepContacts); FAILED(code))
      return code;
  }
}

}  // namespace

/// Parts the sheets of one operand, with their edges and vertices.
class QORPolyOverlayMakeManifold::BodyOperator {
 public:
  BodyOperator(QORPolyOverlayOperand& operand, const ITrianglesPatches& patches)
      : _operand(operand), _fans(operand.faces, SurfaceFans::AllFaces, patches) {}

  // Planning reads the old cells and curves, so it comes before the deletions. Strands and
  // _corners hold corner numbers instead of vertices: after PartVertices the same numbers lead to
  // the new vertices, from which ReplaceVertices and MakeEdge build.
  HRESULT Run() {
    _corners = _fans.FindPartedCorners();
    for (const Corner& corner : _corners) _partedTips.Insert(corner.tip);
    // The edges are gathered first and deleted after the walk, so that the walk does not lose the
    // cell it stands on.
    std::vector<QORPolyOverlayEdge*> changed;
    HRESULT code = ForEachOperandEdgeCell(&_operand, [&](QORPolyOverlayEdge* edge) {
      if (PlanEdge(*edge)) changed.push_back(edge);
      return S_OK;
    });
    for (QORPolyOverlayEdge* edge : changed)
      if (SUCCEEDED(code)) code = QORPolyOverlayOperandEditor::DeleteEdge(edge, /*keepContacts=*/false);
    if (SUCCEEDED(code)) code = PartVertices(_fans, _corners, /*connect=*/false);
    if (SUCCEEDED(code)) code = ReplaceVertices();
    for (const Strand& strand : _strands)
      if (SUCCEEDED(code)) code = MakeEdge(strand);
    return code;
  }

 private:
  /// The vertex of one fan.
  using Node = std::pair<Tip, int>;

  /// A part of an edge that has the same one or two faces beside it all along; or a wire.
  struct Strand {
    QORPolyEdge* origin = nullptr;
    std::vector<Node> nodes;
    std::vector<int> corners[2];  ///< those at the nodes, on each of the faces
    zul::SharedPtr<QORIPolyCurve> wire;

    // Expects a strand of one bar that begins at the last node of this one and has the same faces
    // in the same places. Its first node is already here, so only the second is taken.
    void Append(const Strand& next) {
      nodes.push_back(next.nodes.back());
      for (const int i : {0, 1})
        if (!corners[i].empty()) corners[i].push_back(next.corners[i].back());
    }
  };

  bool PlanEdge(const QORPolyOverlayEdge& edge);
  std::vector<Strand> FindStrands(const QORPolyOverlayEdge& edge, int from, int to) const;
  bool HaveSameFaces(const Strand& strand, const Strand& other) const;
  HRESULT ReplaceVertices();
  /// Returns null for other tips.
  QORPolyOverlayVertex* FindVertexCell(const Tip& tip) const {
    QORPolyOverlayCell* const cell = _operand.overlay->GetCell(tip.cellId);  // null once it is deleted
    return cell ? cell->AsVertex() : nullptr;
  }
  /// Makes the vertex if there is none, unless it is the end of a wire, which may be free.
  QORPolyVertex* GetVertex(const Node& node, bool isOnWire);
  HRESULT MakeEdge(const Strand& strand);

  QORPolyOverlayOperand& _operand;
  const SurfaceFans _fans;
  std::vector<Corner> _corners;
  KeySet<Tip> _partedTips;
  std::vector<Strand> _strands;
  std::map<Node, QORPolyVertex*> _vertices;
};

/// Returns false if the edge can stay as it is. Otherwise its strands join the list.
bool QORPolyOverlayMakeManifold::BodyOperator::PlanEdge(const QORPolyOverlayEdge& edge) {
  if (!edge.curve) return false;
  std::vector<int> rows;
  for (const int row : QORPolyCurveVertexIterator(*edge.curve)) rows.push_back(row);
  // The first row is repeated so that the closing bar is visited too: 4, 7, 9 becomes 4, 7, 9, 4.
  if (edge.curve->IsClosed()) rows.push_back(rows.front());
  bool isChanged =
      std::ranges::any_of(rows, [&](int row) { return _partedTips.Contains(MakeTipKey(&edge, row)); });
  if (edge.IsWire()) {
    if (!isChanged) return false;
    Strand& wire = _strands.emplace_back();
    // Holding the curve here keeps it alive when the edge is deleted.
    wire.wire = edge.curve;
    for (const int row : {rows.front(), rows.back()}) {
      const Tip tip = MakeTipKey(&edge, row);
      // No triangle lies beside a wire, so it has no fan of its own. At a parted tip it takes the
      // fan that sorts first, the one that keeps the old vertex; at other tips the number is 0.
      const auto corner = std::ranges::lower_bound(_corners, tip, {}, &Corner::tip);
      wire.nodes.emplace_back(tip, corner != _corners.end() && corner->tip == tip ? corner->fan : 0);
    }
    wire.origin = static_cast<QORPolyEdge*>(edge.origin);
    return true;
  }

  // Strands in `open` end at the row reached so far and may still grow; those in `done` are
  // finished.
  std::vector<Strand> done, open;
  for (std::size_t i = 1; i < rows.size(); ++i) {
    std::vector<Strand> next = FindStrands(edge, rows[i - 1], rows[i]);
    // No strand means that no sheet has a border or a change of face at this bar, and several mean
    // that more than one sheet runs along it. In both cases the old edge cannot stay.
    isChanged = isChanged || next.size() != 1;
    for (Strand& strand : next) {
      const Node node = strand.nodes.front();
      const auto ends = [&](const Strand& other) { return other.nodes.back() == node; };
      const auto begins = [&](const Strand& other) { return other.nodes.front() == node; };
      // A strand is continued only if a single open one ends at its node, a single new one begins
      // there and the faces agree; otherwise the edge is cut at this node. A continued strand
      // takes the place of the new one in `next`, so whatever remains in `open` is finished.
      const auto before = std::ranges::find_if(open, ends);
      if (before == open.end() || std::ranges::count_if(open, ends) > 1 ||
          std::ranges::count_if(next, begins) > 1 || !HaveSameFaces(*before, strand))
        continue;
      before->Append(strand);
      strand = std::move(*before);
      open.erase(before);
    }
    std::ranges::move(open, std::back_inserter(done));
    open = std::move(next);
  }
  std::ranges::move(open, std::back_inserter(done));
  if (isChanged) std::ranges::move(done, std::back_inserter(_strands));
  return isChanged;
}

/// Each is one bar long. Those with the same face on both sides are left out.
std::vector<QORPolyOverlayMakeManifold::BodyOperator::Strand>
QORPolyOverlayMakeManifold::BodyOperator::FindStrands(const QORPolyOverlayEdge& edge, int from,
                                                      int to) const {
  std::vector<Strand> strands;
  int orientation = 1;
  for (const SurfaceFans::BarSide& on : _fans.GetSides(MakeBarKey(&edge, from, to, &orientation))) {
    int sides[2] = {on.number, _fans.GetPartner(on.number)};
    bool runsAlong = on.isReversed == (orientation < 0);
    if (sides[1] != SurfaceFans::None) {
      const QORPolyOverlayFace *const face = _fans.GetFace(sides[0]), *const other = _fans.GetFace(sides[1]);
      // A joined pair turns up twice among the sides of the bar and is taken at its lower number.
      if (sides[1] < sides[0] || face == other) continue;
      if (other->id < face->id) {  // The same face comes first all along.
        std::swap(sides[0], sides[1]);
        runsAlong = !runsAlong;
      }
    }
    Strand& strand = strands.emplace_back();
    strand.origin = static_cast<QORPolyEdge*>(edge.origin);
    for (const int i : {0, 1}) {
      if (sides[i] == SurfaceFans::None) continue;
      // A side's number is the corner at its start, and GetNext gives the corner at its end. If
      // side 4 runs along the edge and its partner 9 against it, the lists become 4, 5 and 10, 9,
      // so both lead from `from` to `to`.
      strand.corners[i] = {sides[i], SurfaceFans::GetNext(sides[i])};
      if (runsAlong == (i == 1)) std::swap(strand.corners[i][0], strand.corners[i][1]);
    }
    // The corners on the first face are enough, since joined sides lie in the same fans at both
    // ends.
    for (const int i : {0, 1})
      strand.nodes.emplace_back(MakeTipKey(&edge, i == 0 ? from : to), _fans.GetFan(strand.corners[0][i]));
  }
  return strands;
}

bool QORPolyOverlayMakeManifold::BodyOperator::HaveSameFaces(const Strand& strand,
                                                             const Strand& other) const {
  // Comparing place by place works because FindStrands puts the face with the lower id first.
  for (const int i : {0, 1})
    if (strand.corners[i].empty() != other.corners[i].empty() ||
        (!strand.corners[i].empty() &&
         _fans.GetFace(strand.corners[i][0]) != _fans.GetFace(other.corners[i][0])))
      return false;
  return true;
}

/// Puts one vertex for each fan in the place of a vertex where several meet.
HRESULT QORPolyOverlayMakeManifold::BodyOperator::ReplaceVertices() {
  QORPolyBody& body = *_operand.editable;
  for (auto first = _corners.begin(), end = first; first != _corners.end(); first = end) {
    end = std::find_if(first, _corners.end(), [&](const Corner& corner) { return corner.tip != first->tip; });
    QORPolyOverlayVertex* vertex = FindVertexCell(first->tip);
    // A parted tip without a vertex cell is passed over here. GetVertex makes a vertex there if a
    // strand between faces ends at it.
    if (!vertex) continue;
    // Read before the cell is deleted, since each of the new vertex cells is given the same
    // origin.
    const auto origin = static_cast<QORPolyVertex*>(vertex->origin);
    if (const HRESULT code = QORPolyOverlayOperandEditor::DeleteVertex(vertex, /*keepContacts=*/false);
        FAILED(code))
      return code;
    for (auto corner = first; corner != end; ++corner) {
      QORPolyFace* const face = _fans.GetFace(corner->number)->GetPolyFace();
      const auto point = zul::SharedPtr<QORPolySurfaceVertex>::Attach(
          QORPolySurfaceVertex::New(face->GetSurface(), _fans.GetVertex(corner->number)));
      // The first corner of a fan makes the vertex and its cell; later ones only add the point on
      // their face to it.
      QORPolyVertex*& made = _vertices[{corner->tip, corner->fan}];
      if (made ? FAILED(body.FaceAddVertex(face, made, point.get()))
               : !(made = body.MakeFaceVertex(face, point.get())) || !_operand.AddVertexCell(made, origin))
        return E_FAIL;
    }
  }
  return S_OK;
}

// A tip that was not parted keeps the vertex of its cell. Otherwise _vertices is asked by tip and
// fan, so strands that end in the same fan share one vertex. For a wire the result may be null.
QORPolyVertex* QORPolyOverlayMakeManifold::BodyOperator::GetVertex(const Node& node, bool isOnWire) {
  if (!_partedTips.Contains(node.first))
    if (const QORPolyOverlayVertex* const vertex = FindVertexCell(node.first)) return vertex->GetPolyVertex();
  QORPolyVertex*& made = _vertices[node];
  if (!made && !isOnWire) made = _operand.editable->MakeVertex();  // the edges give it its points
  return made;
}

HRESULT QORPolyOverlayMakeManifold::BodyOperator::MakeEdge(const Strand& strand) {
  QORPolyBody& body = *_operand.editable;
  const bool isWire = static_cast<bool>(strand.wire);
  QORPolyVertex* const ends[2] = {GetVertex(strand.nodes.front(), isWire),
                                  GetVertex(strand.nodes.back(), isWire)};
  QORPolyEdge* edge = isWire ? body.MakeEdge(strand.wire.get(), ends[0], ends[1]) : nullptr;
  // A wire has no corners and passes through without effect. For other strands the first face
  // makes the edge and the second is added to it.
  for (const std::vector<int>& corners : strand.corners) {
    if (corners.empty()) continue;
    QORPolyFace* const face = _fans.GetFace(corners[0])->GetPolyFace();
    // The vertices are looked up only now, so they are the ones that PartVertices has put into the
    // triangles.
    std::vector<int> vertices;
    for (const int corner : corners) vertices.push_back(_fans.GetVertex(corner));
    const auto line = NewSurfaceVertexLine(face->GetSurface(), vertices, {});
    if (!line) return E_FAIL;
    if (!edge)
      edge = body.MakeFaceEdge(face, ends[0], ends[1], line.get());
    else if (FAILED(body.FaceAddEdge(face, edge, line.get())))
      return E_FAIL;
  }
  for (QORPolyVertex* const end : ends)
    if (end && !_operand.GetOrAddVertexCell(end)) return E_FAIL;
  return _operand.AddEdgeCell(edge, strand.origin) ? S_OK : E_FAIL;
}

QORPolyOverlayMakeManifold::QORPolyOverlayMakeManifold(QORPolyBodyOverlay& overlay)
    : _overlay(overlay), _operands(overlay.GetOperands().begin(), overlay.GetOperands().end()) {}

QORPolyOverlayMakeManifold::QORPolyOverlayMakeManifold(QORPolyOverlayOperand& operand)
    : _overlay(*operand.overlay), _operands{&operand} {}

// Each operand is finished before the patches of the next are sought, and the first failure ends
// the run.
HRESULT QORPolyOverlayMakeManifold::Run() {
  for (QORPolyOverlayOperand* const operand : _operands) {
    if (!operand->BuildPolyBody()) return E_FAIL;
    const auto patches = FindPatches(_overlay, *operand);
    if (const HRESULT code = BodyOperator(*operand, *patches).Run(); FAILED(code)) return code;
  }
  return S_OK;
}

HRESULT QORPolyOverlayMakeManifold::RunFaces(bool repairFlag) {
  Poly::Overlay::ElementsList elements(_overlay);
  elements.recordsPoints = repairFlag;
  // After a failure the remaining operands are still looked at, but nothing more is deleted or
  // parted.
  HRESULT code = S_OK;
  for (QORPolyOverlayOperand* const operand : _operands) {
    const auto patches = FindPatches(_overlay, *operand);
    const SurfaceFans fans(operand->faces, SurfaceFans::EachFace, *patches);
    const std::vector<Corner> corners = fans.FindPartedCorners();
    // In this scope a tip is made of the face and its mesh vertex, so corner.tip.vertex is a
    // number in that face's mesh. All owners go before PartVertices moves corners to other
    // vertices.
    for (const Corner& corner : corners)
      if (SUCCEEDED(code))
        code = DeleteOwnerCells(fans.GetFace(corner.number), corner.tip.vertex, repairFlag);
    if (SUCCEEDED(code)) code = PartVertices(fans, corners, repairFlag);
  }
  // Detached first, so that what AddImplicitElements adds does not end up in the list it is
  // reading.
  elements.DetachObserver();
  return SUCCEEDED(code) && repairFlag ? AddImplicitElements(_overlay, elements.addedPoints) : code;
}
