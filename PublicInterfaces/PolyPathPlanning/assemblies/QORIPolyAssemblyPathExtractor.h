#pragma once

#include "QORMathTransformation.h"
#include "QORResult.h"

class QORBVHTreeSet;
class QORPolyAssemblyPathExtractorObserver;
class QORProgressCallback;

/// Finds a free placement near one at which a part collides with a scene. Options are read by each
/// extraction, and not checked when they are set.
class QOR_EXPORT QORIPolyAssemblyPathExtractor {
 public:
  /// Candidates lie on a fixed pattern, or anywhere in each band.
  enum RandomMode : int { Pattern = 0, Random = 1 };

  virtual ~QORIPolyAssemblyPathExtractor() = default;
  /// S_FALSE when the start is free already, which is then the result; E_FAIL when nothing was found.
  virtual HRESULT ExtractFromPosition(const QORMathTransformation& start, QORMathTransformation& result) = 0;

  // The scene and the moving part for pushing out, which moves the first object only. Not owned.
  virtual void SetFirstOperand(QORBVHTreeSet* scene) { _first = scene; }
  virtual QORBVHTreeSet* GetFirstOperand() const { return _first; }
  virtual void SetSecondOperand(QORBVHTreeSet* moving) { _second = moving; }
  virtual QORBVHTreeSet* GetSecondOperand() const { return _second; }
  /// How often the part may be pushed.
  virtual void SetMaxNumberOfIterations(int count) { _maxIterations = count; }
  virtual int GetMaxNumberOfIterations() const { return _maxIterations; }

  // These answer S_FALSE where the method makes no use of them.
  /// The width of the bands of the concentric search; the resolution at least.
  virtual HRESULT SetSmallStep(double value) { return Set(_smallStep, value); }
  virtual double GetSmallStep() const { return _smallStep; }
  /// No nearer place is tried.
  virtual HRESULT SetMinimumRadius(double value) { return Set(_minimumRadius, value); }
  virtual double GetMinimumRadius() const { return _minimumRadius; }
  /// No farther place is tried.
  virtual HRESULT SetMaximumRadius(double value) { return Set(_maximumRadius, value); }
  virtual double GetMaximumRadius() const { return _maximumRadius; }
  virtual HRESULT SetRandomMode(RandomMode value) { return Set(_randomMode, value); }
  virtual RandomMode GetRandomMode() const { return _randomMode; }
  /// Above 0 the part may also turn.
  virtual HRESULT SetRotationMode(double value) { return Set(_rotationMode, value); }
  virtual double GetRotationMode() const { return _rotationMode; }
  /// From 2 on, the search walks back inwards after its first solution.
  virtual HRESULT SetBackAndForthFrequency(int value) { return Set(_backAndForth, value); }
  virtual int GetBackAndForthFrequency() const { return _backAndForth; }
  /// Only directions within this angle of the axis are tried.
  virtual HRESULT SetSearchCone(const QORMathVector& direction, double angle) {
    _coneDirection = direction;
    return Set(_coneAngle, angle);
  }
  virtual QORMathVector GetSearchConeDirection() const { return _coneDirection; }
  virtual double GetSearchConeAngle() const { return _coneAngle; }
  virtual HRESULT ResetSearchCone() { return S_FALSE; }

  // All of these are counted. Only the concentric search tells them anything.
  virtual void RegisterObserver(QORPolyAssemblyPathExtractorObserver* observer) = 0;
  virtual void UnregisterObserver(QORPolyAssemblyPathExtractorObserver* observer) = 0;
  virtual void SetProgressCallback(QORProgressCallback* callback) = 0;

 protected:
  explicit QORIPolyAssemblyPathExtractor(bool usesSearchOptions = false)
      : _usesSearchOptions(usesSearchOptions) {}
  QORIPolyAssemblyPathExtractor(const QORIPolyAssemblyPathExtractor&) = default;
  QORIPolyAssemblyPathExtractor& operator=(const QORIPolyAssemblyPathExtractor&) = default;

  QORBVHTreeSet *_first = nullptr, *_second = nullptr;
  int _maxIterations = 1;
  double _smallStep = 0, _minimumRadius = 0, _maximumRadius = 0;
  RandomMode _randomMode = Pattern;
  double _rotationMode = 0;
  int _backAndForth = 0;
  QORMathVector _coneDirection;
  double _coneAngle = 0;

 private:
  template <class Value>
  HRESULT Set(Value& option, Value value) {
    option = value;
    return _usesSearchOptions ? S_OK : S_FALSE;
  }

  bool _usesSearchOptions;
};
