/*
 * Joins the faces, edges and vertices of several bodies into one decorated mesh and builds a sewn
 * body from it. Concatenate appends faces first, because edges and vertices find their copied
 * vertices through the maps that the faces leave behind. Each build works on a copy held by
 * Healing, so the gathered mesh stays as it was and can be built again or added to. Face and edge
 * numbers count the input cells in the order they came, which is how a result is traced back to
 * its origin.
 */
#include "QORPolyBodyWithHealingBuilder.h"

#include <algorithm>
#include <cmath>

#include "PolyDecoMeshEdits.h"
#include "PolyIdenticalVertices.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathTransformation.h"
#include "QORPolyBodyBuilderCommun.h"
#include "QORPolyBodyFromDecoMeshBarsBuilder.h"
#include "QORPolyDecoMeshBarsAppender.h"
#include "QORPolyDecoMeshBarsUnZipper.h"
#include "QORPolyDecoMeshBarsZipper.h"
#include "QORPolySurfaceVertex.h"

using namespace Poly::Builders;

namespace {

constexpr int HeightsPerTolerance = 1024;

/// Whether all of the body can be read, and stays finite when it is moved.
HRESULT CheckBody(const QORPolyBody& body, const QORMathTransformation* transformation) {
  const auto isFinite = [&](const QORMathPoint& point) {
    return (transformation ? *transformation * point : point).IsFinite();
  };
  for (const QORPolyFace* const face : body.GetFaces()) {
    if (!face->GetMesh()) return E_FAIL;
    for (const int vertex : QORIPolySurfaceVertexIterator(face->GetMesh()))
      if (!isFinite(Poly::PositionOf(*face->GetMesh(), vertex))) return E_INVALIDARG;
  }
  for (const QORPolyEdge* const edge : body.GetEdges())
    for (const QORPolyEdge::Use& use : edge->GetUses())
      if (!std::ranges::all_of(Poly::ReadPoints(*use.curve), isFinite)) return E_INVALIDARG;
  return S_OK;
}

/// Its mesh, with normals that point out of the body.
zul::SharedPtr<QORIPolyMesh> GetOutwardMesh(const QORPolyFace& face) {
  // A face used by no volume or by several has no single outside, so its mesh is shared as it is.
  // Only a single use with negative orientation costs a copy.
  const auto volumes = face.GetVolumeUses();
  if (volumes.size() != 1 || volumes[0].orientation >= 0) return face.GetMesh();
  return zul::SharedPtr<QORIPolyMesh>::Attach(QORPolyMeshImpl::New(face.GetMesh(), true));
}

/// A copy of what was added, on its way to a body.
class Healing : QORIPolyMeshObserver {
 public:
  // Works on a copy, and observes it from the start so that a triangle removed in any later step
  // is noticed.
  explicit Healing(const QORPolyDecoMeshBars& input) {
    _decorated.InitAsCopyOf(input);
    _mesh = _decorated.GetPolyMesh();
    _mesh->RegisterObserver(this);
  }
  // The mesh belongs to _decorated, which is still alive while this body runs.
  ~Healing() override { _mesh->UnregisterObserver(this); }

  /// Cuts the faces into their pieces, and gathers the vertices that belong together. Wire i has the support
  /// `supports[i]`.
  HRESULT Prepare(float tolerance, const QORRawCollint& supports) {
    // The steps stop at the first failure, and their order matters: the wires are laid onto sides
    // of triangles while identical vertices are still joined, before the unzipper opens the mesh
    // again.
    HRESULT result = Poly::RemoveDegenerateTriangles(_decorated, PolyIdenticalVertices(*_mesh).FindPoints());
    // Wires alone leave a mesh without vertices, which has nothing to merge.
    if (SUCCEEDED(result) && _mesh->GetNbVertices()) result = _common.MergeIdenticalVertices();
    if (SUCCEEDED(result)) result = AttachWires(supports);
    // Connected pieces get face numbers of their own here. The map keeps the number each piece had
    // before, for GetPreviousFace.
    if (SUCCEEDED(result)) result = _common.FlagConnectedFaces(&_previousFaces);
    if (SUCCEEDED(result)) result = QORPolyDecoMeshBarsUnZipper(&_decorated).Open();
    if (SUCCEEDED(result)) result = _common.FillPolyBarsFromEdgeVertices();
    if (SUCCEEDED(result)) result = _zipper.CreateLinksUsingPolyVertices(tolerance);
    if (SUCCEEDED(result)) result = _zipper.CreateLinksForHoleVerticesSamePos();
    return FAILED(result) ? result : _zipper.CreateRemainingLinks(tolerance);
  }

  /// After `Prepare`: closes the seams, and leaves one bar wherever an edge belongs.
  HRESULT Sew(float tolerance, bool keepsSupports) {
    HRESULT result = _zipper.Close();
    // The zipper only finds the seams that run between two corners.
    if (SUCCEEDED(result) && tolerance > 0) result = _common.Heal(tolerance);
    if (FAILED(result)) return result;
    // The loose stretches go in after the loose bars are removed, so that step cannot take them,
    // and before the bars are oriented, so they are oriented too.
    _common.RemoveRedondantBars();
    _common.RemoveLooseBars();
    _common.RemoveFullBars(true);
    _common.FillPolyBarsFromFaceBorders();
    AddLooseStretches();
    _common.OrientAllBars();
    // Supports tell which input edge a bar came from. They are kept in clone mode, the one mode in
    // which BuildPolyBody reports origins of edges.
    return keepsSupports ? S_OK : _common.FlagBarsUniform();
  }

  HRESULT JoinSamePositions() { return _common.MergeIdenticalVertices(false, false, false); }

  // Gives every triangle face number 1, whatever it had, so that Convert sees a single face.
  void MakeOneFace() {
    for (const int triangle : QORIPolyMeshTriangleIterator(_mesh))
      _decorated.GetFacetSupportLayer()->Set(triangle, 1);
    Poly::FillFaceValues(_decorated);
  }

  /// 1 when triangles were lost on the way.
  HRESULT Convert(zul::SharedPtr<QORPolyBody>& body, bool withEdges, QORMapOfPtrToInt* numbers) const {
    // There must be something to build: triangles, or loose wires when edges are wanted. A body of
    // wires alone fails if edges are switched off.
    if (_mesh->GetNbTriangles() == 0 && (!withEdges || _loose.empty())) return E_FAIL;
    const HRESULT result =
        QORPolyBodyFromDecoMeshBarsBuilder::Convert(_decorated, body, withEdges, withEdges, numbers);
    // S_FALSE counts as success, so BuildPolyBody still fills in the origins after lost triangles.
    return FAILED(result) ? result : _hasLost ? S_FALSE : S_OK;
  }

  /// The number that a face had when it was added.
  int GetPreviousFace(int face) const { return *_previousFaces.Find(face); }

 private:
  struct Loose {
    QORMathPoint from, to;
    int support;
  };

  // Called by the mesh before a triangle goes. S_OK lets the removal take place.
  HRESULT PrepareToRemoveTriangle(int) override {
    _hasLost = true;
    return S_OK;
  }

  HRESULT AttachWires(const QORRawCollint& supports) {
    std::vector<QORPolyBodyBuilderCommun::Stretch> stretches;
    const HRESULT result = _common.AttachWires(&stretches);
    QORPolySupportLayer& layer = *_decorated.GetBarSupportLayer();
    for (const auto& [wire, from, to, bar] : stretches) {
      // Wires can outnumber their supports, as the decorated mesh is open to callers: with 3 wires
      // and 2 supports, wire 3 gets 0.
      const int support = wire <= supports.Size() ? supports[wire] : 0;
      // Without a bar the stretch follows no side of a triangle, so it waits for
      // AddLooseStretches.
      if (!bar) _loose.push_back({from, to, support});
      // The first support of a bar stays when a second wire runs along it.
      if (bar && !layer.Get(bar)) layer.Set(bar, support);
    }
    return result;
  }

  /// They take no part in the sewing, but meet the mesh and each other at identical positions.
  void AddLooseStretches() {
    if (_loose.empty()) return;
    const PolyIdenticalVertices identical(*_mesh);
    Poly::Map<PolyIdenticalVertices::Key, int, PolyIdenticalVertices::Comparator> vertices;
    for (const int vertex : QORIPolySurfaceVertexIterator(_mesh))
      vertices.Insert(identical.KeyOf(Poly::PositionOf(*_mesh, vertex)), vertex);
    // Gives the vertex at an identical position, or adds one and remembers it. Stretches A to B
    // and B to C thus share one vertex at B.
    const auto vertexAt = [&](const QORMathPoint& position) {
      int vertex = 0;
      if (vertices.Locate(identical.KeyOf(position), vertex)) return vertex;
      _decorated.AddVertex(position, vertex);
      vertices.Insert(identical.KeyOf(position), vertex);
      return vertex;
    };
    for (const auto& [from, to, support] : _loose) {
      const int first = vertexAt(from), second = vertexAt(to);
      int bar;
      // Ends that fall on the same vertex would give a bar without length.
      if (first != second) _decorated.AddBar(first, second, bar, support);
    }
  }

  // Must stay ahead of the helpers below: they take its address when they are made, before the
  // constructor fills it, and have to be destroyed before it.
  QORPolyDecoMeshBars _decorated;
  QORIPolyMesh* _mesh;
  QORPolyBodyBuilderCommun _common{&_decorated};
  QORPolyDecoMeshBarsZipperTopo _topology{&_decorated};
  QORPolyDecoMeshBarsZipper _zipper{&_decorated, &_topology};
  // By the face number after cutting, the number before it.
  QORMapOfIntToInt _previousFaces;
  std::vector<Loose> _loose;  ///< the stretches of wires that follow no side of a triangle
  bool _hasLost = false;
};

}  // namespace

struct QORPolyBodyWithHealingBuilder::Impl {
  zul::SharedPtr<QORPolyDecoMeshBars> decorated = zul::MakeShared<QORPolyDecoMeshBars>();
  QORPolyDecoMeshBarsAppender appender{decorated.get()};
  /// The input's cells by face number and by support; null where the mapping was not asked for.
  QORRawColl<QORPolyCell*> faces, edges;
  // By wire number, the number of the input edge it came from.
  QORRawCollint wireSupports;
  float tolerance = 0;
  // isAuto and clones are never both true; their setters see to that.
  bool isAuto = false, clones = false, onFace = false, withEdges = true;

  using VertexMaps = Poly::Map<const QORPolyFace*, QORRawCollint>;
  HRESULT AppendEdge(const QORPolyEdge& edge, const QORMathTransformation* transformation,
                     const VertexMaps& maps);
  void MarkVertex(const QORPolyVertex& vertex, const VertexMaps& maps);
  float GetTolerance() const;
};

HRESULT QORPolyBodyWithHealingBuilder::Impl::AppendEdge(const QORPolyEdge& edge,
                                                        const QORMathTransformation* transformation,
                                                        const VertexMaps& maps) {
  HRESULT result = S_OK;
  // A use that runs along vertices of a face becomes bars between their copies, while any other
  // use becomes a free wire. Every use is tried even after a failure, and the first failure is
  // returned.
  for (const QORPolyEdge::Use& use : edge.GetUses()) {
    if (const auto* const line = use.face ? QORIPolySurfaceVertexLine::Cast(use.curve.get()) : nullptr) {
      // Concatenate has just appended this edge, so the size of edges is its number.
      result = FirstFailure(result, appender.AppendLine(*line, edges.Size(), *maps.Find(use.face)));
      continue;
    }
    result = FirstFailure(result, appender.AppendWire(*use.curve, transformation));
    wireSupports.Resize(decorated->GetWires().Size());
    // The new wire is the last one: if edge 5 brings the third wire, entry 3 becomes 5.
    if (SUCCEEDED(result)) wireSupports[wireSupports.Size()] = edges.Size();
  }
  return result;
}

void QORPolyBodyWithHealingBuilder::Impl::MarkVertex(const QORPolyVertex& vertex, const VertexMaps& maps) {
  // Marks the first usable copy and stops. One is enough, since QORPolyDecoMeshBars::MergeVertices
  // passes the PolyVertex type on to the vertex that is kept.
  for (const QORPolyVertex::PointUse& use : vertex.GetPointUses())
    if (const auto* const point = use.face ? QORPolySurfaceVertex::Cast(use.point.get()) : nullptr) {
      const QORRawCollint& copies = *maps.Find(use.face);
      if (point->GetSurfaceVertex() < 1 || point->GetSurfaceVertex() > copies.Size()) continue;
      decorated->SetVertexType(copies[point->GetSurfaceVertex()], QORPolyDecoMeshBars::PolyVertex);
      return;
    }
}

// Clone mode gives 0, auto mode a value from the bounding box, and otherwise the set tolerance
// holds. A set tolerance of 0.5 is ignored in clone mode but comes back once that mode is switched
// off.
float QORPolyBodyWithHealingBuilder::Impl::GetTolerance() const {
  float used = clones || isAuto ? 0 : tolerance;
  if (isAuto)
    QORPolyBodyBuilderCommun(decorated.get()).ComputeToleranceUsingBoundingBox(HeightsPerTolerance, used);
  return used;
}

QORPolyBodyWithHealingBuilder::QORPolyBodyWithHealingBuilder() : _impl(std::make_unique<Impl>()) {}
QORPolyBodyWithHealingBuilder::~QORPolyBodyWithHealingBuilder() = default;

HRESULT QORPolyBodyWithHealingBuilder::SetTolerance(float tolerance) {
  // Written as a negation so that NaN, which fails every comparison, is refused along with
  // negative values.
  if (!(tolerance >= 0) || std::isinf(tolerance)) return E_INVALIDARG;
  _impl->tolerance = tolerance;
  return S_OK;
}

// Switching this on switches clone mode off. Switching it off does not bring clone mode back.
HRESULT QORPolyBodyWithHealingBuilder::SetAutoMode(bool isAuto) {
  _impl->isAuto = isAuto;
  if (isAuto) _impl->clones = false;
  return S_OK;
}

HRESULT QORPolyBodyWithHealingBuilder::SetCloneMode(bool clones) {
  _impl->clones = clones;
  if (clones) _impl->isAuto = false;
  return S_OK;
}

// With this set, BuildPolyBody skips the sewing and gives one face, without edges or origins.
HRESULT QORPolyBodyWithHealingBuilder::CreateOnFace(bool onFace) {
  _impl->onFace = onFace;
  return S_OK;
}

HRESULT QORPolyBodyWithHealingBuilder::CreatePolyEdges(bool edges) {
  _impl->withEdges = edges;
  return S_OK;
}

// This is the live mesh, still owned by the builder: changes made to it go into the next build.
QORPolyDecoMeshBars* QORPolyBodyWithHealingBuilder::GetDecoMesh() const { return _impl->decorated.get(); }

HRESULT QORPolyBodyWithHealingBuilder::Concatenate(const QORPolyBody& body,
                                                   const QORMathTransformation* transformation,
                                                   bool keepMapping) {
  // Checked before anything is appended, so a body refused here leaves the gathered mesh
  // untouched.
  HRESULT result = CheckBody(body, transformation);
  if (FAILED(result)) return result;
  Impl::VertexMaps maps;
  for (QORPolyFace* const face : body.GetFaces()) {
    // An entry is added even without mapping, so that the index stays equal to the face number.
    // After 3 faces without mapping, the next face is still number 4.
    _impl->faces.Append(keepMapping ? face : nullptr);
    maps.Insert(face, {});
    result = _impl->appender.AppendMesh(*GetOutwardMesh(*face), transformation, _impl->faces.Size(),
                                        maps.Find(face));
    if (FAILED(result)) return result;
  }
  for (QORPolyEdge* const edge : body.GetEdges()) {
    _impl->edges.Append(keepMapping ? edge : nullptr);
    if (result = _impl->AppendEdge(*edge, transformation, maps); FAILED(result)) return result;
  }
  for (const QORPolyVertex* const vertex : body.GetVertices()) _impl->MarkVertex(*vertex, maps);
  return S_OK;
}

HRESULT QORPolyBodyWithHealingBuilder::BuildPolyBody(zul::SharedPtr<QORPolyBody>& body,
                                                     QORMapOfPtrToPtr* origins) const {
  body.Reset();
  if (!Poly::IsInitialised(GetDecoMesh())) return E_FAIL;
  Healing healing(*_impl->decorated);
  const float tolerance = _impl->GetTolerance();
  HRESULT result = healing.Prepare(tolerance, _impl->wireSupports);
  if (FAILED(result)) return result;
  if (_impl->onFace) {
    healing.MakeOneFace();
    return healing.Convert(body, false, nullptr);
  }
  QORMapOfPtrToInt numbers;
  result = healing.Sew(tolerance, _impl->clones);
  if (SUCCEEDED(result)) result = healing.Convert(body, _impl->withEdges, &numbers);
  if (FAILED(result) || !origins) return result;

  // A number outside the list, or a cell whose mapping was not asked for, gets no origin.
  const auto add = [&](const QORPolyCell* cell, const QORRawColl<QORPolyCell*>& inputs, int number) {
    if (number >= 1 && number <= inputs.Size() && inputs[number]) origins->Update(cell, inputs[number]);
  };
  // Goes back in two steps: from the new face to its number in the sewn mesh, then to the number
  // before cutting. If input face 4 was cut into two pieces, both lead to entry 4.
  for (const QORPolyFace* const face : body->GetFaces())
    add(face, _impl->faces, healing.GetPreviousFace(*numbers.Find(face)));
  if (_impl->clones)
    for (const QORPolyEdge* const edge : body->GetEdges()) add(edge, _impl->edges, *numbers.Find(edge));
  return result;
}

// Joins vertices at identical positions and makes one face of all triangles. Tolerance, wires and
// sewing play no part.
HRESULT QORPolyBodyWithHealingBuilder::BuildMonoFacePolyBody(zul::SharedPtr<QORPolyBody>& body) const {
  body.Reset();
  if (!Poly::IsInitialised(GetDecoMesh())) return E_FAIL;
  Healing healing(*_impl->decorated);
  if (const HRESULT result = healing.JoinSamePositions(); FAILED(result)) return result;
  healing.MakeOneFace();
  return healing.Convert(body, false, nullptr);
}
