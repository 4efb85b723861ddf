#pragma once

#include "QORPolyInterfListOf.h"
#include "QORPolyInterferenceOper.h"

class QORIPolyInterfBuilderFactory;
namespace Poly::Interferences {
struct BuilderSettings;
}

/// Finds the pairs of objects whose triangles meet, exactly: to touch is to clash.
class QOR_EXPORT QORPolyInterfClashOper : public QORPolyInterferenceOper {
 public:
  /// Which of the two objects a penetration vector moves out of the other.
  enum PenetrationVectorDirection : int { MoveSmallerObject = 0, MoveFirstObject = 1, MoveSecondObject = 2 };
  /// Chooses, from the sag of a body, the accuracy with which contacts with it are judged. Both are lengths
  /// in the world, where a position may have scaled the body. Asked by several threads at once. This operator
  /// does not use it: it is for QORPolyInterfClashContactOper::SetContactAccuracyChooser.
  class AccuracyChooser {
   public:
    virtual ~AccuracyChooser() = default;
    virtual double ChooseAccuracy(double sag) = 0;
  };

  explicit QORPolyInterfClashOper(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : QORPolyInterferenceOper(tolerance) {}
  QORPolyInterfClashOper(const QORPolyInterfClashOper&) = default;

  HRESULT Run() override;
  QORPolyInterferenceOper* Clone() const override { return new QORPolyInterfClashOper(*this); }
  QORPolyInterfClashOper* CastToClashOper() override { return this; }

  /// Null before the first run.
  virtual zul::SharedPtr<QORPolyClashInterfList> GetClashes() {
    return GetTypedResult<QORPolyClashInterfList>();
  }

  virtual HRESULT ComputeIntersectionCurves(bool on) { return Set(_curves, on); }
  virtual bool IsComputingIntersectionCurves() const { return _curves; }
  /// The space that two solids share. Only records for whole objects get it.
  virtual HRESULT ComputeIntersectionVolumes(bool on) { return Set(_computesVolumes, on); }
  virtual bool IsComputingIntersectionVolumes() const { return _computesVolumes; }
  /// The shortest shift that frees the objects, among those along the principal axes of their intersection
  /// curves and along the axes of the smaller object. A clash without curves keeps the depth 0.
  virtual HRESULT ComputePenetrationVectors(bool on) { return Set(_penetration, on); }
  virtual bool IsComputingPenetrationVectors() const { return _penetration; }
  virtual HRESULT SetPenetrationVectorDirection(PenetrationVectorDirection direction) {
    return Set(_penetrationDirection, direction);
  }
  virtual PenetrationVectorDirection GetPenetrationVectorDirection() const { return _penetrationDirection; }
  /// With one record for each region and the full result mode, each region can get a depth of its own.
  virtual HRESULT SetPenetrationVectorGranularity(GranularityLevel level) {
    return Set(_penetrationGranularity, level);
  }
  virtual GranularityLevel GetPenetrationVectorGranularity() const { return _penetrationGranularity; }
  /// The run ends with its first clash, and uses one thread.
  virtual HRESULT StopAtFirstClash(bool on) { return Set(_stopsAtFirstClash, on); }
  virtual bool IsStoppingAtFirstClash() const { return _stopsAtFirstClash; }

  // These matter while inclusions are detected.

  /// On by default: a solid that is not closed gives a warning.
  virtual HRESULT CheckWaterTightness(bool on) { return Set(_checksWaterTightness, on); }
  virtual bool IsCheckingWaterTightness() const { return _checksWaterTightness; }
  virtual HRESULT AddWarningForSurfacicInclusion(bool on) { return Set(_warnsOfSurfacic, on); }
  virtual bool WarningForSurfacicInclusion() const { return _warnsOfSurfacic; }
  /// On by default: a solid that is not closed may still include another object.
  virtual HRESULT CheckInclusionInsideOpenObjects(bool on) { return Set(_looksInsideOpen, on); }
  virtual bool IsCheckingInclusionInsideOpenObjects() const { return _looksInsideOpen; }

 protected:
  const char* GetOperatorName() const override { return "QORPolyInterfClashOper"; }

  /// What the builders have to know about clashes.
  Poly::Interferences::BuilderSettings GetClashSettings() const;
  void TellRunBegin();
  /// Runs the builders of that factory, and tells the observer that the run has ended.
  HRESULT RunBuilders(const QORIPolyInterfBuilderFactory& factory, AccuracyChooser* chooser,
                      double tolerance);
  /// HIGH when the free memory exceeds `forHigh` times what the process uses, LOW above `forLow` times.
  MemoryConsumption GuessFromFreeMemory(double forHigh, double forLow) const;

 private:
  bool _curves = false, _penetration = false, _stopsAtFirstClash = false;
  PenetrationVectorDirection _penetrationDirection = MoveSmallerObject;
  GranularityLevel _penetrationGranularity = QORIPolyInterference::OnePerObjects;
  bool _checksWaterTightness = true, _warnsOfSurfacic = false, _looksInsideOpen = true;
};
