#pragma once

#include <functional>
#include <vector>

#include "PolyRemeshingLooseFaces.h"

namespace Poly::Remeshing {

/// Finds the vertices of edges that the decimation of each face beside them removes, by decimating all faces
/// until they agree. A vertex that one face has to keep is locked in the others.
///
/// A face knows nothing of the bars of the others, so two may come to join the same two points. Then the
/// surroundings of one of those points are locked, and if the bar is the work of a flip, its face loses its
/// flips.
class EdgeAgreement {
 public:
  /// The constraints of one face, as QORPolyMeshRemeshOper takes them.
  struct Constraints {
    QORRawCollint vertices, statuses;
    QORMapOfIntToInt places;  ///< of each vertex in the two lists
    bool allowsFlips = true;

    int& StatusOf(int vertex) { return statuses[*places.Find(vertex)]; }
    /// Returns false, and changes nothing, when the vertex has a status already.
    bool Add(int vertex, int status);
    /// Returns false when it was locked already.
    bool Lock(int vertex);
  };
  /// Decimates a fresh copy of the mesh of that face under these constraints. It has to depend on nothing
  /// else.
  using Decimate = std::function<HRESULT(int face, QORIPolyMesh& copy, Constraints& constraints)>;

  /// With `locksFreeBorders`, a vertex that stays is locked also where its edge has no other face.
  EdgeAgreement(const LooseFaces& loose, const LooseFaces::Faces& faces, bool locksFreeBorders);

  /// Returns the first answer of `decimate` that is not S_OK. The last call for each face is the one that
  /// holds.
  HRESULT Run(const Decimate& decimate);
  /// The constraints under which a face was last decimated.
  Constraints GetConstraints(int face) const;
  /// Locks so many vertices of the input, those nearest to a point that are not locked yet. `Run` is due
  /// again then. Returns false if there are none.
  bool LockNearest(int face, const QORMathPoint& point, std::size_t count);
  /// The faces as they were last decimated, with what is left of their polylines.
  LooseFaces::Faces& GetDecimated() { return _decimated; }
  /// For faces that were made from the decimated ones: takes the flips from those that have double bars.
  /// Returns whether any had them still; `Run` is due again then.
  bool StopFlipsAtDoubleBars(const LooseFaces::Faces& results);

 private:
  bool IsAnyDue() const;
  void LockWhatStayed();
  void PreventDoubleBars();
  void StopFlips(int face);

  const LooseFaces& _loose;
  const LooseFaces::Faces& _faces;
  bool _locksFreeBorders;
  std::vector<Constraints> _constraints;
  LooseFaces::Faces _decimated;
  std::vector<bool> _isDue;  ///< by face: its constraints have changed since it was decimated
};

}  // namespace Poly::Remeshing
