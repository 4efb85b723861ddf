#pragma once

#include <functional>
#include <vector>

#include "PolyRemeshingLooseFaces.h"

namespace Poly::Remeshing {

/// Finds the vertices of edges that the decimation of each face beside them removes, by decimating all faces
/// until they agree. A vertex that one face has to keep is locked in the others.
class EdgeAgreement {
 public:
  /// The constraints of one face, as QORPolyMeshRemeshOper takes them.
  struct Constraints {
    QORRawCollint vertices, statuses;
    QORMapOfIntToInt places;  ///< of each vertex in the two lists

    int& StatusOf(int vertex) { return statuses[*places.Find(vertex)]; }
  };
  /// Decimates a fresh copy of that face under these constraints. It has to depend on nothing else.
  using Decimate = std::function<HRESULT(int face, Constraints& constraints)>;

  /// With `locksFreeBorders`, a vertex that stays is locked also where its edge has no other face.
  EdgeAgreement(const LooseFaces& loose, const LooseFaces::Faces& faces, bool locksFreeBorders);

  /// Returns the first answer of `decimate` that is not S_OK. The last call for each face is the one that
  /// holds.
  HRESULT Run(const Decimate& decimate);
  /// The constraints under which a face was last decimated.
  Constraints GetConstraints(int face) const;

 private:
  void LockWhatStayed(std::vector<bool>& hasChanged);

  const LooseFaces& _loose;
  const LooseFaces::Faces& _faces;
  bool _locksFreeBorders;
  std::vector<Constraints> _constraints;
};

}  // namespace Poly::Remeshing
