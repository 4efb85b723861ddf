#pragma once

#include "NearTriangles.h"
#include "QORIPolyInterfBuilder.h"

/// Goes over two objects twice. The first pass belongs to a builder of clashes, or of clashes and contacts.
/// Only when that finds nothing, a second pass looks for triangles within the clearance.
class QORPolyClashClearanceInterfBuilder final : public QORIPolyInterfBuilder {
 public:
  QORPolyClashClearanceInterfBuilder(const Settings& settings, const QORTolerance& tolerance,
                                     std::unique_ptr<QORIPolyInterfBuilder> firstPass);

  void SetInterferenceCallBacks(QORPolyInterferenceObservable* callbacks) override;
  void SetDescentToUpdate(QORPolyInterfBVHDescent* descent) override;
  void RegisterNode(const QORBVHNodeConst& node, int side) override {
    if (_isFirstPass) _first->RegisterNode(node, side);
  }
  void RegisterOverlappingNode(const QORBVHNodeConst& node, int side) override {
    if (_isFirstPass) _first->RegisterOverlappingNode(node, side);
  }
  bool ComputeAccurateNormals() const override { return _isFirstPass && _first->ComputeAccurateNormals(); }
  bool ComputeInterfNormals() const override { return _first->ComputeInterfNormals(); }

  Answer ProcessSurfaces(Surface& first, Surface& second) override;
  Answer DoProcessTriangles(Triangle& first, Triangle& second) override;
  Answer EndProcessSurfaces() override { return _isFirstPass ? _first->EndProcessSurfaces() : GetState(); }
  Answer EndProcessPolyBodies() override {
    return _isFirstPass ? _first->EndProcessPolyBodies() : GetState();
  }
  Answer EndProcessInputs() override { return _isFirstPass ? EndFirstPass() : EndClearancePass(); }

 private:
  Answer ProcessInputs(Tree& first, Tree& second) override;
  Answer ProcessPolyBodies(Body& first, Body& second) override;
  /// Asks the distance kernel for the closest points of the two trees.
  HRESULT MeasureTrees();
  bool WantsCloserPoints() const { return _settings.clearance.closestPoints && !_isMeasured; }
  Answer GetState() const {
    return _isFound && !_near.WantsAll() && !WantsCloserPoints() ? Answer::Settled : Answer::Continue;
  }
  Answer EndFirstPass();
  Answer EndClearancePass();

  std::unique_ptr<QORIPolyInterfBuilder> _first;
  bool _isFirstPass = true;
  const double _squareClearance;
  bool _isFound = false;
  bool _isMeasured = false;  ///< the closest points are final
  std::optional<Approach> _closest;
  Poly::Interferences::NearTriangles _near;
};
