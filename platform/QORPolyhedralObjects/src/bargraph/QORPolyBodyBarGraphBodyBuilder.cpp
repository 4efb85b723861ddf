/*
 * Turns a bar graph back into boundary bodies: triangles become the meshes of faces, chains of
 * bars become edges, and nodes where such chains end or branch become vertices. Faces have to come
 * first, because making them fills the table of corners, which tells for each side of a bar the
 * face and mesh vertex it belongs to. Links, strands and vertices are all derived from that table.
 * Edges come last, since a chain is walked from vertex to vertex. The cells made are collected
 * with their tags and reported to the observer once everything has succeeded.
 */
#include "QORPolyBodyBarGraphBodyBuilder.h"

#include <algorithm>
#include <array>
#include <tuple>
#include <vector>

#include "InOutPolyBodyBarGraphMapping.h"
#include "PolySmallVector.h"
#include "QORPolyBody.h"
#include "QORPolyBodyBarGraph.h"
#include "QORPolyBodyPreAllocatedFrameLayers.h"
#include "QORPolyComputeTriangleNormal.h"
#include "QORPolyLine.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyMeshQueries.h"
#include "QORPolyPoint.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"

using Graph = QORPolyBodyBarGraph;
using BarsAt = QORPolyBarGraphNodeBarIterator;
using DataVector = QORPolyBodyBarGraphDataVector;

/// Makes the bodies of one run.
///
/// A **link** is all the bars between two nodes when one of them is to be an edge; it is named by its lowest
/// bar. Each triangle on it gives it a **strand**: a face and the two vertices of its mesh. An edge is a
/// chain of links whose strands fit together, and each chain of strands is one of its lines.
class QORPolyBodyBarGraphBodyBuilder::Assembly {
 public:
  // Bars, cells and nodes are numbered from 1, so each table has an unused entry in front. With 5
  // as the highest bar, `_corners` gets 12 entries, and bar 5 uses the last two, 10 and 11.
  Assembly(const QORPolyBodyBarGraphBodyBuilder& options, const Graph& graph, int nbBodies,
           QORIPolyBodyFrameLayers* frames)
      : _options(options),
        _graph(graph),
        _frames(frames),
        _faceOfCell(graph.GetMaxCellIndex() + 1, -1),
        _corners(2 * graph.GetMaxBarIndex() + 2),
        _links(graph.GetMaxBarIndex() + 1, NoLink),
        _vertexOfNode(graph.GetMaxNodeIndex() + 1) {
    for (int i = 0; i < nbBodies; ++i) bodies.push_back(QORPolyBody::NewNative());
  }

  // The early return after the faces matters: later steps dereference the face pointers, which are
  // null where making a face failed. Vertices and edges merely record a failure and carry on, so
  // it is looked at again before anything is reported.
  HRESULT Run(Observer* observer) {
    MakeFaces();
    if (FAILED(_result)) return _result;
    MarkLinks();
    // All vertices that are needed must exist before the first chain is walked, because a walk
    // stops only at a node that has one.
    for (const int node : QORPolyBarGraphNodeIterator(_graph))
      if (NeedsVertex(node)) MakeVertex(node);
    // Chains between vertices come first; what is left then is closed loops, each of which gets a vertex.
    for (const bool isLoop : {false, true})
      for (const int node : QORPolyBarGraphNodeIterator(_graph))
        for (const int bar : BarsAt(_graph, node)) {
          // A link that is already part of an edge is `Done`, so the same chain is not made again
          // from its other end. In the first pass a node without a vertex is skipped, as starting
          // there would cut a chain in the middle.
          if (_links[bar] != Waiting || (!isLoop && !_vertexOfNode[node])) continue;
          if (!_vertexOfNode[node]) MakeVertex(node);
          MakeEdge(node, bar);
        }
    if (FAILED(_result)) return _result;
    // Compact meshes are frozen only here, after all triangles, data layers and lines have been
    // made on them.
    for (const Face& face : _faces) {
      if (_options._meshType == QORPolyMeshTypeVisitor::Compact) face.mesh->Freeze();
      _made.emplace_back(face.cell, face.face);
    }
    // Cells were made as vertices, edges, loop vertices mixed with loop edges, and then faces.
    // Sorting by dimension lets the observer hear of lower cells first; being stable, it keeps the
    // order of making within one dimension.
    std::stable_sort(_made.begin(), _made.end(), [](const auto& a, const auto& b) {
      return a.second->GetDimension() < b.second->GetDimension();
    });
    for (const auto& [tag, cell] : _made)
      if (observer) observer->ReactToCell(tag, cell);
    return S_OK;
  }

  std::vector<zul::SharedPtr<QORPolyBody>> bodies;

 private:
  // Mesh vertex v belongs to `sides[v - 1]`, so an entry must be added for each vertex in the
  // order in which the mesh numbers them. `cell` is the tag under which the face is reported.
  struct Face {
    int cell;
    zul::SharedPtr<QORPolyMeshImpl> mesh;
    QORPolyFace* face;
    std::vector<std::pair<int, int>> sides;  ///< for each vertex of the mesh the node and bar of one corner
  };
  /// Where a corner of the graph lies in the bodies.
  struct Corner {
    int face = -1;   ///< in `_faces`; -1 where the side has no triangle
    // 0 also where there is no triangle, since the mesh numbers its vertices from 1; most tests
    // for an empty side use this.
    int vertex = 0;  ///< of its mesh
    auto operator<=>(const Corner&) const = default;
  };
  struct Strand {
    int face;
    int from, to;   ///< vertices of its mesh
    bool isOnLeft;  ///< where its triangle lies
  };
  using Strands = Poly::SmallVector<Strand, 4>;
  // Only the lowest bar of a link carries its state. It goes from `Waiting` to `Done` when a chain
  // takes it up; the other bars stay at `NoLink`.
  enum Link : char { NoLink, Waiting, Done };

  // Notes a failure without stopping the work, so callers must still guard against null results
  // themselves.
  void Check(bool isMade) {
    if (!isMade) _result = FirstFailure(_result, E_FAIL);
  }

  // The mapping counts bodies from 1, and what it cannot place goes to the first body. With two
  // bodies, index 2 gives `bodies[1]`, while 0 and 3 both give `bodies[0]`.
  QORPolyBody& GetBody(int cell) const {
    const auto* const mapping = _options._mapping;
    const unsigned index =
        mapping ? mapping->getPolyBodyFromBarGraphTag(mapping->getBarGraphParentCellTagFromManifold(cell))
                : 0;
    return *bodies[index >= 1 && index <= bodies.size() ? index - 1 : 0];
  }

  // The node must be an end of the bar, as any node but the first counts as the second. Bar 5 has
  // its corner at the first node in entry 10 and that at the second in 11.
  Corner& GetCorner(int node, int bar) { return _corners[2 * bar + (node != _graph.Node0(bar))]; }

  // ---- faces ----

  void MakeFaces() {
    // Faces come in the order of their cells, which is that of the input.
    std::vector<bool> hasTriangles(_faceOfCell.size());
    // Cells that have lost all their triangles must not yield an empty face, so those in use are
    // marked first.
    _graph.ForEachTriangle([&](const Graph::Triangle& triangle) {
      hasTriangles[_graph.GetAdjacentFace(triangle.nodes[0], triangle.bars[0])] = true;
    });
    for (int cell = 1; cell < static_cast<int>(_faceOfCell.size()); ++cell) {
      if (!hasTriangles[cell]) continue;
      const int origin = _graph.GetOriginCell(cell);
      // Pieces share the entry of their origin. If cells 3 and 7 both have triangles and 7 comes
      // from 3, then 3 makes the face and 7 finds it there. This works even if the origin itself
      // has no triangles left: the first piece then makes the face and gives it its tag.
      int& face = _faceOfCell[_options._joinPieces && origin ? origin : cell];
      if (face < 0) {
        face = static_cast<int>(_faces.size());
        _faces.push_back(
            {cell, zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New()), nullptr, {}});
      }
      _faceOfCell[cell] = face;
    }
    // Triangles refer to mesh vertices by number, so the vertices at all nodes must be there
    // before the first triangle is added.
    for (const int node : QORPolyBarGraphNodeIterator(_graph)) MakeMeshVertices(node);
    _graph.ForEachTriangle([&](const Graph::Triangle& triangle) {
      const auto at = [&](int i) { return GetCorner(triangle.nodes[i], triangle.bars[i]); };
      int number;
      Check(
          SUCCEEDED(_faces[at(0).face].mesh->AddTriangle(at(0).vertex, at(1).vertex, at(2).vertex, number)));
    });
    // The face is made from the finished mesh. Data is written afterwards, as the frame layers are
    // looked up by the face.
    for (Face& face : _faces) {
      face.face = GetBody(face.cell).MakeFace(face.mesh.get());
      Check(face.face);
      if (face.face) WriteData(face);
    }
  }

  /// The corners of one face that have the same data share a vertex.
  void MakeMeshVertices(int node) {
    // Holds one bar for each mesh vertex made at this node, to compare later corners with. Six
    // triangles of one face around a node give one vertex if their data agree, and two if a
    // texture seam parts them into two groups.
    Poly::SmallVector<int, 8> firstBars;
    for (const int bar : BarsAt(_graph, node)) {
      if (Graph::Triangle triangle; !_graph.GetTriangle(node, bar, triangle)) continue;
      Corner& corner = GetCorner(node, bar);
      corner.face = _faceOfCell[_graph.GetAdjacentFace(node, bar)];
      const int* const same = std::find_if(firstBars.begin(), firstBars.end(), [&](int other) {
        return GetCorner(node, other).face == corner.face &&
               _graph.GetSurfaceLayers().HaveEqualData(_graph.GetSurfaceVertex(node, bar),
                                                       _graph.GetSurfaceVertex(node, other),
                                                       DataVector::AllTypes);
      });
      if (same != firstBars.end()) {
        corner.vertex = GetCorner(node, *same).vertex;
        continue;
      }
      firstBars.push_back(bar);
      Check(SUCCEEDED(_faces[corner.face].mesh->AddVertex(_graph.GetPosition(node), corner.vertex)));
      // Done only for a new vertex, which keeps `sides` in step with the numbers of the mesh.
      _faces[corner.face].sides.emplace_back(node, bar);
    }
  }

  /// The mean normal, by angle, of the triangles that the corner reaches without crossing a sharp bar.
  QORMathVector ComputeNormal(int node, int start, int frame) const {
    // `_sharpBars` must be set; `WriteData` asks for computed normals only then.
    const auto isSharp = [&](int bar) { return _options._sharpBars->Contains(bar); };
    const auto normalOf = [&](int bar) {
      Graph::Triangle triangle;
      if (!_graph.GetTriangle(node, bar, triangle)) return QORMathVector();
      const auto at = [&](int i) { return _graph.GetPosition(triangle.nodes[i], frame); };
      return QORPolyComputeTriangleNormal(at(0), at(1), at(2)) * (at(1) - at(0)).GetAngleTo(at(2) - at(0));
    };
    QORMathVector sum;
    int bar = start;
    // The triangle at a bar lies between that bar and the previous one, so going to the next bar
    // crosses the current one. Hence the triangle is added before the test for a sharp bar.
    do {
      sum += normalOf(bar);
      bar = isSharp(bar) ? 0 : _graph.NextBarInFan(node, bar);
    } while (bar && bar != start);
    // A walk that came back to its start has seen the whole fan. Otherwise the rest lies the other
    // way, up to a sharp bar or the open end. With bars 1 to 4 around a node and 2 and 4 sharp,
    // starting at 1 adds 1 and 2 and then stops at 4; starting at 2 adds 2, then 1, and gives the
    // same sum.
    if (!bar)
      for (bar = _graph.PreviousBarInFan(node, start); bar && !isSharp(bar);
           bar = _graph.PreviousBarInFan(node, bar))
        sum += normalOf(bar);
    return sum;
  }

  /// Writes what `read(node, bar)` gives for each vertex into the layers that `make(frame)` gives: the mesh's
  /// own for frame -1.
  template <class Make, class Read>
  void WriteLayer(const Face& face, bool withFrames, const Make& make, const Read& read) const {
    // With two frames the passes are -1, 0 and 1, which read frames 0, 0 and 1. Without frame
    // layers, or for data that does not vary by frame, only the first pass is made.
    for (int frame = -1; frame < (_frames && withFrames ? _graph.GetNbFrames() : 0); ++frame) {
      const auto layer = make(frame);
      int vertex = 0;
      for (const auto& [node, bar] : face.sides)
        if (layer) layer->Set(++vertex, read(node, bar, std::max(frame, 0)));
    }
  }

  void WriteData(const Face& face) const {
    const auto makePositions = [&](int frame) {
      // The mesh received its own positions with its vertices, so the pass for frame -1 has
      // nothing to write.
      return frame < 0 ? nullptr : _frames->GetVertexPositionLayer(*face.face, frame + 1);
    };
    const auto makeNormals = [&](int frame) {
      face.mesh->AddVertexNormalLayer();
      return frame < 0 ? face.mesh->GetVertexNormalLayer()
                       : _frames->GetVertexNormalLayer(*face.face, frame + 1);
    };
    const auto makeTextures = [&](int frame) {
      face.mesh->AddVertexTextureCoordLayer();
      return frame < 0 ? face.mesh->GetVertexTextureCoordLayer()
                       : _frames->GetVertexTextureCoordLayer(*face.face, frame + 1);
    };
    WriteLayer(face, true, makePositions,
               [&](int node, int, int frame) { return _graph.GetPosition(node, frame); });
    // When sharp bars are given, normals are computed from the triangles and the normals stored in
    // the graph are passed over below.
    if (_options._sharpBars)
      WriteLayer(face, true, makeNormals,
                 [&](int node, int bar, int frame) { return ComputeNormal(node, bar, frame).Normalized(); });

    for (int l = 0; l < _graph.GetNbDataLayers(); ++l) {
      const DataVector& layer = _graph.GetSurfaceLayers().GetLayer(l);
      // Only frame 0 is asked. A layer that has no value there for any vertex of this face is left
      // off its mesh.
      const auto hasValue = [&](const std::pair<int, int>& side) {
        return layer.Get(0, _graph.GetSurfaceVertex(side.first, side.second)) != nullptr;
      };
      if (std::none_of(face.sides.begin(), face.sides.end(), hasValue)) continue;
      const auto read = [&](int node, int bar, int frame) {
        // A vertex without a value still needs an entry, because the layer is filled for the whole
        // mesh; it gets a default vector.
        const QORMathVector* const value = layer.Get(frame, _graph.GetSurfaceVertex(node, bar));
        return value ? *value : QORMathVector();
      };
      // The graph keeps every kind of data as vectors: a double is in x, texture coordinates are
      // in x and y. Doubles are written to the mesh alone, not to the frames.
      if (layer.type == DataVector::Doubles)
        WriteLayer(
            face, false, [&](int) { return Poly::AddNewLayer(*face.mesh, layer.name.c_str()); },
            [&](int node, int bar, int frame) { return read(node, bar, frame).x; });
      else if (layer.type == DataVector::TextureCoordinates)
        WriteLayer(face, true, makeTextures, [&](int node, int bar, int frame) {
          const QORMathVector value = read(node, bar, frame);
          return QORMathPoint2D(value.x, value.y);
        });
      else if (!_options._sharpBars)
        WriteLayer(face, true, makeNormals,
                   [&](int node, int bar, int frame) { return read(node, bar, frame).Normalized(); });
    }
  }

  // ---- links ----

  /// The strands from a node to a neighbour, sorted by face and side.
  Strands GetStrands(int from, int to) {
    // Each bar has a triangle on either side at most. The left one has its corner at `from` on the
    // bar itself, the right one at `to`; the other end is found at the next bar of the fan, which
    // belongs to the same triangle.
    Strands strands;
    for (const int bar : BarsAt(_graph, from)) {
      if (_graph.GetMate(bar, from) != to) continue;
      if (const Corner left = GetCorner(from, bar); left.vertex)
        strands.push_back({left.face, left.vertex, GetCorner(to, _graph.NextBarInFan(to, bar)).vertex, true});
      if (const Corner right = GetCorner(to, bar); right.vertex)
        strands.push_back(
            {right.face, GetCorner(from, _graph.NextBarInFan(from, bar)).vertex, right.vertex, false});
    }
    // The fixed order lets strands of successive links be matched by their position, on which both
    // `NeedsVertex` and `MakeFaceEdge` rely.
    std::sort(strands.begin(), strands.end(), [](const Strand& a, const Strand& b) {
      return std::tie(a.face, a.isOnLeft, a.from, a.to) < std::tie(b.face, b.isOnLeft, b.from, b.to);
    });
    return strands;
  }

  // A wire bar counts if its cell is free, even when no edges are asked for. All others need
  // `_edges` and at least one triangle.
  bool IsToBeEdge(int bar) {
    if (_graph.IsWireBar(bar)) return _graph.IsFreeCell(_graph.GetBarCell(bar));
    if (!_options._edges) return false;
    const int a = _graph.Node0(bar), b = _graph.Node1(bar);
    const Corner left = GetCorner(a, bar), right = GetCorner(b, bar);
    if (!left.vertex && !right.vertex) return false;
    // Plain means that the mesh runs on across the bar: at both ends the triangles on its two
    // sides use the same vertex of the same face. A seam in the data, or another face beyond,
    // makes it not plain.
    const bool isPlain = left.vertex && right.vertex && left == GetCorner(a, _graph.NextBarInFan(a, bar)) &&
                         right == GetCorner(b, _graph.NextBarInFan(b, bar));
    // An edge that has only parted two pieces of one face goes when these are one again.
    const bool isHealed = isPlain && _graph.GetAdjacentFace(a, bar) != _graph.GetAdjacentFace(b, bar) &&
                          !_graph.GetOriginCell(_graph.GetBarCell(bar));
    if (_graph.IsEdgeBar(bar)) return !isHealed;
    if (!_graph.IsBoundaryBar(bar)) return !isPlain;
    if (_options._boundaryEdges) return true;
    // Triangles that are turned against each other share no bar, but their faces still hold together.
    const Strands strands = GetStrands(a, b);
    return strands.front().face != strands.back().face;
  }

  void MarkLinks() {
    // Several bars of one link may qualify; all of them mark the same lowest bar, so the link
    // becomes one edge.
    for (const int bar : QORPolyBarGraphBarIterator(_graph))
      if (IsToBeEdge(bar)) _links[_graph.FindBar(_graph.Node0(bar), _graph.Node1(bar))] = Waiting;
  }

  /// The edge cell of a link.
  int GetCell(int link) const {
    // The first bar of the link that belongs to an edge decides. 0 means that the edge arose from
    // the faces alone, and it is reported with tag 0.
    const int node = _graph.Node0(link);
    for (const int bar : BarsAt(_graph, node))
      if (_graph.GetMate(bar, node) == _graph.Node1(link) && _graph.IsEdgeBar(bar))
        return _graph.GetBarCell(bar);
    return 0;
  }

  // ---- vertices ----

  Poly::SmallVector<Corner, 8> GetCorners(int node) {
    Poly::SmallVector<Corner, 8> corners;
    for (const int bar : BarsAt(_graph, node))
      if (const Corner corner = GetCorner(node, bar); corner.vertex) corners.AppendIfNew(corner);
    return corners;
  }

  // Decides from the marked links and the corners, so it needs `MakeFaces` and `MarkLinks` to have
  // run. A node on a closed loop may get no vertex here; `Run` gives it one later.
  bool NeedsVertex(int node) {
    Poly::SmallVector<int, 4> links;
    for (const int bar : BarsAt(_graph, node))
      if (_links[bar] != NoLink) links.push_back(bar);
    const auto corners = GetCorners(node);
    const bool isVertex = _graph.GetNodeType(node) == Graph::Vertex;
    if (links.empty() && corners.empty()) return isVertex && _graph.IsFreeCell(_graph.GetNodeCell(node));
    // No edge comes here, but the node still matters where the surface touches itself or another
    // face in a point, which shows as more than one corner, or where it is a vertex of its own.
    if (links.empty())
      return _options._edges && (corners.size() > 1 || (isVertex && _graph.GetNodeCell(node)));
    // One link is the end of an edge, three or more are a branch. `WalkChain` depends on this: at
    // a node without a vertex there is just one way on.
    if (isVertex || links.size() != 2) return true;
    if (_graph.GetOriginCell(GetCell(links[0])) != _graph.GetOriginCell(GetCell(links[1]))) return true;

    // An edge passes through when every strand does, and no other corner is there.
    const Strands in = GetStrands(_graph.GetMate(links[0], node), node);
    const Strands out = GetStrands(node, _graph.GetMate(links[1], node));
    const auto fits = [](const Strand& a, const Strand& b) {
      return a.face == b.face && a.isOnLeft == b.isOnLeft && a.to == b.from;
    };
    // Two strands of one face on the same side could be joined to the next link in two ways, so
    // the edge has to end here. Sorting has put such strands next to each other.
    const auto isAmbiguous = [](const Strand& a, const Strand& b) {
      return a.face == b.face && a.isOnLeft == b.isOnLeft;
    };
    const auto isOnStrand = [&](const Corner& corner) {
      return std::any_of(out.begin(), out.end(), [&](const Strand& strand) {
        return strand.face == corner.face && strand.from == corner.vertex;
      });
    };
    // The three conditions in turn: strands pair up one to one, the pairing is unique, and each
    // mesh vertex at the node lies on a strand. The last fails, for example, where a further face
    // touches the edge in this node alone.
    return !std::equal(in.begin(), in.end(), out.begin(), out.end(), fits) ||
           std::adjacent_find(in.begin(), in.end(), isAmbiguous) != in.end() ||
           !std::all_of(corners.begin(), corners.end(), isOnStrand);
  }

  void MakeVertex(int node) {
    // A node that is no vertex in the graph, such as one where a closed loop is opened, is
    // reported with tag 0.
    const int cell = _graph.GetNodeType(node) == Graph::Vertex ? _graph.GetNodeCell(node) : 0;
    QORPolyVertex*& vertex = _vertexOfNode[node];
    // The first corner makes the vertex, and each further one is added to it as another use, so
    // all faces that meet here share it.
    if (_options._edges)
      for (const Corner& corner : GetCorners(node)) {
        const Face& face = _faces[corner.face];
        const auto point = zul::SharedPtr<QORPolySurfaceVertex>::Attach(
            QORPolySurfaceVertex::New(face.mesh.get(), corner.vertex));
        QORPolyBody& body = *face.face->GetBody();
        if (vertex)
          Check(SUCCEEDED(body.FaceAddVertex(face.face, vertex, point.get())));
        else
          vertex = body.MakeFaceVertex(face.face, point.get());
      }
    // Without corners to lie on, as at the end of a wire, the vertex gets a plain point. Its body
    // is found from its own cell or, failing that, from the cell of a bar that starts here.
    if (!vertex) {
      const auto point = zul::SharedPtr<QORPolyPoint>::Attach(QORPolyPoint::New(_graph.GetPosition(node)));
      const int fan = _graph.GetFirstFan(node);
      vertex =
          GetBody(cell || !fan ? _graph.GetNodeCell(node) : _graph.GetBarCell(fan)).MakeVertex(point.get());
    }
    Check(vertex);
    if (vertex) _made.emplace_back(cell, vertex);
  }

  // ---- edges ----

  /// The nodes from one vertex to the next.
  std::vector<int> WalkChain(int node, int link) {
    // With vertices at nodes 4 and 9 and node 7 between them, this gives 4, 7, 9. A closed loop
    // that starts at 4 ends with 4 again, because that node has been given its vertex beforehand.
    std::vector<int> nodes{node};
    while (link) {
      // Marked before looking for the next link, or the walk would turn back along the same one.
      _links[link] = Done;
      node = _graph.GetMate(std::exchange(link, 0), node);
      nodes.push_back(node);
      if (_vertexOfNode[node]) break;
      for (const int bar : BarsAt(_graph, node))
        if (_links[bar] == Waiting) link = bar;
    }
    return nodes;
  }

  void MakeEdge(int node, int link) {
    const int cell = GetCell(link);
    const std::vector<int> nodes = WalkChain(node, link);
    QORPolyVertex *const start = _vertexOfNode[nodes.front()], *const end = _vertexOfNode[nodes.back()];
    // A vertex can be missing if making it failed; the edge cannot be made without both.
    if (!start || !end) return Check(false);
    // No strands means that no triangle lies along the chain, or that edges on faces are not
    // wanted; the edge then becomes a line of points in space.
    const Strands first = _options._edges ? GetStrands(nodes[0], nodes[1]) : Strands();
    QORPolyEdge* const edge =
        first.empty() ? MakeWire(nodes, start, end) : MakeFaceEdge(nodes, first, start, end);
    Check(edge);
    if (edge) _made.emplace_back(cell, edge);
  }

  QORPolyEdge* MakeWire(const std::vector<int>& nodes, QORPolyVertex* start, QORPolyVertex* end) const {
    const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
    for (const int node : nodes) line->AppendVertex(_graph.GetPosition(node));
    return start->GetBody()->MakeEdge(line.get(), start, end);
  }

  QORPolyEdge* MakeFaceEdge(const std::vector<int>& nodes, const Strands& first, QORPolyVertex* start,
                            QORPolyVertex* end) {
    // One list of mesh vertices for each strand of the first link. Strand k of each further link
    // continues list k, which holds because `NeedsVertex` has put a vertex wherever the strands do
    // not fit one to one.
    std::vector<std::vector<int>> lines;
    for (const Strand& strand : first) lines.push_back({strand.from});
    for (std::size_t i = 1; i < nodes.size(); ++i) {
      const Strands strands = GetStrands(nodes[i - 1], nodes[i]);
      for (std::size_t k = 0; k < lines.size(); ++k) lines[k].push_back(strands[k].to);
    }

    QORPolyEdge* edge = nullptr;
    QORPolyBody& body = *start->GetBody();
    for (std::size_t k = 0; k < lines.size(); ++k) {
      // Triangles on the same vertices of one mesh share a line.
      int side = 0;
      bool isRepeated = false;
      // If the left and right strands of a face both run over mesh vertices 3, 5 and 8, the first
      // makes a line used from both sides and the second is skipped. If a seam gives them
      // different vertices, each keeps a line of its own.
      for (std::size_t other = 0; other < lines.size(); ++other)
        if (first[other].face == first[k].face && lines[other] == lines[k]) {
          isRepeated = isRepeated || other < k;
          if (first[other].isOnLeft != first[k].isOnLeft) side = Poly::BothSidesOrbit;
        }
      if (isRepeated) continue;
      const Face& face = _faces[first[k].face];
      const auto line =
          zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(face.mesh.get()));
      for (const int vertex : lines[k]) line->AppendSurfaceVertex(vertex);
      // The first strand can have no earlier copy, so it is not skipped and the edge exists before
      // other lines are added to it.
      if (k == 0) edge = body.MakeFaceEdge(face.face, start, end, line.get(), side);
      if (!edge || (k > 0 && FAILED(body.FaceAddEdge(face.face, edge, line.get(), side)))) return nullptr;
    }
    return edge;
  }

  const QORPolyBodyBarGraphBodyBuilder& _options;
  const Graph& _graph;
  // Null when no frame layers are wanted; data then goes to the meshes alone.
  QORIPolyBodyFrameLayers* const _frames;

  std::vector<Face> _faces;
  // -1 for a cell without triangles; joined pieces have the same number.
  std::vector<int> _faceOfCell;
  std::vector<Corner> _corners;  ///< of bar b at 2 b and after: at its first and its second node
  std::vector<Link> _links;      ///< by bar
  std::vector<QORPolyVertex*> _vertexOfNode;
  std::vector<std::pair<int, QORPolyCell*>> _made;  ///< with their tags
  HRESULT _result = S_OK;
};

// Puts all cells into one body. `body` and `layers` are assigned only on success, so on failure
// the caller keeps what was there; frame layers are made only if asked for.
HRESULT QORPolyBodyBarGraphBodyBuilder::Run(const Graph& graph, zul::SharedPtr<QORPolyBody>& body,
                                            Observer* observer,
                                            zul::SharedPtr<QORIPolyBodyFrameLayers>* layers) const {
  const auto frames = layers ? zul::MakeShared<QORIPolyBodyFrameLayers>() : nullptr;
  Assembly assembly(*this, graph, 1, frames.get());
  if (const HRESULT result = assembly.Run(observer); FAILED(result)) return result;
  body = assembly.bodies[0];
  if (layers) *layers = frames;
  return S_OK;
}

// Spreads the cells over as many new bodies as the span has places, which the mapping chooses
// between; the span is written only on success.
HRESULT QORPolyBodyBarGraphBodyBuilder::Run(const Graph& graph, std::span<zul::SharedPtr<QORPolyBody>> bodies,
                                            Observer* observer) const {
  // Cells that the mapping cannot place go to the first body, so there must be one.
  if (bodies.empty()) return E_INVALIDARG;
  Assembly assembly(*this, graph, static_cast<int>(bodies.size()), nullptr);
  if (const HRESULT result = assembly.Run(observer); FAILED(result)) return result;
  std::copy(assembly.bodies.begin(), assembly.bodies.end(), bodies.begin());
  return S_OK;
}
