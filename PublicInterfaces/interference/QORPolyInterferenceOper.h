#pragma once

#include <cstdint>
#include <memory>

#include "QORBVHTreeSet.h"
#include "QORPolyBodyTreeSetDescent.h"
#include "QORPolyInterfWarningList.h"
#include "QORPolyInterferenceList.h"
#include "QORPolyInterferenceObservable.h"
#include "QORPolyInterferenceOperObserver.h"
#include "QORProgressCallback.h"
#include "QORRawColl.h"
#include "QORSoftwareConfiguration.h"
#include "QORTolerance.h"

class OOCPCInterferenceOper;
class QORIPolyInterfDecoPolyBodyFactory;
class QORIPolyInterfInputCoupleFilter;
class QORPolyInterfACMOper;
class QORPolyInterfClashClearanceOper;
class QORPolyInterfClashContactClearanceOper;
class QORPolyInterfClashContactOper;
class QORPolyInterfClashOper;
class QORPolyInterfCollisionOper;
class QORPolyInterfDecoratedObjectsVisitor;
class QORPolyInterferenceRecorder;

/// What all operators have in common that look for interferences between the objects of two scenes, or among
/// those of one.
///
///     QORPolyInterfClashOper oper;
///     oper.SetFirstOperand(&scene);
///     if (SUCCEEDED(oper.Run())) use(*oper.GetClashes());
///
/// The objects are trees over the faces of bodies, made by `QORPolyBodyBVHTreeBuilder`. Records come in the
/// order in which their objects were added to the scenes, on any number of threads, and all their geometry is
/// in the world. Operands, filters and the cache visitor are not owned. All switches are off unless their
/// comment says otherwise.
class QOR_EXPORT QORPolyInterferenceOper : public QORPolyInterferenceObservable {
 public:
  /// How long the placed copies of triangles are kept. It never changes a result.
  enum MemoryConsumption : int {
    MINIMUM = 0,  ///< for one pair of objects, unless the next pair needs them
    LOW = 1,      ///< the same
    MEDIUM = 2,   ///< as long as a waiting pair needs them
    HIGH = 3,     ///< for the whole run, and for the next one where the operator keeps its recorder
    AUTO = 4,     ///< one of these, by the memory that is free
  };
  using GranularityLevel = QORIPolyInterference::GranularityLevel;
  static constexpr int AUTO_NBTHREADS = 0;

  ~QORPolyInterferenceOper() override;
  QORPolyInterferenceOper& operator=(const QORPolyInterferenceOper&) = delete;
  QORPolyInterferenceOper* CastToInterferenceOper() override { return this; }

  virtual HRESULT SetFirstOperand(QORBVHTreeSet* set);
  /// Null, as at first: the objects of the first operand are tested against each other.
  virtual HRESULT SetSecondOperand(QORBVHTreeSet* set);

  /// E_FAIL when an operand is missing or empty, when a tree is not that of a body, and for a granularity
  /// without a name; E_INVALIDARG for a position that flattens space; E_ABORT when the progress callback
  /// refused. A stop at the first interference is a success.
  virtual HRESULT Run() = 0;
  /// Null before the first run; after a failure, what was found until then.
  virtual zul::SharedPtr<QORPolyInterferenceList> GetResult();
  virtual zul::SharedPtr<QORPolyInterfWarningList> GetWarnings();

  /// The run ends with its first record, and uses one thread.
  virtual HRESULT StopAtFirstInterference(bool on) { return Set(_settings.stopsAtFirstInterference, on); }
  virtual bool IsStoppingAtFirstInterference() const { return _settings.stopsAtFirstInterference; }
  virtual HRESULT SetGranularityLevel(GranularityLevel level) { return Set(_settings.granularity, level); }
  virtual GranularityLevel GetGranularityLevel() const { return _settings.granularity; }
  /// An object that lies inside another one clashes with it. One point of it is tested.
  virtual HRESULT DetectInclusion(bool on) { return Set(_settings.detectsInclusion, on); }
  virtual bool IsDetectingInclusion() const { return _settings.detectsInclusion; }
  /// One point of each group of faces that hang together by edges is tested, which tells a partial inclusion
  /// from a whole one.
  virtual HRESULT ComputeCompleteInclusion(bool on) { return Set(_settings.completeInclusion, on); }
  virtual bool IsComputingCompleteInclusion() const { return _settings.completeInclusion; }
  /// Curves and meshes hold only what was found first.
  virtual HRESULT EnablePartialGeometricResults(bool on) { return Set(_settings.partialResults, on); }
  virtual bool IsPartialGeometricResultsEnabled() const { return _settings.partialResults; }

  /// The environment variable QORPOLYINTERFERENCEOPER_FORCE_MEMORY_HINT overrides it.
  virtual HRESULT SetMemoryConsumptionHint(MemoryConsumption hint);
  virtual MemoryConsumption GetMemoryConsumptionHint() const { return _settings.memoryHint; }
  /// What the last run made of AUTO.
  virtual MemoryConsumption GetGuessedMemoryConsumptionHint() const { return _settings.guessedMemoryHint; }
  virtual HRESULT SetMaximalNumberOfThreads(int count) { return Set(_settings.maxThreads, count); }
  /// 1 while intersection volumes are computed: pairs of objects then come one after the other.
  virtual int GetMaximalNumberOfThreads() const { return _computesVolumes ? 1 : _settings.maxThreads; }

  /// Records get all their geometry, the triangles that take part and the positions.
  virtual HRESULT SetFullResultMode(bool on) { return Set(_settings.fullResult, on); }
  virtual bool GetFullResultMode() const { return _settings.fullResult; }
  /// Each active object of the first operand is also tested against itself, after the pairs.
  virtual HRESULT ComputeSelfIntersections(bool on) { return Set(_settings.selfIntersections, on); }
  virtual bool IsComputingSelfIntersections() const { return _settings.selfIntersections; }

  /// How many pairs of objects had boxes that met in the last run, also those that fit them best.
  virtual int GetNbInputBVIntersections() const { return _descent.GetNbCalls(); }
  /// It is shown what the run still keeps at its end, on the caller's thread.
  virtual void SetCacheVisitor(QORPolyInterfDecoratedObjectsVisitor* visitor) { _cacheVisitor = visitor; }

  /// A new operator with the same settings, without operands, filters and results; the caller deletes it.
  /// Null for the collision and the ACM operator.
  virtual QORPolyInterferenceOper* Clone() const { return nullptr; }
  virtual QORPolyInterfClashOper* CastToClashOper() { return nullptr; }
  virtual QORPolyInterfClashContactOper* CastToClashContactOper() { return nullptr; }
  virtual QORPolyInterfClashContactClearanceOper* CastToClashContactClearanceOper() { return nullptr; }
  virtual QORPolyInterfClashClearanceOper* CastToClashClearanceOper() { return nullptr; }
  virtual QORPolyInterfCollisionOper* CastToCollisionOper() { return nullptr; }
  virtual QORPolyInterfACMOper* CastToACMOper() { return nullptr; }
  /// For operators on point clouds, which the library does not have.
  virtual OOCPCInterferenceOper* CastToOOCPointCloudOper() { return nullptr; }

  void AddInputCoupleFilter(QORIPolyInterfInputCoupleFilter* filter);
  void RemoveInputCoupleFilter(QORIPolyInterfInputCoupleFilter* filter);
  /// The same, with one more event for the operator's observer.
  void AddRepCoupleFilter(QORIPolyInterfInputCoupleFilter* filter);
  void RemoveRepCoupleFilter(QORIPolyInterfInputCoupleFilter* filter);
  /// The entries are QORIPolyInterfInputCoupleFilter.
  void GetInputCoupleFilterList(QORRawCollPV& filters) const { filters = _filters; }

  /// Both are counted and may be null.
  void SetObserver(QORPolyInterferenceOperObserver* observer);
  void SetProgressCallback(QORProgressCallback* progress) { _progress = progress; }

  QORBVHTreeSet* GetFirstOperand() const { return _first; }
  QORBVHTreeSet* GetSecondOperand() const { return _second; }
  const QORTolerance& GetTolerance() const { return _tolerance; }
  /// How many pairs of nodes the last run has compared, as far as they were counted.
  std::int64_t GetNbTestsBVBV() const { return _nbTests; }

 protected:
  explicit QORPolyInterferenceOper(const QORTolerance& tolerance);
  /// From now on both operators keep their recorders from one run to the next.
  QORPolyInterferenceOper(const QORPolyInterferenceOper& other);

  /// For operators that bring their own kind of decorated bodies; none of the library does.
  virtual QORIPolyInterfDecoPolyBodyFactory* CreateFactory() const { return nullptr; }
  virtual HRESULT GuessBestMemoryConsumptionHint(MemoryConsumption& hint);
  virtual const char* GetOperatorName() const { return "QORPolyInterferenceOper"; }

  /// For one step of a run, from and to so many percent of it; null while nobody listens.
  zul::SharedPtr<QORProgressCallback> GetStep(double from, double to) const;
  /// The frame of every run: hands the recorder all pairs of objects whose boxes come within the tolerance,
  /// and keeps what it has found.
  HRESULT Descent(QORPolyInterferenceRecorder& recorder, double tolerance);
  int GetRealNumberOfThreads() const;
  void ReleaseAcquiredThreads() {}
  zul::SharedPtr<QORPolyInterferenceList> GetResultList() const { return _result; }
  void SetInterferenceList(QORPolyInterferenceList* list) { _result = list; }
  void SetWarnings(QORPolyInterfWarningList* warnings);

  /// A view of one kind of records in the result; null without a result.
  template <class List>
  zul::SharedPtr<List> GetTypedResult() {
    const zul::SharedPtr<QORPolyInterferenceList> result = GetResult();
    return result ? zul::MakeShared<List>(*result) : nullptr;
  }
  template <class Value>
  static HRESULT Set(Value& setting, Value value) {
    setting = value;
    return S_OK;
  }

  zul::SharedPtr<QORPolyInterferenceOperObserver> _observer;
  zul::SharedPtr<QORProgressCallback> _progress;
  zul::SharedPtr<QORSoftwareConfiguration> _configuration;
  std::unique_ptr<QORPolyInterferenceRecorder> _recorder;
  mutable bool _releasesRecorder = true;  ///< after each run
  bool _computesVolumes = false;

 private:
  struct Settings {
    bool stopsAtFirstInterference = false;
    GranularityLevel granularity = QORIPolyInterference::OnePerObjects;
    bool detectsInclusion = false, completeInclusion = false, partialResults = false;
    MemoryConsumption memoryHint = MINIMUM, guessedMemoryHint = MINIMUM;
    int maxThreads = AUTO_NBTHREADS;
    bool fullResult = false, selfIntersections = false;
  };

  /// The share of the run is in percent.
  HRESULT AddSelfIntersections(double from, double to);

  const QORTolerance _tolerance;
  Settings _settings;
  QORBVHTreeSet *_first = nullptr, *_second = nullptr;
  QORRawCollPV _filters;
  QORPolyInterfDecoratedObjectsVisitor* _cacheVisitor = nullptr;
  QORPolyBodyTreeSetDescent _descent;
  zul::SharedPtr<QORPolyInterferenceList> _result;
  zul::SharedPtr<QORPolyInterfWarningList> _warnings;
  std::int64_t _nbTests = 0;
};
