#pragma once

#include <memory>

#include "QORMathBox.h"
#include "QORPolyBody.h"
#include "QORPolyBodyBarGraphBodyBuilder.h"
#include "QORPolyBodyBarGraphBuilder.h"
#include "QORPolyBodyBarGraphHoleIterator.h"
#include "QORPolyBodyStitcherObserver.h"

/// Joins bodies to one and closes the cracks between their free boundaries: points within the tolerance
/// become one, and a bar is split where a point of the other side falls onto it. Wider gaps stay. The
/// tolerance should be less than half as long as the shortest bars of the boundaries.
///
/// Add the bodies, then call `Run`; or `Initialize`, `StitchHole` for the holes that are to close, and
/// `Finalize`, which closes the cracks between faces. The caller gets one reference of the result, which has
/// no volumes. `Run` stops at the first hole that fails, and then gives no body.
class QOR_EXPORT QORPolyBodyStitcher {
 public:
  /// They hear under which tag each input cell is known, and which tag each cell of the result comes from: 0
  /// for none.
  using InputCellObserver = QORPolyBodyBarGraphBuilder::Observer;
  using OutputCellObserver = QORPolyBodyBarGraphBodyBuilder::Observer;

  /// The observer is not owned.
  explicit QORPolyBodyStitcher(QORPolyBodyStitcherObserver* observer = nullptr);
  ~QORPolyBodyStitcher();
  /// A copy takes the settings, and no bodies.
  QORPolyBodyStitcher(const QORPolyBodyStitcher& other);
  QORPolyBodyStitcher& operator=(const QORPolyBodyStitcher& other);

  /// These two count only before the very first body. Normals are always carried along.
  void DoProcessTextureLayer(unsigned char flag);
  void DoProcessConstraints(unsigned count, const double* weights);

  void SetStitchingTolerance(double tolerance);
  void DoCreateBoundaryEdges(unsigned char flag);
  /// On at first: faces are turned to agree with their neighbours, and solids outwards with their cavities.
  void DoFlipBadlyOrientedFaces(unsigned char flag);
  /// `Initialize` first merges the faces along each edge that is nowhere bent by the angle, in radians; along
  /// all edges when it is below 0, as at first.
  void DoMergeFaces(unsigned char flag) { _settings.mergeFaces = flag; }
  void SetAngleForSmoothEdges(double angle) { _settings.smoothAngle = angle; }
  void SetDoJournaling(unsigned char flag) { _settings.journaling = flag; }
  unsigned char DoJournaling() const { return _settings.journaling; }
  void SetObserver(QORPolyBodyStitcherObserver* observer) { _settings.observer = observer; }
  QORPolyBodyStitcherObserver* GetObserver() const { return _settings.observer; }

  HRESULT AddPolyBody(const QORPolyBody& body, const QORMathTransformation* transformation = nullptr,
                      InputCellObserver* observer = nullptr);

  // All below give E_FAIL while no body is added, but for `Finalize`, which then does nothing.

  /// The caller deletes the iterator.
  HRESULT Initialize(QORPolyBodyBarGraphHoleIterator*& holes);
  /// The stitcher's own tolerance has found the hole; the one given here is not used.
  HRESULT StitchHole(QORPolyBodyBarGraphHoleBarIterator* hole, double tolerance);
  /// Afterwards the stitcher takes new bodies.
  HRESULT Finalize(QORPolyBody*& result, OutputCellObserver* observer = nullptr);
  /// The body as it is now; nothing is stitched.
  HRESULT BuildPolyBody(QORPolyBody*& result, OutputCellObserver* observer = nullptr);
  /// All stages. Where they leave borders or lose triangles, the bodies are stitched again in smaller steps,
  /// with a thousandth of the tolerance first and more only as needed, and the better result counts. S_OK
  /// does not mean that it is closed.
  HRESULT Run(QORPolyBody*& result, OutputCellObserver* observer = nullptr);
  /// The same; null after a failure.
  zul::SharedPtr<QORPolyBody> Run(OutputCellObserver* observer = nullptr);
  HRESULT GetBoundingBox(QORMathBox& box) const;

 private:
  struct Settings {
    bool textures = false, boundaryEdges = false, mergeFaces = false, flip = true;
    unsigned char journaling = 0;
    unsigned nbConstraints = 0;
    double tolerance = 0, smoothAngle = -1;
    QORPolyBodyStitcherObserver* observer = nullptr;
  };

  HRESULT Build(QORPolyBody*& result, OutputCellObserver* observer) const;
  HRESULT CloseBetweenFaces();
  /// Builds the result, unless the code is that of a failure, and lets go of the graph.
  HRESULT Conclude(HRESULT code, QORPolyBody*& result, OutputCellObserver* observer);
  void ReleaseGraph();

  Settings _settings;
  std::unique_ptr<QORPolyBodyBarGraphBuilder> _builder;
  std::shared_ptr<QORPolyBodyBarGraph> _graph;  ///< iterators of holes watch it, and do not own it
};
