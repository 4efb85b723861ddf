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
  /// Writes a free placement. Returns S_FALSE if the start is free already, which is then the result, and
  /// E_FAIL if nothing was found.
  virtual HRESULT ExtractFromPosition(const QORMathTransformation& start, QORMathTransformation& result) = 0;

  // Set the scene and the moving part for pushing out, which moves the first object only. They are not owned.
  virtual void SetFirstOperand(QORBVHTreeSet* scene) { _first = scene; }
  virtual QORBVHTreeSet* GetFirstOperand() const { return _first; }
  virtual void SetSecondOperand(QORBVHTreeSet* moving) { _second = moving; }
  virtual QORBVHTreeSet* GetSecondOperand() const { return _second; }
  /// Sets how often the part may be pushed at most.
  virtual void SetMaxNumberOfIterations(int count) { _maxIterations = count; }
  virtual int GetMaxNumberOfIterations() const { return _maxIterations; }

  // These return S_FALSE if the method makes no use of them.
  /// Sets the width of the bands of the concentric search, which is at least the resolution. It begins as the
  /// step at which the problem's checker tests.
  virtual HRESULT SetSmallStep(double value) { return Set(_smallStep, value); }
  virtual double GetSmallStep() const { return _smallStep; }
  /// Sets the radius within which no place is tried.
  virtual HRESULT SetMinimumRadius(double value) { return Set(_minimumRadius, value); }
  virtual double GetMinimumRadius() const { return _minimumRadius; }
  /// Sets the radius beyond which no place is tried.
  virtual HRESULT SetMaximumRadius(double value) { return Set(_maximumRadius, value); }
  virtual double GetMaximumRadius() const { return _maximumRadius; }
  virtual HRESULT SetRandomMode(RandomMode value) { return Set(_randomMode, value); }
  virtual RandomMode GetRandomMode() const { return _randomMode; }
  /// Lets the part turn as well if the value is above 0.
  virtual HRESULT SetRotationMode(double value) { return Set(_rotationMode, value); }
  virtual double GetRotationMode() const { return _rotationMode; }
  /// Lets the search walk back inwards after its first solution if the value is 2 or more.
  virtual HRESULT SetBackAndForthFrequency(int value) { return Set(_backAndForth, value); }
  virtual int GetBackAndForthFrequency() const { return _backAndForth; }
  /// Tries only directions within this angle of the axis.
  virtual HRESULT SetSearchCone(const QORMathVector& direction, double angle) {
    _coneDirection = direction;
    return Set(_coneAngle, angle);
  }
  virtual QORMathVector GetSearchConeDirection() const { return _coneDirection; }
  virtual double GetSearchConeAngle() const { return _coneAngle; }
  virtual HRESULT ResetSearchCone() { return S_FALSE; }

  // All observers are counted. Only the concentric search tells them anything.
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
