#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "PolyMap.h"
#include "PolyOverlayKeys.h"
#include "PolyOverlayResultAssembly.h"

class QORPolyBodyNaryObserverConcatenator;
class QORPolyOverlayDebug;

namespace PolyOverlay {
class ResultFaceBuilder;
class ResultVolumeBuilder;
}  // namespace PolyOverlay

/// Turns the triangles of an overlay that an operator has chosen into a new body, and tells an observer from
/// which operand cells each of its cells comes. One object builds one body:
///
/// 1. `BeginBody`;
/// 2. for each face either `AddTriangle` several times and then `BuildFaces`, or `AddFaceFromMesh`;
/// 3. if the volumes on the two sides of dropped triangles are to be one, `MergeVolumes`;
/// 4. `EndBody`, which adds vertices, edges and volumes; or `AbandonBody` after a failure.
class QORPolyOverlayBodyBuilder {
 public:
  struct TriangleToAdd {
    int triangle;
    int vertices[3];  ///< as the mesh of the overlay face has them
    int orientation;  ///< below 0: the triangle is turned over
    int group = 0;    ///< the triangles of one group make one face
  };
  struct FaceToAdd {
    QORPolyOverlayFace* face;
    bool sameOrientation;
    std::vector<TriangleToAdd> triangles;
    int orientation = 0;  ///< of the whole mesh; 0 for the triangles alone
  };
  /// Returns true for a triangle that belongs to the result.
  using TriangleTest = std::function<bool(const PolyOverlay::Triangle&)>;

  /// The transformation is only handed to the observer. Small cells are removed only when the options hold a
  /// tolerance set. All pointers may be null.
  QORPolyOverlayBodyBuilder(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
                            QORPolyBodyNaryObserver* observer, bool removeSmallCells,
                            QORPolyOverlayDebug* debug);
  /// This form adds no contacts to the overlay, and so never splits a face at its non-manifold bars.
  QORPolyOverlayBodyBuilder(const QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
                            QORPolyBodyNaryObserver* observer, bool removeSmallCells,
                            QORPolyOverlayDebug* debug);
  ~QORPolyOverlayBodyBuilder();

  /// By default all triangles that are in play belong to the result.
  void SetTriangleTest(TriangleTest test) { _triangleTest = std::move(test); }
  /// The triangles take their corners from this surface where it has changed them. It has to outlive the
  /// builder.
  void SetSurface(const PolyOverlay::RoundedSurface& surface) { _assembly.surface = &surface; }
  /// Whether vertices and edges are found from the borders between the result's faces (the default with
  /// iterative construction), rather than carried over from the operands and completed along the contacts.
  void SetUseVertexAndEdgeBuilder(bool on) { _useVertexAndEdgeBuilder = on; }
  /// Whether an edge ends at every vertex of every operand that it meets, not only at those of the first.
  void SetStrictContinuation(bool on) { _strictContinuation = on; }
  /// Whether `EndBody` fails when the result is open although all operands are closed. If it also removes
  /// fins, it fails as well when contacts have made the result cross itself.
  void SetRefusesNewFaults(bool on) { _refusesNewFaults = on; }
  /// Whether triangles that lie back to back are left out. The faces are then made by `EndBody`.
  void SetRemovesFins(bool on) { _removesFins = on; }

  /// `keptOperands` are the indices of those whose cells take part. `dimensions` tells whether the result is
  /// made of points, wires, skins and solids; a solid gets volumes only with `solid`. With `rebuildOperand`
  /// the body only copies faces, edges and vertices of the operands as they stand, and takes no notice of
  /// contacts.
  HRESULT BeginBody(const QORSetOfInt& keptOperands, const bool dimensions[4], bool rebuildOperand,
                    bool native, bool solid);

  /// Makes room for the triangles of the next face.
  void ReserveTriangles(std::size_t size);
  void AddTriangle(int triangle, const int vertices[3], int orientation) {
    _triangles.push_back({triangle, {vertices[0], vertices[1], vertices[2]}, orientation});
  }
  /// Makes a face of the triangles that were added since the last call, or several faces where they meet at
  /// non-manifold bars. `sameOrientation` says that the same lies on both sides. E_FAIL without triangles.
  HRESULT BuildFaces(QORPolyOverlayFace* face, bool sameOrientation);
  /// Makes a face of the whole mesh, turned over when the orientation is negative. S_FALSE before
  /// `BeginBody`.
  HRESULT AddFaceFromMesh(QORPolyOverlayFace* face, int orientation, bool sameOrientation);

  /// A vertex or a bar of a wire that lies on no face of the result, and the overlay volume in which it lies.
  void AddIndependantVertex(const PolyOverlay::Tip& tip, int volume) {
    _independentVertices.Insert(tip, volume);
  }
  void AddIndependantEdge(const PolyOverlay::Bar& bar, int volume) { _independentEdges.Insert(bar, volume); }

  /// Whether the body that is begun will get volumes; if not, `MergeVolumes` has no effect.
  bool BuildsVolumes() const { return _volumes != nullptr; }
  /// Makes each overlay volume one with its representative, and drops those that are not kept.
  HRESULT MergeVolumes(const QORMapOfIntToInt& representatives, const QORSetOfInt& keptVolumes,
                       const QORSetOfInt& volumesWithoutFiliation);

  /// The caller releases the result. A body without cells is a success, but is not handed out. S_FALSE when
  /// no body is begun.
  HRESULT EndBody(QORPolyBody*& result);
  /// Lets go of the body, and tells the observer that the operation has ended with this code, which is
  /// returned.
  HRESULT AbandonBody(HRESULT code);

  /// After `EndBody`: whether some edge has the same face on both sides.
  bool HasSeam() const { return _assembly.hasSeam; }

 private:
  class VertexAndEdgeBuilderObserver;

  HRESULT PrepareOverlay();
  HRESULT MakeFaces(QORPolyOverlayFace* face, std::vector<TriangleToAdd>& triangles, bool sameOrientation);
  HRESULT MakeWaitingFaces();
  HRESULT BuildVerticesAndEdges();
  void UpdateDimensions();
  HRESULT PostProcess();
  bool HasNewGap() const;
  /// Ends the operation for observers and debug context.
  HRESULT Finish(HRESULT code, QORPolyBody*& result);

  PolyOverlay::ResultAssembly _assembly;
  const QORMathTransformation* _transformation;
  QORPolyOverlayDebug* _debug;
  /// Stands between the builder and the caller's observer when cells may still go after they were reported.
  std::unique_ptr<QORPolyBodyNaryObserverConcatenator> _concatenator;
  std::unique_ptr<PolyOverlay::ResultVolumeBuilder> _volumes;  ///< null when the body gets none
  std::unique_ptr<PolyOverlay::ResultFaceBuilder> _faces;

  TriangleTest _triangleTest;
  std::vector<TriangleToAdd> _triangles;
  Poly::Map<PolyOverlay::Tip, int> _independentVertices;
  Poly::Map<PolyOverlay::Bar, int> _independentEdges;
  bool _mayAddContacts = true;
  bool _removeSmallCells;
  bool _useVertexAndEdgeBuilder;
  bool _strictContinuation = false;
  bool _refusesNewFaults = false;
  bool _removesFins = false;
  std::vector<FaceToAdd> _waitingFaces;  ///< while fins may still go
};
