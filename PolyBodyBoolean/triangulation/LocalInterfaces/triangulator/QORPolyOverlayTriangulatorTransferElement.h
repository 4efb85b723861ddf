#pragma once

#include <vector>

#include "PolyFunctionRef.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayTrackers.h"
#include "QORPolyOverlayTriangulatorN.h"

/// Carries tips and bars across a contact: what lies on one side of a segment or patch gets an image on the
/// other side, and a contact with that image. This is why triangles that cover each other are cut into the
/// same pieces.
class QORPolyOverlayTriangulatorN::TransferElement {
 public:
  using TipSet = PolyOverlay::KeySet<QORPolyOverlayTip*>;
  using PatchFilter = Poly::FunctionRef<bool(const QORPolyOverlayPatch*)>;
  /// For each face of a polygon, by its number: the sides of the patches that cover it.
  using FaceMap = std::vector<std::vector<QORPolyCopatch*>>;

  /// Is handed each bar, and each tip without bars, that a walk finds inside a patch. `side` is the patch's
  /// side on the walked triangle. The flag forbids to construct anything: the image must be known already.
  class TransferOperation {
   public:
    virtual ~TransferOperation() = default;
    virtual HRESULT TransferToBar(QORPolyOverlayBar* bar, QORPolyOverlayCoelement* side, bool flag) = 0;
    virtual HRESULT TransferToTip(QORPolyOverlayTip* tip, QORPolyOverlayCoelement* side, bool flag) = 0;
  };

  /// Transfers at once. For a bar it ignores the flag.
  class DirectTransfer : public TransferOperation {
   public:
    explicit DirectTransfer(TransferElement& transfer) : _transfer(transfer) {}
    HRESULT TransferToBar(QORPolyOverlayBar* bar, QORPolyOverlayCoelement* side, bool flag) override;
    HRESULT TransferToTip(QORPolyOverlayTip* tip, QORPolyOverlayCoelement* side, bool flag) override;

   private:
    TransferElement& _transfer;
    TipSet _images;
  };

  struct TransferRecord {
    QORPolyOverlayElement* target;  ///< a tip or a bar
    QORPolyOverlayCoelement* side;
    bool flag;
  };

  /// Only notes the transfers, for `ReplayRecords`; so walks with it may run on several threads.
  class RecordingTransfer : public TransferOperation {
   public:
    /// With `splitBars` the two tips of a bar are noted in its place.
    explicit RecordingTransfer(bool splitBars) : _splitBars(splitBars) {}
    HRESULT TransferToBar(QORPolyOverlayBar* bar, QORPolyOverlayCoelement* side, bool flag) override;
    HRESULT TransferToTip(QORPolyOverlayTip* tip, QORPolyOverlayCoelement* side, bool flag) override;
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
  /// filter accepts. A patch whose transfer fails with E_FAIL is removed, and the walk goes on.
  HRESULT TransferThroughPolygon(QORPolyOverlayTriangle* triangle, const QORPolyPolygon2D& polygon,
                                 TransferOperation& operation, PatchFilter filter);
  /// The same walk, which also tells which patches cover each face. With `noElementTransfer` it does only
  /// that.
  HRESULT CollectPatchSidesByFace(QORPolyOverlayTriangle* triangle, const QORPolyPolygon2D& polygon,
                                  TransferOperation& operation, FaceMap& faceMap, bool noElementTransfer,
                                  PatchFilter filter);
  HRESULT ReplayRecords(std::span<const TransferRecord> records);

  /// Finds or makes the images of a tip that lies on `side`, and joins it to them. `isCreated` tells whether
  /// a tip was made. With `noGeometricSearch` only images that are in contact with the tip count: S_FALSE
  /// without any.
  HRESULT TransferToTip(QORPolyOverlayTip* tip, QORPolyOverlayCoelement* side, TipSet& images,
                        bool& isCreated, bool noGeometricSearch);
  /// Finds or makes the image of a bar that lies on `side`, and joins it to that. `isCreated` is set when a
  /// bar was made; with `probe` that bar is removed again.
  HRESULT TransferToBar(QORPolyOverlayBar* bar, QORPolyOverlayCoelement* side, bool& isCreated, bool probe);

 private:
  class BarImage;
  class FaceWalk;

  bool MayHaveImageAt(QORPolyOverlayTip* tip, const QORMathPoint& position);
  void CollectKnownImages(QORPolyOverlayTip* tip, QORPolyOverlayElement* mate, TipSet& images);
  HRESULT TransferTipAcrossBarContact(QORPolyOverlayTip* tip, QORPolyOverlayCoelement* side, TipSet& images,
                                      bool& isCreated);
  HRESULT TransferTipAcrossPatch(QORPolyOverlayTip* tip, QORPolyOverlayCoelement* side, TipSet& images,
                                 bool& isCreated);
  HRESULT FindOrAddTipOnBar(QORPolyOverlayTip* source, QORPolyOverlayBar* bar, const double place[3],
                            TipSet& images, bool& isCreated);
  HRESULT AddImageTip(QORPolyOverlayElement* host, const double place[3], const QORMathPoint& position,
                      QORPolyOverlayTip*& image);

  QORPolyBodyOverlay& _overlay;
  const Options& _options;
  std::shared_ptr<QORPolyOverlayClusterManager> _clusterManager;
  std::unique_ptr<ClusterInfo> _clusterInfo;  ///< only with a tolerance
};
