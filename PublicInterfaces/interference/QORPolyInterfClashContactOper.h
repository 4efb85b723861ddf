#pragma once

#include "QORPolyInterfClashOper.h"

/// Tells clashes from contacts. Two objects touch when they come within the sum of their accuracies; they
/// clash when their triangles still cross after each has been pulled back by its accuracy. The accuracy of a
/// body is its sag, or what the chooser makes of it, and at least the rounding of its coordinates.
///
/// So the accuracies also say how deep a penetration is still a contact. To allow a depth, set a chooser that
/// answers half of it for each body. Objects up to that far apart then are in contact, too.
class QOR_EXPORT QORPolyInterfClashContactOper : public QORPolyInterfClashOper {
 public:
  explicit QORPolyInterfClashContactOper(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : QORPolyInterfClashOper(tolerance) {}
  QORPolyInterfClashContactOper(const QORPolyInterfClashContactOper&) = default;

  HRESULT Run() override;
  QORPolyInterferenceOper* Clone() const override { return new QORPolyInterfClashContactOper(*this); }
  QORPolyInterfClashContactOper* CastToClashContactOper() override { return this; }

  /// Null before the first run.
  virtual zul::SharedPtr<QORPolyContactInterfList> GetContacts() {
    return GetTypedResult<QORPolyContactInterfList>();
  }

  /// The triangles that touch.
  virtual HRESULT ComputeContactMeshes(bool on) { return Set(_meshes, on); }
  virtual bool IsComputingContactMeshes() const { return _meshes; }
  /// The parts of them that touch. Only records for whole objects get these.
  virtual HRESULT ComputeRefinedContactAreas(bool on) { return Set(_refinedAreas, on); }
  virtual bool IsComputingRefinedContactAreas() const { return _refinedAreas; }
  /// The two closest points.
  virtual HRESULT ComputeWitnessPoints(bool on) { return Set(_witnessPoints, on); }
  virtual bool IsComputingWitnessPoints() const { return _witnessPoints; }
  /// Objects that cross are reported as touching, however deep they do. For slight penetrations only, see
  /// SetContactAccuracyChooser.
  virtual HRESULT ComputeClashAsContact(bool on) { return Set(_clashAsContact, on); }
  virtual bool IsComputingClashAsContact() const { return _clashAsContact; }
  /// Two more runs, with all accuracies a tenth larger and a tenth smaller, give a warning for each pair
  /// whose answer changes, and for each pair with an object that has no accuracy to speak of.
  virtual HRESULT CheckInterferenceStability(bool on) { return Set(_checksStability, on); }
  virtual bool IsCheckingInterferenceStability() const { return _checksStability; }
  /// A corner of a body is pulled back from all its faces, not only from those that touch. This matters for
  /// meshes with normals of their own; for others it is always so.
  virtual HRESULT ComputeTopologicalContacts(bool on) { return Set(_topological, on); }
  virtual bool IsComputingTopologicalContacts() const { return _topological; }
  /// Sets the accuracy of each body, and so the depth up to which a penetration is a contact. Not owned; null
  /// for the sags.
  virtual HRESULT SetContactAccuracyChooser(AccuracyChooser* chooser) { return Set(_chooser, chooser); }
  virtual AccuracyChooser* GetContactAccuracyChooser() const { return _chooser; }

 protected:
  HRESULT GuessBestMemoryConsumptionHint(MemoryConsumption& hint) override;
  const char* GetOperatorName() const override { return "QORPolyInterfClashContactOper"; }

  HRESULT StandardRun() { return Run(GetAdditionalContactTolerance()); }
  HRESULT Run(double additionalContactTolerance);
  /// The most that the chooser adds to the sag of an object of the set, which may be null: not a sag itself.
  double GetMaxSag(const QORBVHTreeSet* set, AccuracyChooser& chooser) const;
  /// How much farther than their boxes two objects can reach each other.
  double GetAdditionalContactTolerance() const;
  /// What the builders have to know about clashes and contacts.
  Poly::Interferences::BuilderSettings GetContactSettings() const;
  bool IsHeavy() const;

 private:
  static constexpr double _sdUnstabilityRatio = 0.1;

  HRESULT RunWithStablityCheck();
  HRESULT CompareWithOffsetList(const QORPolyInterferenceList& list, double offset,
                                QORPolyInterfWarningList& warnings, QORProgressCallback* progress);
  void CompareWithOffsetList(const QORPolyInterferenceList& list, const QORPolyInterferenceList& offsetList,
                             QORPolyInterfWarningList& warnings);
  void GenerateStabilityWarning(int firstId, int secondId, QORPolyInterfWarningList& warnings);

  bool _meshes = false, _refinedAreas = false, _witnessPoints = false, _clashAsContact = false;
  bool _checksStability = false, _topological = false;
  AccuracyChooser* _chooser = nullptr;
};
