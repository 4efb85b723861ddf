#pragma once

#include <vector>

#include "PolyFunctionRef.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayTrackers.h"
#include "QORPolyOverlayTriangulatorN.h"

/// Carries tips and bars across a contact: what lies on one side of a segment or patch gets an image on the
/// other side, and a contact with that image. This is why triangles that cover each other are cut into the
/// same pieces. A transfer that finds no place on the other side throws `ExceptionHR` with E_FAIL.
class QORPolyOverlayTriangulatorN::TransferElement {
 public:
  using TipSet = PolyOverlay::KeySet<QORPolyOverlayTip*>;
  using PatchFilter = Poly::FunctionRef<bool(const QORPolyOverlayPatch*)>;
  /// For each face of a polygon, by its number: the sides of the patches that cover it.
  using FaceMap = std::vector<std::vector<QORPolyCopatch*>>;

  /// Is handed each bar, and each tip without bars, that a walk finds inside a patch. `side` is the patch's
  /// side on the walked triangle. With `onlyKnownImages` nothing is constructed: an image that the tip does
  /// not have already is left out.
  class TransferOperation {
   public:
    virtual ~TransferOperation() = default;
    virtual void TransferToBar(QORPolyOverlayBar* bar, QORPolyOverlayCoelement* side) = 0;
    virtual void TransferToTip(QORPolyOverlayTip* tip, QORPolyOverlayCoelement* side,
                               bool onlyKnownImages) = 0;
  };

  /// Transfers at once.
  class DirectTransfer : public TransferOperation {
   public:
    explicit DirectTransfer(TransferElement& transfer) : _transfer(transfer) {}
    void TransferToBar(QORPolyOverlayBar* bar, QORPolyOverlayCoelement* side) override;
    void TransferToTip(QORPolyOverlayTip* tip, QORPolyOverlayCoelement* side, bool onlyKnownImages) override;

   private:
    TransferElement& _transfer;
    TipSet _images;
  };

  struct TransferRecord {
    QORPolyOverlayElement* target;  ///< a tip or a bar
    QORPolyOverlayCoelement* side;
    bool onlyKnownImages;  ///< of a tip
  };

  /// Only notes the transfers, for `ReplayRecords`; so walks with it may run on several threads.
  class RecordingTransfer : public TransferOperation {
   public:
    /// With `splitBars` the two tips of a bar are noted in its place.
    explicit RecordingTransfer(bool splitBars) : _splitBars(splitBars) {}
    void TransferToBar(QORPolyOverlayBar* bar, QORPolyOverlayCoelement* side) override;
    void TransferToTip(QORPolyOverlayTip* tip, QORPolyOverlayCoelement* side, bool onlyKnownImages) override;
    const std::vector<TransferRecord>& GetRecords() const { return _records; }

   private:
    bool _splitBars;
    std::vector<TransferRecord> _records;
  };

  /// While it lives, collects the triangles whose drawing a transfer changes, and the bars that are new or
  /// get a tip. The set of bars may be null.
  class AffectedElementsObserver : public PolyOverlay::ScopedObserver {
   public:
    AffectedElementsObserver(QORPolyBodyOverlay& overlay,
                             PolyOverlay::KeySet<QORPolyOverlayTriangle*>& triangles,
                             PolyOverlay::KeySet<QORPolyOverlayBar*>* bars)
        : ScopedObserver(overlay), _triangles(triangles), _bars(bars) {}
    void AddBar(QORPolyOverlayBar* bar) override;
    void AddPoint(QORPolyOverlayPoint* point) override;
    void AddSegment(QORPolyOverlaySegment* segment) override;

   private:
    PolyOverlay::KeySet<QORPolyOverlayTriangle*>& _triangles;
    PolyOverlay::KeySet<QORPolyOverlayBar*>* _bars;
  };

  TransferElement(QORPolyBodyOverlay& overlay, const Options& options,
                  std::shared_ptr<QORPolyOverlayClusterManager> clusterManager);
  ~TransferElement();

  class ClusterInfo;
  /// Returns true if the clusters of two tips together still fit the tolerance of the options.
  bool AreTipsCompatible(QORPolyOverlayTip* a, QORPolyOverlayTip* b);
  bool AreTipsCompatibleIfTolerant(QORPolyOverlayTip* a, QORPolyOverlayTip* b) {
    return !_options.tolerant || AreTipsCompatible(a, b);
  }

  /// Walks the faces of a triangle's polygon and hands the operation what lies inside the patches that the
  /// filter accepts. A patch whose transfer finds no place is removed, and the walk goes on.
  void TransferThroughPolygon(QORPolyOverlayTriangle* triangle, const QORPolyPolygon2D& polygon,
                              TransferOperation& operation, PatchFilter filter);
  /// The same walk without a transfer. It only tells which patches cover each face.
  FaceMap CollectPatchSidesByFace(QORPolyOverlayTriangle* triangle, const QORPolyPolygon2D& polygon);
  /// Leaves out the transfers that find no place.
  void ReplayRecords(std::span<const TransferRecord> records);

  /// Finds or makes the images of a tip that lies on `side`, and joins it to them. With `noGeometricSearch`
  /// only images that are in contact with the tip already count.
  void TransferToTip(QORPolyOverlayTip* tip, QORPolyOverlayCoelement* side, TipSet& images,
                     bool noGeometricSearch);
  /// Finds or makes the image of a bar that lies on `side`, and joins it to that.
  void TransferToBar(QORPolyOverlayBar* bar, QORPolyOverlayCoelement* side);

 private:
  class BarImage;
  class FaceWalk;

  bool MayHaveImageAt(QORPolyOverlayTip* tip, const QORMathPoint& position);
  void CollectKnownImages(QORPolyOverlayTip* tip, QORPolyOverlayElement* mate, TipSet& images);
  void TransferTipAcrossBarContact(QORPolyOverlayTip* tip, QORPolyOverlayCoelement* side, TipSet& images);
  void TransferTipAcrossPatch(QORPolyOverlayTip* tip, QORPolyOverlayCoelement* side, TipSet& images);
  void FindOrAddTipOnBar(QORPolyOverlayTip* source, QORPolyOverlayBar* bar, const double place[3],
                         TipSet& images);
  QORPolyOverlayTip* AddImageTip(QORPolyOverlayElement* host, const double place[3],
                                 const QORMathPoint& position);

  QORPolyBodyOverlay& _overlay;
  const Options& _options;
  std::shared_ptr<QORPolyOverlayClusterManager> _clusterManager;
  std::unique_ptr<ClusterInfo> _clusterInfo;  ///< only with a tolerance
};
