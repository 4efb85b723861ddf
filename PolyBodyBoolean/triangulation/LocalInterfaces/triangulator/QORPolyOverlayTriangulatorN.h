#pragma once

#include <functional>
#include <limits>
#include <memory>
#include <span>

#include "PolyOverlayForward.h"
#include "QORMathPoint.h"
#include "QORResult.h"

class QORPolyOverlayClusterManager;
class QORPolyOverlayDebug;
class QORPolyPolygon2D;

namespace Poly::Overlay {
class PermanentClusterManager;
}

/// Cuts the triangles of an overlay along its contacts, so that afterwards every point joins two tips.
///
/// It works in two stages. `ProcessContacts` leaves the meshes alone: it turns contacts into implicit tips
/// and bars, and splits these until no two of them cross. `Triangulate` then draws each touched triangle in
/// its barycentric chart, triangulates the drawing and writes the pieces into the face's mesh. New vertices
/// are rounded to doubles, so the pieces may have new contacts: see `QORPolyBodyOverlayIterativeBuilder`.
///
/// Each operation returns the first failure of its steps, and the overlay keeps what was done before it.
class QORPolyOverlayTriangulatorN {
 public:
  class ContactOperators;
  class PostProcess;
  class TransferElement;
  class TriangulateAndUpdateOperator;

  /// Gives the position that a tip will have once its cluster is reconciled.
  using TipPosition = std::function<QORMathPoint(const QORPolyOverlayTip&)>;
  /// Gives the one position of a cluster of tips, which is never empty.
  using ClusterPosition = std::function<QORMathPoint(std::span<QORPolyOverlayTip* const>)>;

  /// The stages that resolve contacts which cross inside a triangle. They may be combined.
  enum TriangleContactMode : unsigned {
    NoTriangleContacts = 0,
    FirstIntersections = 0x1,           ///< one search, whose crossings are applied in a fixed order
    IntersectionsWithCompletion = 0x2,  ///< searches, and transfers through patches, until nothing changes
    IntersectionsWithoutConstruction = 0x4  ///< makes no new tip; left out when the one before is chosen
  };
  /// What the bars that coincide with a bar learn when that one is split.
  enum TransferMode : int { NoTransfer = 0, TransferWithTipClusters = 1, TransferWithAllClusters = 2 };

  struct Options {
    Options();

    void SetFlagA(bool isOn) { usePermanentClusters = isOn; }
    void SetFlagB(bool isOn) { perTriangleBarGraphStep = isOn; }
    void SetFlagC() { trackPendingElements = true; }
    bool GetFlagA() const { return usePermanentClusters; }
    /// Makes the triangulation tolerant. With `withContactMode`, contacts inside triangles are resolved too.
    void SetTolerance(ClusterPosition position, double distance, bool withContactMode);
    /// The same, and tips are clustered within half of the distance.
    void SetTipClusterTolerance(double distance, bool withContactMode);
    /// Both return whether that kind of tolerance is on, and write the distance where one is asked for.
    bool GetTolerance(double* distance = nullptr) const;
    bool GetTipClusterTolerance(double* distance = nullptr) const;

    /// The cluster manager only follows clusters and does not complete pairs.
    bool clusterManagerFlag = true;
    bool runPrePass = false;  ///< patches are rebuilt on the pieces, instead of going with their triangles
    unsigned triangleContactMode = NoTriangleContacts;
    bool tolerant = false;
    double tolerance = 0;  ///< a length
    bool tolerantTipClustering = false;
    bool usePermanentClusters = false;
    bool perTriangleBarGraphStep = false;  ///< triangles of one permanent cluster get the same pieces
    /// Tips of one operand that fall into one cluster are merged on the way.
    bool trackPendingElements = false;
    int transferMode = TransferWithAllClusters;
    /// The first stage fails as soon as it has made more tips than this. With such a limit, it also fails
    /// when the overlay has several times the points that it had.
    unsigned newTipLimit = std::numeric_limits<unsigned>::max();
    /// If above 0, tips in the middle of a straight cut are left out where the faces are flat within this
    /// length.
    double flatness = 0;
    ClusterPosition tipClusterPosition;  ///< by default that of the tip of the lowest operand
  };

  /// Hears of each triangle of a face mesh that is replaced, and then of each piece that is added for it.
  class Observer {
   public:
    virtual ~Observer() = default;
    virtual void PrepareToReplaceTriangle(QORPolyOverlayFace*, int /*triangle*/, const QORPolyPolygon2D&) {}
    virtual void ReactToNewTriangle(QORPolyOverlayFace*, int /*triangle*/) {}
  };

  /// Without a cluster manager the triangulator makes its own.
  QORPolyOverlayTriangulatorN(QORPolyBodyOverlay& overlay,
                              std::shared_ptr<QORPolyOverlayClusterManager> clusterManager);
  /// Cuts the bars and triangles of this operand only.
  QORPolyOverlayTriangulatorN(QORPolyOverlayOperand& operand,
                              std::shared_ptr<QORPolyOverlayClusterManager> clusterManager);
  ~QORPolyOverlayTriangulatorN();
  QORPolyOverlayTriangulatorN(const QORPolyOverlayTriangulatorN&) = delete;
  QORPolyOverlayTriangulatorN& operator=(const QORPolyOverlayTriangulatorN&) = delete;

  /// Makes the work objects anew. Call it after `clusterManagerFlag` or a tolerance was changed, and before a
  /// triangulator that has finished is used again.
  void Initialize(std::shared_ptr<QORPolyOverlayClusterManager> clusterManager);

  /// The first stage. With `skipSubstitution` the contacts must be between tips already. The observer is not
  /// used.
  HRESULT ProcessContacts(Observer* observer, QORPolyOverlayDebug* debug, bool skipSubstitution);
  /// The second stage, which ends with `Finish`. The positions, if given, decide the shape of the pieces.
  /// All arguments may be null.
  HRESULT Triangulate(const TipPosition* tipPosition, Observer* observer, QORPolyOverlayDebug* debug);
  /// Both stages.
  HRESULT Run(const TipPosition* tipPosition, Observer* observer, QORPolyOverlayDebug* debug);

  /// Makes the cluster manager forget its clusters.
  void ResetClusterManager();
  /// Lets go of the work objects.
  void Clear();
  /// Takes the polygons, and the contacts and elements that served only the cutting, out of the overlay; then
  /// `Clear`.
  void Finish();

  Options options;

 private:
  void MergeCoincidentTips();
  void SplitBars();
  HRESULT Abandon(HRESULT failure);
  void FlushPolygons();

  QORPolyBodyOverlay& _overlay;
  QORPolyOverlayOperand* _operand = nullptr;
  std::shared_ptr<QORPolyOverlayClusterManager> _clusterManager;
  /// Null without `usePermanentClusters`.
  std::shared_ptr<Poly::Overlay::PermanentClusterManager> _permanentClusters;
  std::unique_ptr<TransferElement> _transferElement;
  std::unique_ptr<ContactOperators> _contactOperators;
};
