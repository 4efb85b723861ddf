#include "QORPolyBodyRepair.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <utility>

#include "PolyDeleteWholeFace.h"
#include "PolyHWOBentSheets.h"
#include "PolyHWOCloseBody.h"
#include "PolyHWOContacts.h"
#include "PolyHWOEngineOptions.h"
#include "PolyHWORepairAttempt.h"
#include "PolyHWOShape.h"
#include "QORGetEnv.h"
#include "QORPolyBodyNaryObserverConcatenator.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORProgressCallback.h"

using namespace Poly::HWO;
using HealingOptions = QORPolyBodyHealingWithOverlayOptions;

namespace {

constexpr int Skin = 2, Solid = 3;

}  // namespace

/// Makes the attempts; the kinds differ in their options of healing.
class QORPolyBodyRepair::Impl {
 public:
  /// With `checksResults`, a body that is not ready counts as a failure. With `closesSolids`, one with holes
  /// is closed before it is refused.
  Impl(double contactTolerance, bool checksResults, bool closesSolids = false)
      : _contactTolerance(contactTolerance), _checksResults(checksResults), _closesSolids(closesSolids) {}
  virtual ~Impl() = default;

  HRESULT Run(const QORPolyBodyOperandInfo& operand, QORPolyBodyNaryObserver* observer) {
    result.Reset();
    status = {};
    _done = 0;
    std::optional<QORPolyBodyNaryObserverConcatenator> origins;
    if (observer) origins.emplace(observer).Begins({&operand, 1});

    const RepairSource source{operand, origins ? &*origins : nullptr};
    const Repaired repaired = _closesSolids ? MakeHull(source) : MakeBody(source);
    HRESULT code = repaired.GetCode();
    if (code != E_ABORT && ReportDone(progress.get()) == E_ABORT) code = E_ABORT;
    if (SUCCEEDED(code)) result = repaired.body;
    if (origins && result) origins->Result(result.get(), operand.transformation);
    if (origins) origins->Ends(code);
    return code;
  }

  zul::SharedPtr<QORProgressCallback> progress;
  zul::SharedPtr<QORPolyBody> result;
  Status status;

 private:
  virtual HealingOptions GetHealingOptions(const QORPolyBody& body) const = 0;

  // ---- the order of the attempts: `MakeBody`, or for external hulls `MakeHull` and `CloseSolid` ----

  /// Heals without a tolerance, unless the caller has given one, and then with it.
  Repaired MakeBody(const RepairSource& source) {
    const Repaired first = _contactTolerance > 0 ? Repaired() : Try(GetPlainWay(source), source);
    if (first.outcome == Outcome::Sound || first.outcome == Outcome::Stopped) return first;
    if (first.body && !_checksResults) return first;
    // One of several solids may lack no more than the resolution, and is a sheet without it, or gone.
    const Repaired next = HealWithTolerance(source);
    if (next.outcome == Outcome::Sound || next.outcome == Outcome::Stopped || !first.body) return next;
    status.SetGlobalTolerantUsed(false);
    return TakeBack(first);
  }

  /// The same for a closed body. Solids that lie flush but for rounding are joined then. Where there is no
  /// sound result, and for an open body, gaps and holes are closed.
  Repaired MakeHull(const RepairSource& source) {
    const RepairWay plain = GetPlainWay(source);
    Repaired healed = _contactTolerance > 0 ? Repaired() : Try(plain, source);
    if (healed.outcome == Outcome::Stopped) return healed;
    if (!healed.body &&
        HasClosedHull(*source.operand.body, /*hasRooms=*/plain.options.DoKeepDividing(Skin))) {
      healed = HealWithTolerance(source);
      if (healed.outcome == Outcome::Stopped) return healed;
    } else if (!healed.body) {
      // An attempt with a tolerance would take many times as long as sewing gaps and closing holes, and cut
      // into the solid that it makes.
      TellOfRepair("the body is open, so its gaps and holes are closed next");
      status.SetGlobalTolerantUsed(_contactTolerance > 0);
    }
    return healed.outcome == Outcome::Sound ? MergeWithinRounding(healed, plain, source) : CloseSolid(source);
  }

  /// Sews gaps within the tolerance and closes holes. Where pieces lie apart, each has got lids of its own
  /// then, or walls from one to another: the loose sides of a part become thin plates, or blocks between two
  /// of them. They are one part, and refused, if it takes shape when wider gaps are sewn.
  Repaired CloseSolid(const RepairSource& source) {
    constexpr double WidestGap = 0.005;  // of the size: thinner than most walls, whose sides stay apart
    const double width = WidestGap * GetSize(*source.operand.body);
    const auto [closed, mayBeOnePart] =
        SewAndFill(source, std::max(_contactTolerance, GetRoundedGap(source.operand)));
    if (!closed.body || (closed.HasWholeSolid() && !mayBeOnePart)) return closed;
    TellOfRepair("wider gaps are sewn, to see whether pieces that lie apart are one part");
    const Repaired whole = SewAndFill({source.operand}, width).repaired;
    if (whole.outcome == Outcome::Stopped) return whole;
    if (whole.HasWholeSolid() && (closed.body->GetNbVolumes() > whole.body->GetNbVolumes() ||
                                  HaveOtherVolumes(*closed.body, *whole.body, width))) {
      TellOfRepair("they are, so that the tolerance is too small for the gaps");
      return {Outcome::Open};
    }
    TellOfRepair("they are not");
    return closed;
  }

  static Repaired TakeBack(const Repaired& former) {
    TellOfRepair("the body before that is taken, since this one is no better");
    return former;
  }

  // ---- the attempts ----

  RepairWay GetPlainWay(const RepairSource& source) const {
    return {"healing without a tolerance", GetHealingOptions(*source.operand.body)};
  }

  Repaired HealWithTolerance(const RepairSource& source) {
    status.SetGlobalTolerantUsed(true);
    RepairWay way{"healing with a tolerance", GetHealingOptions(*source.operand.body)};
    HealingOptions& options = way.options;
    const double resolution = GetResolution(options), tolerance = std::max(resolution, _contactTolerance);
    options.SetContactMode(tolerance > resolution ? HealingOptions::ContactIterativeOffsetFilter
                                                  : HealingOptions::ContactIterativeConvergence);
    options.SetOverlayingTolerance(tolerance);
    if (_checksResults) {
      way.widestFin = GetWidestFin(options, tolerance);
      // A fin is no longer than the body.
      options.SetMinScalesArea(
          std::max(options.GetMinScalesArea(), tolerance * GetSize(*source.operand.body)));
    } else {
      way.accept = RepairWay::Accept::All;
    }
    return Try(way, source);
  }

  /// Heals once more, in nearly the same way, unless the last attempt has made a whole solid that does not
  /// meet itself. Walls that coincide but for rounding leave films between them, or cross each other.
  Repaired MergeWithinRounding(const Repaired& last, RepairWay way, const RepairSource& source) {
    if (last.outcome == Outcome::Stopped) return last;
    const double width = RoundingOfFiles * GetSize(*source.operand.body);
    if (last.HasWholeSolid()) {
      if (!MeetsItself(*last.body, width)) return last;
      TellOfRepair("that body crosses itself, or its solids nearly touch");
    }
    way.description = "merging what differs by rounding";
    way.options.SetContactMode(HealingOptions::ContactIterativeConvergence);
    way.options.SetOverlayingTolerance(width);
    // What is dropped now, and was not before, is what a film leaves behind.
    if (last.outcome == Outcome::Sound) way.widestFin = std::numeric_limits<double>::infinity();
    const Repaired next = Try(way, source);
    if (next.outcome == Outcome::Stopped || !last.body) return next;
    // Merging joins solids. Where it has made more of them, it has cut finer details in two, or left films.
    const bool isBetter = next.HasWholeSolid() &&
                          (!last.HasWholeSolid() || (next.body->GetNbVolumes() <= last.body->GetNbVolumes() &&
                                                     !HaveOtherVolumes(*last.body, *next.body, width)));
    return isBetter ? next : TakeBack(last);
  }

  /// Returns how far faces with points of their own may lie apart by rounding. Where that of floats explains
  /// all gaps, wider ones are meant: they part solids.
  double GetRoundedGap(const QORPolyBodyOperandInfo& operand) const {
    constexpr double GapOfRounding = 4;  // The points on both sides have moved, and along each axis.
    const double size = GetSize(*operand.body), gap = GapOfRounding * RoundingOfFloats * size;
    const auto sewn = _contactTolerance < gap ? SewGaps(operand, gap, nullptr) : nullptr;
    return sewn && HasClosedHull(*sewn, /*hasRooms=*/false) ? gap : GapOfRounding * RoundingOfFiles * size;
  }

  struct Closed {
    Repaired repaired;
    bool mayBeOnePart = false;  ///< although it has come in pieces
  };

  /// Puts missing faces back where their rims tell of them, and lids on the other holes. Bent sheets beside
  /// solids get no lids: they go where other holes do.
  Closed SewAndFill(const RepairSource& source, double gap) {
    const auto sewn = SewGaps(source.operand, gap, source.origins);
    if (!sewn) return {};
    const auto sheets = FindBentSheets(*sewn);
    const bool hasSheets = !sheets.faces.empty(), hasHoles = !sheets.isAllElseClosed;
    bool joinsPieces = false;
    if (hasHoles) {
      for (QORPolyFace* face : sheets.faces) Poly::DeleteWholeFace(*sewn, face);
      if (AddMissingFaces(*sewn, GetNextShare().get(), joinsPieces) == E_ABORT)
        return {{Outcome::Stopped, {}, E_ABORT}};
    }

    RepairWay way{"closing holes after sewing gaps", GetHealingOptions(*source.operand.body),
                  RepairWay::Accept::CloseVertices};
    way.widestFin = GetWidestFin(way.options, gap);
    // Where a gap stays open, pieces of its sides would be left beside the lids.
    if (hasHoles) way.options.SetKeepExternal(Skin, false);
    way.options.SetFillTheHoles(hasHoles);
    way.options.SetVolumesRatio(VolumeOfFilm, /*connexityGroup=*/true);
    way.options.GetFillHoleOptions().SetActifMethod(QORPolyOverlayFillHoleOptions::Robust);
    way.options.SetContactMode(HealingOptions::ContactExactConformity);
    way.options.SetOverlayingTolerance(0);  // in place of the resolution
    const RepairSource closed{{sewn.get(), source.operand.transformation,
                               source.origins ? source.origins->GetTagOfLocalResult() : 0},
                              source.origins};
    Repaired repaired = Try(way, closed);
    // The check takes each sheet that bends for what may be a solid. These are known to be none.
    if (hasSheets && !hasHoles &&
        (repaired.outcome == Outcome::OpenSheet || repaired.outcome == Outcome::LacksPart))
      repaired.outcome = Outcome::LacksSheet;
    repaired = MergeWithinRounding(repaired, way, closed);
    if (hasSheets && (repaired.outcome == Outcome::Sound || repaired.outcome == Outcome::CloseVertices))
      repaired.outcome = Outcome::LacksSheet;
    return {repaired, joinsPieces || hasSheets};
  }

  /// A gap that closes may leave fins, which are about as wide as it was. All else that healing drops is
  /// told, unless no sheet is wanted.
  static double GetWidestFin(const HealingOptions& options, double gap) {
    constexpr double WidthOfFins = 2;  // The points on both sides of a gap may move.
    return options.DoKeepExternal(Skin) ? std::max(WidthOfFins * gap, std::sqrt(options.GetMinScalesArea()))
                                        : std::numeric_limits<double>::infinity();
  }

  Repaired Try(const RepairWay& way, const RepairSource& source) {
    return TryToRepair(way, source, GetNextShare().get());
  }

  /// Nobody knows how many steps will follow, so each gets half of what is left.
  zul::SharedPtr<QORProgressCallback> GetNextShare() {
    constexpr double All = 100;
    const double from = std::exchange(_done, (_done + All) / 2);
    return zul::MakeShared<QORProgressCallback>(progress.get(), from, _done);
  }

  double _contactTolerance;
  bool _checksResults, _closesSolids;
  double _done = 0;  ///< percent of a run that its steps have had
};

// ---- the kinds ----

namespace {

double RaiseToResolution(double tolerance, const QORPolyBodyOverlayOptions& options) {
  return tolerance == 0 ? 0 : std::max(GetResolution(options), tolerance);
}

/// What the options of all kinds have in common. Volumes that are smaller than `size` join a neighbour.
HealingOptions GetCommonOptions(const QORPolyBodyOverlayOptions& given, double size) {
  constexpr double ThicknessOfSize = 1.2;  // The box that measures it need not be the tightest one.
  HealingOptions options;
  options.SetSoftwareConfiguration(given.GetSoftwareConfiguration());
  options.SetGMTolerance(given.GetGMTolerance());
  options.SetDisableMultithreading(given.DoDisableMultithreading());
  options.SetKeepDividing(Skin, true);
  options.SetVolumesRatio(0, /*connexityGroup=*/true);
  options.SetMinSpacePartitionValue(size * size * size);
  options.SetMinSpacePartitionThickness(ThicknessOfSize * size);
  options.SetMinScalesArea(size * size);
  options.SetSpacePartitionNoSolidRemoval(true);
  return options;
}

bool Declares(const QORPolyBody& body, int dimension) {
  return body.GetAttributes() && body.GetAttributes()->dimensions[dimension].value_or(false);
}

}  // namespace

QORPolyBodyRepair::Options<0>::Options(const QORTolerance& tolerance) : _sag(tolerance.GetResolution()) {
  SetGMTolerance(&tolerance);
}

void QORPolyBodyRepair::Options<0>::SetContactTolerance(double tolerance) {
  _contactTolerance = RaiseToResolution(tolerance, *this);
}

QORPolyBodyRepair::Options<1>::Options(const QORTolerance& tolerance) : _sag(tolerance.GetResolution()) {
  static const bool forcesVolumeFilter = QORGetEnv("Conversion_ForceVolumeFilter") != nullptr;
  _allowSolidRemove = forcesVolumeFilter;
  SetGMTolerance(&tolerance);
}

QORPolyBodyRepair::Options<2>::Options(const QORTolerance& tolerance) { SetGMTolerance(&tolerance); }

void QORPolyBodyRepair::Options<2>::SetContactTolerance(double tolerance) {
  _contactTolerance = RaiseToResolution(tolerance, *this);
}

template <>
class QORPolyBodyRepair::ImplOfKind<0> final : public Impl {
 public:
  explicit ImplOfKind(const Options<0>& options)
      : Impl(options.GetContactTolerance(), true,
             options.GetVolumeExtractionMode() == Options<0>::ExternalHull),
        _options(options) {}

 private:
  HealingOptions GetHealingOptions(const QORPolyBody&) const override {
    HealingOptions options = GetCommonOptions(_options, _options.GetSAG());
    options.SetKeepDividing(Skin, _options.IsItWithPartitionning());
    options.SetKeepExternal(Skin, _options.CanHaveShellInResult());
    options.SetBuildExternalHullVolumes(_options.GetVolumeExtractionMode() == Options<0>::ExternalHull);
    options.SetAllSpacePartitionAsVolume(_options.GetVolumeExtractionMode() == Options<0>::AllSpacePartition);
    return options;
  }

  Options<0> _options;
};

template <>
class QORPolyBodyRepair::ImplOfKind<1> final : public Impl {
 public:
  explicit ImplOfKind(const Options<1>& options) : Impl(0, false), _options(options) {}

 private:
  HealingOptions GetHealingOptions(const QORPolyBody& body) const override {
    const auto isFree = [](const QORPolyFace* face) { return face->GetVolumeUses().empty(); };
    // A body without a list of volumes can only declare that it is solid.
    const bool hasVolumes = body.GetNbVolumes() > 0 || Declares(body, Solid);
    const bool hasSurfaces =
        Declares(body, Skin) || ((body.HasVolumeList() || !hasVolumes) &&
                                 std::any_of(body.GetFaces().begin(), body.GetFaces().end(), isFree));
    HealingOptions options = GetCommonOptions(_options, _options.GetSAG());
    options.SetKeepExternal(Skin, hasSurfaces);
    options.SetNotKeepElementFromDegeneration(Skin, true);
    options.SetBuildExternalHullVolumes(hasVolumes && !hasSurfaces);
    options.SetSpacePartitionNoSolidRemoval(!_options.DoAllowSolidRemove());
    options.GetFillHoleOptions().SetOrderAndActifMethodPriv(QORPolyOverlayFillHoleOptions::Robust);
    return options;
  }

  Options<1> _options;
};

template <>
class QORPolyBodyRepair::ImplOfKind<2> final : public Impl {
 public:
  explicit ImplOfKind(const Options<2>& options)
      : Impl(options.GetContactTolerance(), true), _options(options) {}

 private:
  HealingOptions GetHealingOptions(const QORPolyBody&) const override {
    // By default 0.02 mm, which is thinner than any wall. Sheets bound nothing, and have to be ten times as
    // long.
    constexpr double SizeOfResolution = 20, ScaleAreaOfSquare = 100;
    const double size = SizeOfResolution * GetResolution(_options);
    HealingOptions options = GetCommonOptions(_options, size);
    options.SetKeepFull(Skin, Solid, true);
    options.SetKeepExternal(Skin, _options.DoKeepExternalSurface());
    options.SetAllSpacePartitionAsVolume(true);
    options.SetMinScalesArea(ScaleAreaOfSquare * size * size);
    options.SetFillTheHoles(_options.DoFillHole());
    if (_options.DoFillHole()) {
      QORPolyOverlayFillHoleOptions& holes = options.GetFillHoleOptions();
      holes.SetOrderAndActifMethodPriv(QORPolyOverlayFillHoleOptions::Robust);
      holes.SetMaxLength(_options.GetFillHoleOptions().GetHoleCycleMaxLength());
      holes.SetMaxArea(_options.GetFillHoleOptions().GetFillMaxArea());
    }
    return options;
  }

  Options<2> _options;
};

// ---- the operator ----

template <int Kind>
QORPolyBodyRepair::QORPolyBodyRepair(const Options<Kind>& options)
    : _implementation(std::make_unique<ImplOfKind<Kind>>(options)) {}

template QOR_EXPORT QORPolyBodyRepair::QORPolyBodyRepair(const Options<0>&);
template QOR_EXPORT QORPolyBodyRepair::QORPolyBodyRepair(const Options<1>&);
template QOR_EXPORT QORPolyBodyRepair::QORPolyBodyRepair(const Options<2>&);

QORPolyBodyRepair::~QORPolyBodyRepair() = default;

void QORPolyBodyRepair::SetProgressCallback(QORProgressCallback* progress) {
  _implementation->progress = progress;
}

HRESULT QORPolyBodyRepair::Run(const QORPolyBody& body, const QORMathTransformation* transformation,
                               QORPolyBodyNaryObserver* observer) {
  return _implementation->Run({const_cast<QORPolyBody*>(&body), transformation, 0}, observer);
}

HRESULT QORPolyBodyRepair::GetResult(QORPolyBody*& result) {
  if (!_implementation->result) return E_FAIL;
  result = zul::SharedPtr<QORPolyBody>(_implementation->result).Detach();
  return S_OK;
}

QORPolyBodyRepair::Status QORPolyBodyRepair::GetStatus() const { return _implementation->status; }
