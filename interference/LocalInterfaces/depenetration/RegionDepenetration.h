#pragma once

#include <array>
#include <memory>
#include <vector>

#include "PolySet.h"
#include "QORMathTransformation.h"
#include "QORPolyBodyNaryObserverConcatenator.h"
#include "QORPolyInterfDepenetrationImpl.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyPointMeshDistanceAccelerator.h"
#include "QORTolerance.h"

namespace Poly::Interferences {

/// The faces around one volume of a body.
using VolumeFaces = std::vector<QORPolyFace*>;

/// The volumes of a body in groups that hang together by common faces, in the order of the body. In a body
/// without volumes, faces that hang together by edges stand for one.
std::vector<std::vector<VolumeFaces>> FindConnectedRegions(const QORPolyBody& body);

/// Computes the depenetration vectors of one connected region of the intersection of two bodies. It works in
/// the frame of the first body, as the boolean has. Side 0 is the first body and side 1 the second.
class RegionDepenetration {
 public:
  struct Operands {
    const QORPolyBodyNaryObserverConcatenator& origins;  ///< of the cells of the intersection
    int tags[2];
    QORMathTransformation toWorld, fromSecond;
    const QORTolerance& tolerance;
  };

  RegionDepenetration(const Operands& operands, const std::vector<VolumeFaces>& region)
      : _operands(operands), _region(region) {}

  /// Null when the region gives no vertex.
  std::unique_ptr<QORPolyInterfDepenetrationImpl> Run();

 private:
  using Bar = std::array<QORMathPoint, 2>;

  /// The origin from that side of the lowest dimension, or null.
  QORPolyCell* GetLowestOrigin(const QORPolyCell& cell, int side) const;
  /// The first origin from that side of that dimension, or null.
  QORPolyCell* GetOrigin(const QORPolyCell& cell, int side, int dimension) const;
  /// The cell of that side in which a vertex of the intersection lies, or null.
  QORPolyCell* FindSupport(const QORPolyVertex& vertex, int side) const;

  void BuildBoundaries();
  void AddVertex(const QORPolyVertex& vertex);
  void AddEdges(const VolumeFaces& faces, const bool lacksVectors[2]);
  /// The shortest way that is not nothing from one of the bars to one of the others, in the world; else zero.
  QORMathVector FindShortestWay(const std::vector<Bar>& from, const std::vector<Bar>& to) const;

  const Operands& _operands;
  const std::vector<VolumeFaces>& _region;
  /// The part of the region's surface that comes from each side.
  zul::SharedPtr<QORPolyMeshImpl> _boundaries[2];
  std::unique_ptr<QORPolyPointMeshDistanceAccelerator> _accelerators[2];
  Poly::Set<const QORPolyCell*> _handled;
  std::unique_ptr<QORPolyInterfDepenetrationImpl> _record;
};

}  // namespace Poly::Interferences
