#pragma once

#include "SharedBar.h"

namespace Poly::Bodies {

/// Makes one point of two, in all meshes, lines and cells that have them. Everything is checked before
/// anything changes.
class SharedMerge {
 public:
  /// See QORPolyMeshImpl::MergeVertices.
  static HRESULT MergeMeshVertices(QORPolyMeshImpl& mesh, int kept, int removed);
  /// See Poly::MergeCurveVertices; the two are neighbours on the lines of the edge.
  static HRESULT MergeCurveVertices(QORPolyEdge& edge, int kept, int removed);

 private:
  /// Two vertices of one mesh that become one.
  struct Pair {
    QORPolyMeshImpl* mesh;
    int kept, removed;
  };
  /// Two edges that run from the ends of the bar to one point, the apex, and will lie on each other.
  struct Fold {
    QORPolyBody* body;
    unsigned face, keptEdge, removedEdge, apex;  ///< tags
  };

  bool Plan();
  void AddPair(const SharedBar::InMesh& bar);
  bool FindFolds(const SharedBar::InMesh& bar);

  HRESULT Run();
  void DeleteEdges();
  void HandOverPlaces();
  static void JoinEdges(const Fold& fold);
  HRESULT RemoveLeftovers();

  SharedBar _bar;  ///< a is kept, b removed
  bool _isWholeEdge = false;
  std::vector<Pair> _pairs;  ///< in the order in which they merge
  std::vector<Fold> _folds;
  /// The faces on the meshes, which may be deleted on the way, by body and tag.
  std::vector<std::pair<QORPolyBody*, unsigned>> _faces;
};

}  // namespace Poly::Bodies
