#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "QORPolyBody.h"
#include "QORPolyBodyBarVertexDataComputer.h"

namespace BarOps {

/// Splits and collapses single bars of a body. The data of the new or surviving vertex are computed before
/// anything changes, and are written in the middle of the edit, by observers on the meshes and curves:
/// whoever else listens finds them in place.
///
/// The edits answer S_FALSE, and change nothing, when the body refuses them.
class BarEditor {
 public:
  /// A bar, or a pair of merged vertices, in the mesh of one face.
  struct InFace {
    QORPolyFace* face;
    int a, b;
  };

  /// Listens to the editable faces of the body and to its edges, as long as it lives.
  BarEditor(const QORPolyBody& body, QORPolyBodyBarVertexDataComputer& computer);
  ~BarEditor();
  BarEditor(const BarEditor&) = delete;
  BarEditor& operator=(const BarEditor&) = delete;

  HRESULT Split(const QORPolyBodyBarLight& bar, double ratio);
  /// Of the last split: both halves, then a bar from the new vertex across each triangle that was cut.
  const std::vector<InFace>& GetNewBars() const { return _newBars; }
  /// The new vertex in the numbers of the bar's cell.
  int GetNewVertex() const { return _newVertex; }

  /// The survivor goes to `point`. The other vertex is removed from its meshes.
  HRESULT Collapse(const QORPolyBodyBarLight& bar, bool keepFirst, double ratio, const QORMathPoint& point);
  /// Of the last collapse, in each face: a has survived, b is gone.
  const std::vector<InFace>& GetMerges() const { return _merges; }

 private:
  class MeshObserver;
  class CurveObserver;

  /// Computes the data in all faces and curves of the bar. Without a point, that is computed as well.
  HRESULT Prepare(const QORPolyBodyBarLight& bar, double ratio, const QORMathPoint* point);
  HRESULT PrepareOnEdge(const QORPolyBodyBarLight& bar, double ratio, const QORMathPoint* point);
  MeshObserver* Find(const QORPolyFace* face) const;
  /// Forgets the data, and turns the body's code into ours.
  HRESULT Finish(HRESULT code, bool isDone);

  QORPolyBodyBarVertexDataComputer& _computer;
  std::unordered_map<const QORPolyFace*, zul::SharedPtr<MeshObserver>> _meshes;
  std::unordered_map<const QORIPolyCurve*, zul::SharedPtr<CurveObserver>> _curves;

  // The edit under way.
  InFace _edited{};  ///< the bar in the mesh on which the edit is called
  std::vector<MeshObserver*> _preparedMeshes;
  std::vector<CurveObserver*> _preparedCurves;
  std::vector<InFace> _newBars, _merges;
  int _newVertex = 0;
};

}  // namespace BarOps
