// In a body each face has a mesh of its own; in the graph, points that faces share are one node, and
// triangles are only implied by the order of the bars around each node. `JoinedMesh` finds the common points.
// Then the sides of all triangles are sorted by their nodes, and two that run against each other become one
// bar. Where more than two lie between the same nodes, as where solids touch, those of one face are paired
// first, and then those between which the angle of material is smallest, so that each solid stays a sheet of
// its own. A solid that is inside out has its material on the other side, and is paired with none that is
// not.
//
// A *corner* is the number of a side: 3 times its triangle, plus 0 to 2 for the corner where it starts. `low`
// and `high` are the nodes of a bar, by their numbers. But for the short sorts at each node the cost is
// linear.

#include "QORPolyBodyBarGraphBuilder.h"

#include <array>
#include <cmath>
#include <set>
#include <span>
#include <unordered_map>
#include <utility>

#include "JoinedMesh.h"
#include "PolyBarTriangles.h"
#include "PolyDisjointSets.h"
#include "PolyExceptionHR.h"
#include "PolyMeshShells.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORIPolySurfaceVertexLine.h"
#include "QORMathConstants.h"
#include "QORMathTransformation.h"
#include "QORPolyBody.h"
#include "QORPolyBodyBarGraph.h"
#include "QORPolyBodyPreAllocatedFrameLayers.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyCellQueries.h"
#include "QORPolyFaceIteratorImpl.h"
#include "QORPolyMeshImpl.h"
#include "QORPolySurfaceVertex.h"
#include "TransformNormals.h"

using Graph = QORPolyBodyBarGraph;
using DataVector = QORPolyBodyBarGraphDataVector;

/// Adds one body: its points, its triangles face by face, the bars between them, and at last its edges and
/// vertices. All that can fail is read before the graph is touched.
class QORPolyBodyBarGraphBuilder::Conversion {
 public:
  Conversion(const QORPolyBodyBarGraphBuilderParameter& parameter, const QORPolyBody& body,
             const QORIPolyBodyFrameLayers* frames, const QORMathTransformation* transformation, Graph& graph,
             Observer* observer)
      : _parameter(parameter),
        _body(body),
        _frames(frames),
        _transformation(transformation ? *transformation : QORMathTransformation()),
        _graph(graph),
        _observer(observer),
        _firstNode(graph.GetMaxNodeIndex()) {}

  HRESULT Run() {
    if (const HRESULT result = ReadPositions(); FAILED(result)) return result;
    // Growing to the exact size for each of many bodies would copy the graph each time. By Euler's formula
    // there are about as many bars as points and triangles together; handles and touching sheets have a few
    // more.
    if (_firstNode == 0) {
      const int nbPoints = static_cast<int>(_joined.points.size());
      _graph.Reserve(nbPoints, nbPoints + nbPoints / 16 + Poly::GetNbFacets(_body));
    }
    for (std::size_t point = 0; point < _joined.points.size(); ++point) {
      const int node = AddNode(_positions[0][point]);
      for (int frame = 1; frame < _graph.GetNbFrames(); ++frame)
        _graph.SetPosition(node, _positions[frame][point], frame);
    }
    for (const QORUnicodeString& name : _parameter.constraintNames)
      _graph.GetSurfaceLayers().AddVertexDataCoordLayer(DataVector::Doubles, name.ToString()).isConstraint =
          true;
    _triangles.reserve(Poly::GetNbFacets(_body));
    for (QORPolyFaceIteratorImpl faces(&_body); !faces.End(); ++faces)
      AddFace(*faces.GetFace(), faces.GetFaceOrientation() < 0);
    AddBars();
    for (QORPolyVertex* const vertex : _body.GetVertices()) AddVertex(*vertex);
    for (QORPolyEdge* const edge : _body.GetEdges()) AddEdge(*edge);
    return _result;
  }

 private:
  struct Triangle {
    std::array<int, 3> nodes, vertices, bars;  ///< bar i runs from node i to the next
    int face;
  };
  using Sides = Poly::BarTriangles::Sides;

  HRESULT ReadPositions() {
    if (const HRESULT result = _joined.Build(_body); FAILED(result)) return result;
    _joined.triangles = {};
    _positions.assign(_graph.GetNbFrames(), _joined.points);
    for (int frame = 0; frame < _graph.GetNbFrames(); ++frame) {
      for (const QORPolyFace* const face : _body.GetFaces()) {
        const auto* const layer = _frames ? _frames->FindVertexPositionLayer(*face, frame + 1) : nullptr;
        if (!layer) continue;
        for (const int vertex : QORIPolySurfaceVertexIterator(*face->GetMesh()))
          if (const int node = GetNode(*face, vertex))
            layer->Get(vertex, _positions[frame][node - _firstNode - 1]);
      }
      for (QORMathPoint& point : _positions[frame])
        if (point = _transformation * point; !point.IsFinite()) return E_INVALIDARG;
    }
    QORMathPoint point;
    for (const QORPolyVertex* const vertex : _body.GetVertices())
      if (SUCCEEDED(Poly::GetPosition(vertex, point)) && !(_transformation * point).IsFinite())
        return E_INVALIDARG;
    for (const QORPolyEdge* const edge : _body.GetEdges()) {
      const QORIPolyCurve* const curve = Poly::GetAdjacentFace(edge) ? nullptr : Poly::GetCurve(edge);
      if (!curve) continue;
      for (const int vertex : QORPolyCurveVertexIterator(*curve)) {
        if (FAILED(curve->GetVertexPosition(vertex, point))) return E_FAIL;
        if (!(_transformation * point).IsFinite()) return E_INVALIDARG;
      }
    }
    return S_OK;
  }

  /// 0 for a vertex without triangles.
  int GetNode(const QORPolyFace& face, int vertex) const {
    const QORRawCollint& points = _joined.GetPoints(face);
    return vertex >= 1 && vertex <= points.Size() && points[vertex] > 0 ? _firstNode + points[vertex] : 0;
  }

  int AddNode(const QORMathPoint& position) {
    int node;
    Note(_graph.AddNode(node));
    for (int frame = 0; frame < _graph.GetNbFrames(); ++frame) _graph.SetPosition(node, position, frame);
    return node;
  }

  int AddCell(QORPolyCell& cell, Graph::Type kind, bool isFree) {
    const int tag = _graph.AddCell(kind, isFree);
    if (_observer) _observer->ReactToCell(&cell, tag);
    return tag;
  }

  void Note(HRESULT code) {
    if (FAILED(code)) _result = FirstFailure(_result, code);
  }

  // ---- faces ----

  void AddFace(QORPolyFace& face, bool pointsInwards) {
    const int cell = AddCell(face, Graph::Face, false);
    const QORIPolyMesh& mesh = *face.GetMesh();
    AddData(face, pointsInwards);
    const QORRawCollint& points = _joined.GetPoints(face);
    for (const int number : QORIPolyMeshTriangleIterator(mesh)) {
      std::array<int, 3> corners;
      mesh.GetTriangle(number, corners.data());
      if (pointsInwards != _transformation.IsReflection()) std::swap(corners[1], corners[2]);
      Triangle triangle{{}, {}, {}, cell};
      for (int i = 0; i < 3; ++i) {
        triangle.nodes[i] = _firstNode + points[corners[i]];
        triangle.vertices[i] = _graph.GetNbDataLayers() > 0 ? _surfaceVertices[corners[i]] : 0;
        _graph.UpdateFaceNode(triangle.nodes[i], cell);
      }
      const auto& [a, b, c] = triangle.nodes;
      if (a != b && b != c && c != a) _triangles.push_back(triangle);
    }
  }

  /// The layers of doubles of a mesh that are asked for, each with its layer in the graph.
  auto FindDoubles(const QORIPolyMesh& mesh) {
    std::vector<QORUnicodeString> names = _parameter.constraintNames;
    names.insert(names.end(), _parameter.layerNames.begin(), _parameter.layerNames.end());
    if (names.empty() && _parameter.dataLayers)
      for (const auto& layer : mesh.GetLayers())
        if (layer->GetClassId() == Poly::LayerClass::VertexDoubles)
          names.emplace_back(layer->GetIdentifier());

    QORPolyBodyBarGraphSurfaceLayers& layers = _graph.GetSurfaceLayers();
    std::vector<std::pair<zul::SharedPtr<QORIPolySurfaceVertexDoublesLayer>, DataVector*>> found;
    for (const QORUnicodeString& name : names) {
      const auto layer = mesh.GetLayer(Poly::LayerClass::VertexDoubles, name.ConvertToChar());
      auto* const doubles = dynamic_cast<QORIPolySurfaceVertexDoublesLayer*>(layer.get());
      if (!doubles) continue;
      unsigned nbConstraints = 0;
      for (int l = 0; l < layers.GetNbLayers(); ++l) nbConstraints += layers.GetLayer(l).isConstraint;
      DataVector& target = layers.AddVertexDataCoordLayer(DataVector::Doubles, name.ToString());
      if (_parameter.constraintNames.empty() && nbConstraints < _parameter.nbConstraints)
        target.isConstraint = true;
      found.emplace_back(doubles, &target);
    }
    return found;
  }

  void AddData(const QORPolyFace& face, bool pointsInwards) {
    const QORIPolyMesh& mesh = *face.GetMesh();
    QORPolyBodyBarGraphSurfaceLayers& layers = _graph.GetSurfaceLayers();
    const auto doubles = FindDoubles(mesh);
    const auto ownNormals = mesh.GetVertexNormalLayer();
    const auto ownTextures = mesh.GetVertexTextureCoordLayer();
    const TransformNormals moveNormal(_transformation);
    bool hasVertices = false;
    for (int frame = 0; frame < _graph.GetNbFrames(); ++frame) {
      const auto* normals = _frames ? _frames->FindVertexNormalLayer(face, frame + 1) : nullptr;
      const auto* textures = _frames ? _frames->FindVertexTextureCoordLayer(face, frame + 1) : nullptr;
      if (!normals) normals = ownNormals.get();
      if (!textures) textures = ownTextures.get();
      DataVector* const toNormals =
          _parameter.normals && normals ? &layers.AddVertexDataCoordLayer(DataVector::Normals) : nullptr;
      DataVector* const toTextures = _parameter.dataLayers && textures
                                         ? &layers.AddVertexDataCoordLayer(DataVector::TextureCoordinates)
                                         : nullptr;
      if (layers.GetNbLayers() == 0) continue;
      if (static_cast<int>(_surfaceVertices.size()) <= mesh.GetMaxVertexIndex())
        _surfaceVertices.resize(mesh.GetMaxVertexIndex() + 1);
      for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) {
        int& own = _surfaceVertices[vertex];
        if (!hasVertices) own = layers.AddSurfaceVertex();
        if (QORMathVector normal; toNormals && SUCCEEDED(normals->Get(vertex, normal)))
          toNormals->Set(frame, own, moveNormal(pointsInwards ? -normal : normal));
        if (QORMathPoint2D uv; toTextures && SUCCEEDED(textures->Get(vertex, uv)))
          toTextures->Set(frame, own, {uv.x, uv.y, 0});
        for (const auto& [from, to] : doubles)
          if (double value; SUCCEEDED(from->Get(vertex, value))) to->Set(frame, own, {value, 0, 0});
      }
      hasVertices = true;
    }
  }

  // ---- bars ----

  int NodeAt(int corner) const { return _triangles[corner / 3].nodes[corner % 3]; }

  void AddBars() {
    std::vector<std::array<int, 3>> points;
    points.reserve(_triangles.size());
    for (const Triangle& triangle : _triangles) {
      const auto& [a, b, c] = triangle.nodes;
      points.push_back({a - _firstNode, b - _firstNode, c - _firstNode});
    }
    const Poly::BarTriangles table(points, static_cast<int>(_joined.points.size()));
    bool hasBranch = false, isUneven = false, hasTurned = false;
    table.ForEachBar([&](int, int, Sides sides) {
      hasBranch |= sides.size() > 2;
      if (sides.size() < 2 || Poly::BarTriangles::GetSurplus(sides) == 0) return;
      isUneven = true;
      hasTurned |= sides.size() % 2 == 0;
    });
    if (isUneven && DropDoubles(table)) return AddBars();
    _hasTurned = hasTurned;
    _isInsideOut.assign(_triangles.size() + 1, false);
    const auto findTurned = [&] {
      const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
      Poly::ThrowIfFailed(mesh->Fill(std::vector(_positions[0]), std::vector(points)));
      _isInsideOut = Poly::MeshShells(*mesh).FindTurned();
    };
    if (hasBranch && !hasTurned) Note(Poly::CodeOf(findTurned));
    std::vector<int> corners;
    table.ForEachBar([&](int low, int high, Sides sides) {
      corners.clear();
      for (const auto& side : sides) corners.push_back(3 * side.triangle + side.corner);
      PairSides(_firstNode + low, _firstNode + high, corners);
    });
    for (const Triangle& triangle : _triangles)
      for (int i = 0; i < 3; ++i)
        Note(_graph.LinkBars(triangle.bars[i], triangle.nodes[(i + 1) % 3], triangle.bars[(i + 1) % 3]));
  }

  /// Takes out triangles that a face has twice, as some files do. Both would want the same neighbours, and
  /// one would stay with free sides. Two that turn the same way may also be a wall between solids, one of
  /// them turned over: then four or more meet at each of their bars, and an even number. Returns false if
  /// there are none.
  bool DropDoubles(const Poly::BarTriangles& table) {
    std::set<std::array<int, 4>> known;
    std::vector<char> isDouble;
    for (const Triangle& triangle : _triangles) {
      auto [a, b, c] = triangle.nodes;
      while (a > b || a > c) a = std::exchange(b, std::exchange(c, a));  // turns the same way
      isDouble.push_back(!known.insert({triangle.face, a, b, c}).second);
    }
    Poly::DisjointSets regions(static_cast<int>(_triangles.size()));  // of doubles
    std::vector<int> outer;                                           // doubles that are no walls
    table.ForEachBar([&](int, int, Sides sides) {
      int last = -1;
      for (const auto& side : sides) {
        if (!isDouble[side.triangle]) continue;
        if (last >= 0) regions.Unite(last, side.triangle);
        last = side.triangle;
      }
      if (last >= 0 && (sides.size() < 4 || sides.size() % 2 != 0)) outer.push_back(last);
    });
    std::vector<char> isDropped(_triangles.size());
    for (const int triangle : outer) isDropped[regions.Find(triangle)] = true;
    std::vector<Triangle> kept;
    for (int i = 0; i < std::ssize(_triangles); ++i)
      if (!isDouble[i] || !isDropped[regions.Find(i)]) kept.push_back(_triangles[i]);
    _triangles.swap(kept);
    return _triangles.size() < kept.size();
  }

  bool IsInsideOut(int corner) const { return _isInsideOut[corner / 3 + 1] != 0; }

  /// Returns the angle of the material between two triangles that run against each other between two nodes.
  double GetAngle(int low, int up, int down) const {
    const auto place = [&](int corner) { return _graph.GetPosition(NodeAt(corner)); };
    const auto next = [](int corner) { return corner % 3 == 2 ? corner - 2 : corner + 1; };
    const QORMathPoint start = _graph.GetPosition(low);
    const QORMathVector along = (place(next(up)) - start).Normalized();
    const QORMathVector normal = along ^ (place(next(next(up))) - start);
    const QORMathVector other = place(next(next(down))) - start;
    const double height = other * normal;
    const double angle = std::atan2(IsInsideOut(up) ? height : -height, (along ^ other) * normal);
    // Solids are not as thin as this: the triangles are the two sides of a wall between solids.
    constexpr double WallAngle = 0.01;
    return angle > WallAngle ? angle : angle + 2 * QORPI;
  }

  /// Between two nodes: a bar for each two sides that run against each other, those of one face first, and
  /// for each that is left. Where solids touch, each stays a sheet of its own. If some triangles face the
  /// wrong way, the angle tells nothing, and none are paired where there are more than two. A
  /// corner becomes -1 when its side gets a bar.
  void PairSides(int low, int high, std::span<int> corners) {
    for (const bool sameFace : {true, false})
      for (int& up : corners) {
        if (up < 0 || NodeAt(up) != low || (_hasTurned && corners.size() > 2)) continue;
        int* nearest = nullptr;
        double least = 0;
        for (int& down : corners) {
          if (down < 0 || NodeAt(down) != high || IsInsideOut(down) != IsInsideOut(up) ||
              (sameFace && _triangles[down / 3].face != _triangles[up / 3].face))
            continue;
          const double angle = corners.size() > 2 ? GetAngle(low, up, down) : 0.0;
          if (nearest && angle >= least) continue;
          nearest = &down;
          least = angle;
        }
        if (nearest) AddBar(low, high, std::exchange(up, -1), std::exchange(*nearest, -1));
      }
    for (const int corner : corners)
      if (corner >= 0) AddBar(low, high, corner, -1);
  }

  void AddBar(int low, int high, int corner, int opposite) {
    int bar;
    Note(_graph.AddBar(low, high, bar));
    const int face = _triangles[corner / 3].face;
    _graph.UpdateFaceBar(bar, face, false);
    for (const int side : {corner, opposite}) {
      if (side < 0) continue;
      Triangle& triangle = _triangles[side / 3];
      triangle.bars[side % 3] = bar;
      _graph.SetAdjacentFace(NodeAt(side), bar, triangle.face);
      _graph.SetSurfaceVertex(NodeAt(side), bar, triangle.vertices[side % 3]);
      if (triangle.face != face) MakeEdgeBar(bar, 0);
    }
  }

  void MakeEdgeBar(int bar, int edge) {
    _graph.UpdateEdgeBar(bar, edge);
    for (const int node : {_graph.Node0(bar), _graph.Node1(bar)})
      if (_graph.GetNodeType(node) != Graph::Vertex) _graph.UpdateEdgeNode(node, edge);
  }

  // ---- vertices and edges ----

  void AddVertex(QORPolyVertex& vertex) {
    int node = 0;
    for (const auto& use : vertex.GetPointUses())
      if (const auto* const point = QORPolySurfaceVertex::Cast(use.point.get()); !node && point && use.face)
        node = GetNode(*use.face, point->GetSurfaceVertex());
    // A vertex without points of its own lies where its edges end.
    for (const QORPolyEdge* const edge : vertex.GetEdges())
      for (const auto& use : edge->GetUses())
        if (const auto* const line = QORIPolySurfaceVertexLine::Cast(use.curve.get());
            !node && line && use.face)
          node = GetNode(*use.face,
                         line->GetSurfaceVertex(edge->GetStartVertex() == &vertex ? line->GetFirstVertex()
                                                                                  : line->GetLastVertex()));
    const int cell = AddCell(vertex, Graph::Vertex, !node);
    if (QORMathPoint position; !node && SUCCEEDED(Poly::GetPosition(&vertex, position)))
      node = AddNode(_transformation * position);
    if (!node) return;
    _graph.UpdateVertexNode(node, cell);
    _nodeOfVertex[&vertex] = node;
  }

  void AddEdge(QORPolyEdge& edge) {
    const bool isWire = !Poly::GetAdjacentFace(&edge);
    const int cell = AddCell(edge, Graph::Edge, isWire);
    if (isWire) return AddWire(edge, cell);
    QORRawCollint bars;
    for (const auto& use : edge.GetUses()) {
      const auto* const line = QORIPolySurfaceVertexLine::Cast(use.curve.get());
      if (!line || !use.face) continue;
      int previous = line->IsClosed() ? GetNode(*use.face, line->GetSurfaceVertex(line->GetLastVertex())) : 0;
      for (const int row : QORPolyCurveVertexIterator(*line)) {
        const int node = GetNode(*use.face, line->GetSurfaceVertex(row));
        _graph.FindBars(std::exchange(previous, node), node, bars);
        for (const int bar : bars) MakeEdgeBar(bar, cell);
      }
    }
  }

  void AddWire(const QORPolyEdge& edge, int cell) {
    const QORIPolyCurve* const curve = Poly::GetCurve(&edge);
    if (!curve) return;
    int first = 0, previous = 0;
    const auto join = [&](int node) {
      if (int bar; previous && previous != node) {
        Note(_graph.AddBar(previous, node, bar));
        MakeEdgeBar(bar, cell);
      }
      previous = node;
    };
    for (const int row : QORPolyCurveVertexIterator(*curve)) {
      const bool isLast = row == curve->GetLastVertex() && !curve->IsClosed();
      const auto end = _nodeOfVertex.find(!first   ? edge.GetStartVertex()
                                          : isLast ? edge.GetEndVertex()
                                                   : nullptr);
      QORMathPoint position;
      curve->GetVertexPosition(row, position);
      join(end != _nodeOfVertex.end() ? end->second : AddNode(_transformation * position));
      if (!first) first = previous;
    }
    if (curve->IsClosed()) join(first);
  }

  const QORPolyBodyBarGraphBuilderParameter& _parameter;
  const QORPolyBody& _body;
  const QORIPolyBodyFrameLayers* const _frames;
  const QORMathTransformation _transformation;
  Graph& _graph;
  Observer* const _observer;
  const int _firstNode;  ///< the body's points come behind it

  Poly::Bodies::JoinedMesh _joined;
  std::vector<std::vector<QORMathPoint>> _positions;  ///< by frame, then by point of the joined mesh
  std::vector<int> _surfaceVertices;                  ///< by vertex of the mesh that is being added
  std::vector<Triangle> _triangles;
  bool _hasTurned = false;         ///< some triangles face the wrong way
  std::vector<char> _isInsideOut;  ///< by triangle, from 1 on: whether its solid is
  std::unordered_map<const QORPolyVertex*, int> _nodeOfVertex;
  HRESULT _result = S_OK;  ///< the first refusal of an observer of the graph
};

HRESULT QORPolyBodyBarGraphBuilder::Run(const QORPolyBody& body, const QORIPolyBodyFrameLayers* layers,
                                        const QORMathTransformation* transformation, Graph& graph,
                                        Observer* observer) {
  graph.SkipCells(_highestTag);
  const HRESULT result = Conversion(_parameter, body, layers, transformation, graph, observer).Run();
  SkipTags(graph.GetMaxCellIndex());
  return result;
}
