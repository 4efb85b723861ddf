#pragma once

#include <atomic>

#include "PolySmallMap.h"
#include "QORIPolyVertexLayer.h"
#include "QORPolyBodyRayCastingOper.h"
#include "QORPolyBodyRayHits.h"
#include "TransformNormals.h"

namespace Poly::Rays {

class PolyRayTree;
class QORPolyBVHRay;

}  // namespace Poly::Rays

/// Leads one ray after the other through the trees of objects and gathers its hits. One for each thread: it
/// keeps what it found out about the objects.
class QORPolyBodyRayDescent {
 public:
  /// `stop`, which may be null, is raised by an observer and looked at between leaves. About `nbRays` rays
  /// will follow.
  QORPolyBodyRayDescent(const QORPolyBodyRayCastingOper& oper, std::atomic<bool>* stop, std::size_t nbRays);

  /// The direction is a unit vector.
  void Begin(const QORMathPoint& origin, const QORMathVector& direction, double radius, int rayId);
  /// Through one object, given by its leaf in the scene's tree.
  HRESULT Run(const QORBVHNodeConst& objectNode);
  /// Puts the hits since `Begin` into an empty result, in their order. Of hits that are equal in all that
  /// counts, that in the first triangle of the first face stays.
  void TakeResult(QORPolyBodyRayCastingIntersection& result);

  /// Whether an observer wants that result to be thrown away.
  bool IsDropped() const { return _dropped; }
  bool IsStopped() const { return _stop && _stop->load(std::memory_order_relaxed); }
  /// How far a ray reaches back behind its origin.
  double GetBehind() const { return _oper._keepOrigin ? _oper._tolerance.GetLengthEpsilon() : 0.0; }

 private:
  struct Line {
    QORMathPoint origin;
    QORMathVector direction;
  };
  /// The ways between the frames of the world, of an object's tree and of its body.
  struct Frames {
    QORMathTransformation worldToTree, treeToBody, bodyToWorld;
    TransformNormals normalToWorld;
  };
  /// An object of the scene.
  struct Object {
    Object() {}  // spares clearing it all before it is filled
    int id;
    const QORBVHTree* tree;
    std::optional<Frames> frames;  ///< nothing where all three are the same, as for most objects
    bool flat = false;             ///< its position leaves no volume

    QORMathPoint ToWorld(const QORMathPoint& inBody) const {
      return frames ? frames->bodyToWorld * inBody : inBody;
    }
    QORMathVector NormalToWorld(const QORMathVector& inBody) const {
      return frames ? frames->normalToWorld(inBody) : inBody;
    }
  };
  /// What the hits in a face have in common.
  struct Face {
    zul::SharedPtr<QORCellId> id;                              ///< null where callers know one
    zul::SharedPtr<QORIPolySurfaceVertexNormalLayer> normals;  ///< null: its triangles are flat
  };

  void FillObject(const QORBVHNodeConst& leaf, Object& object) const;
  Poly::Rays::QORPolyBodyRayHits& GetHits();
  /// The ray's hits in the triangles of one leaf; false ends the way through the object.
  bool ProcessLeafNode(const Object& object, const QORBVHNodeConst& leaf,
                       const Poly::Rays::QORPolyBVHRay& way, const Line& local);
  /// The ray's hits in all triangles of the object. Where only the nearest one is wanted, those that may be
  /// it are among them.
  void FindHits(const Object& object, const Poly::Rays::PolyRayTree& tree, const Line& local);
  /// Hits are farther than this from the origin.
  double GetFirst() const { return _oper._keepOrigin ? -GetBehind() : _oper._tolerance.GetResolution(); }
  /// Where only the nearest hit is wanted, and the next one lies at that distance: drops the others if all of
  /// them are clearly farther.
  void DropFartherThan(double distance);
  /// Asks the observers about a hit, whose triangle is given in the frame of the body, and keeps it unless
  /// they object. An identifier of the face that lives as long as its owner may be given, too.
  void AddHit(const Object& object, QORPolyFace& face, int triangle, QORPolyBodyProjectedPoint& place,
              const QORMathPoint& point, double distance, QORCellId* id = nullptr,
              const QORPolyRefCounted* ownerOfId = nullptr);

  const QORPolyBodyRayCastingOper& _oper;
  std::atomic<bool>* _stop;
  std::size_t _hitsTogether;                              ///< a block of memory takes so many
  std::shared_ptr<Poly::Rays::QORPolyBodyRayHits> _hits;  ///< the block; null before the first hit
  Poly::SmallMap<QORBVHNodeConst, Object, 4> _known;
  Poly::SmallMap<QORPolyFace, Face, 8> _faces;

  // Of the current ray.
  Line _line;  ///< in the world
  double _radius = 0.0;
  int _rayId = 0;
  std::size_t _firstHit = 0;
  // Where only the nearest hit is wanted, its distance so far, and that up to which others are as near.
  double _nearest = 0.0, _farthest = 0.0;
  bool _dropped = false;
  QORPolyBodyRayCastingObserver::Status _status{};  ///< in the current object
};
