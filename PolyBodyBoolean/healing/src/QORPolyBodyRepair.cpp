#include "QORPolyBodyRepair.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <optional>
#include <vector>

#include "PolyBarTriangles.h"
#include "PolyHWOBentSheets.h"
#include "PolyHWOCloseBody.h"
#include "PolyHWOContacts.h"
#include "PolyHWOEngineOptions.h"
#include "PolyHWOSheetsOfResult.h"
#include "PolyMeshShells.h"
#include "PolyOverlayDebugLine.h"
#include "QORGetEnv.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyDiagnosis.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyGeoChecker.h"
#include "QORPolyBodyHealingWithOverlay.h"
#include "QORPolyBodyNaryObserverConcatenator.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayDebug.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodySelfClearance.h"
#include "QORPolyBodyToPolyMeshConverter.h"
#include "QORPolyBodyToQORBodyChecker.h"
#include "QORPolyMeshImpl.h"
#include "QORProgressCallback.h"

using HealingOptions = QORPolyBodyHealingWithOverlayOptions;
using Poly::HWO::GetResolution;
using Poly::HWO::RoundingOfFiles;
using Poly::HWO::RoundingOfFloats;

namespace {

constexpr int Skin = 2, Solid = 3;
/// The solid lacks nothing, but has vertices that are closer together than the resolution.
constexpr HRESULT HasCloseVertices = 2;
/// The solid lacks nothing, but a sheet beside or on it is missing.
constexpr HRESULT LacksSheet = 3;

bool HasWholeSolid(HRESULT code) { return code == S_OK || code == LacksSheet; }

double RaiseToResolution(double tolerance, const QORPolyBodyOverlayOptions& options) {
  return tolerance == 0 ? 0 : std::max(GetResolution(options), tolerance);
}

/// What the options of all kinds have in common. Volumes that are smaller than `size` join a neighbour.
HealingOptions GetCommonOptions(const QORPolyBodyOverlayOptions& given, double size) {
  constexpr double ThicknessOfSize = 1.2;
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

using Corners = std::array<QORMathPoint, 3>;

/// Calls `act(mesh, triangle)` until it fails.
template <class Act>
HRESULT ForEachTriangle(const QORPolyBody& body, const Act& act) {
  HRESULT code = S_OK;
  for (const QORPolyFace* face : body.GetFaces())
    for (const int triangle : QORIPolyMeshTriangleIterator(face->GetMesh()))
      if (SUCCEEDED(code)) code = act(*face->GetMesh(), triangle);
  return code;
}

HRESULT GetTriangles(const QORPolyBody& body, std::vector<Corners>& triangles) {
  return ForEachTriangle(body, [&](const QORIPolyMesh& mesh, int triangle) {
    auto& [a, b, c] = triangles.emplace_back();
    return mesh.GetTrianglePoints(triangle, a, b, c);
  });
}

/// Turns the closed shells that look inwards, each with all that lies in it. Where the body has volumes,
/// healing has done that.
HRESULT TurnOutwards(QORPolyBody& body) {
  if (body.GetNbVolumes() > 0) return S_OK;
  std::vector<Corners> triangles;
  HRESULT code = GetTriangles(body, triangles);
  if (FAILED(code)) return code;
  const std::vector<char> isTurned = Poly::FindTurnedTriangles(triangles);
  if (std::ranges::count(isTurned, true) == 0) return S_OK;
  Poly::SubstitutedFaces substituted;
  code = Poly::SubstituteWithEditableGeometry(body, &substituted);
  auto next = isTurned.begin();
  if (SUCCEEDED(code))
    code = ForEachTriangle(body, [&](QORIPolyMesh& mesh, int triangle) {
      return *next++ ? mesh.InvertTriangle(triangle) : S_OK;
    });
  return FAILED(code) ? code : Poly::SubstituteWithNonEditableGeometry(body, substituted);
}

/// Returns true if the solids differ by more than moving the surface of the second one by the width explains.
bool HaveOtherVolumes(const QORPolyBody& first, const QORPolyBody& second, double width) {
  double difference = 0, area = 0;
  for (const QORPolyBody* body : {&first, &second}) {
    std::vector<Corners> triangles;
    if (FAILED(GetTriangles(*body, triangles)) || triangles.empty()) return true;
    const QORMathPoint origin = triangles[0][0];
    area = 0;
    double volume = 0;
    for (const auto& [a, b, c] : triangles) {
      const QORMathVector normal = (b - a) ^ (c - a);
      area += normal.Norm() / 2;
      volume += (a - origin) * normal / 6;
    }
    difference = volume - difference;
  }
  return std::abs(difference) > width * area;
}

/// Returns true if the surface is closed. With `hasRooms`, only its largest piece has to be: what stands in
/// it, as the decks of a ship, parts it into rooms. Triangles that are turned over leave no hole.
bool HasClosedHull(const QORPolyBody& body, bool hasRooms) {
  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  if (FAILED(QORPolyBodyToPolyMeshConverter().Run(body, *mesh))) return false;
  bool hasBorder = false;
  const Poly::TriangleList triangles = Poly::ReadCorners(*mesh);
  Poly::BarTriangles(triangles, mesh->GetMaxVertexIndex()).ForEachBar([&](int, int, const auto& sides) {
    hasBorder |= sides.size() % 2 == 1;
  });
  if (!hasBorder || !hasRooms) return !hasBorder;
  const Poly::MeshShells pieces(*mesh);
  const auto largest = std::ranges::max_element(pieces.GetAll(), {}, &Poly::MeshShells::Shell::area);
  return largest != pieces.GetAll().end() && largest->isClosed;
}

/// Returns true if the body crosses itself, or has solids that may be no farther apart than the width.
bool MeetsItself(QORPolyBody& body, double width) {
  QORPolyBodySelfClearance check(body);
  if (body.GetNbVolumes() > 1) check.ComputeCurvesAndTriangles();  // Otherwise it passes over the width.
  unsigned char findings = 0;
  return FAILED(check.Check(width, findings)) || findings != 0;
}

/// Returns S_OK if the body is ready, and otherwise what it lacks.
HRESULT CheckReady(QORPolyBody& body, const QORTolerance& tolerance) {
  const HRESULT code = QORPolyIsQORBodyReady(body, tolerance);
  if (code != S_FALSE || !Poly::GetDiagnosis(body)->GetErrors().empty()) return code == S_OK ? S_OK : E_FAIL;
  const auto isHarmless = [](const QORPolyBodyDiagnosis::Error& error) {
    return error.code == QORPolyBodyGeoChecker::CloseVertices ||
           error.code == QORPolyBodyGeoChecker::NeedleOrCap;
  };
  return std::ranges::all_of(Poly::GetGeoDiagnosis(body)->GetErrors(), isHarmless) ? HasCloseVertices
                                                                                   : E_FAIL;
}

}  // namespace

// ---- options ----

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

// ---- the attempts ----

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

    QORPolyBodyNaryObserverConcatenator* const steps = origins ? &*origins : nullptr;
    HRESULT code = _closesSolids ? MakeHull(operand, steps) : RunAttempts(operand, steps);
    if (code == LacksSheet) code = S_FALSE;
    if (code != E_ABORT && Poly::HWO::ReportDone(progress.get()) == E_ABORT) code = E_ABORT;
    if (FAILED(code)) result.Reset();
    if (origins && result) origins->Result(result.get(), operand.transformation);
    if (origins) origins->Ends(code);
    return code;
  }

  zul::SharedPtr<QORProgressCallback> progress;
  zul::SharedPtr<QORPolyBody> result;
  Status status;

 private:
  enum class Accept { All, Ready, CloseVertices };  ///< the last: ready, or `HasCloseVertices`

  virtual HealingOptions GetHealingOptions(const QORPolyBody& body) const = 0;

  /// Nobody knows how many steps will follow, so each gets half of what is left.
  zul::SharedPtr<QORProgressCallback> GetNextShare() {
    constexpr double All = 100;
    const double from = std::exchange(_done, (_done + All) / 2);
    return zul::MakeShared<QORProgressCallback>(progress.get(), from, _done);
  }

  /// One way to heal the body.
  struct Way {
    HealingOptions options;
    Accept accept = Accept::Ready;
    /// A sheet that is dropped is told if it is wider.
    double widestFin = std::numeric_limits<double>::infinity();
    const char* description = "healing without a tolerance";
  };

  HRESULT RunAttempts(const QORPolyBodyOperandInfo& operand, QORPolyBodyNaryObserverConcatenator* origins) {
    const HRESULT code = HealWithoutTolerance(operand, origins);
    if (code == S_OK || code == E_ABORT || (SUCCEEDED(code) && !_checksResults)) return code;
    // One of several solids may lack no more than the resolution, and is a sheet without it, or gone.
    const auto lacking = std::exchange(result, nullptr);
    const HRESULT next = HealWithTolerance(operand, origins);
    if (next == S_OK || next == E_ABORT || !lacking) return next;
    Tell("the body before that is taken, since this one is no better");
    status.SetGlobalTolerantUsed(false);
    result = lacking;
    return code;
  }

  /// Fails if the caller has given a tolerance.
  HRESULT HealWithoutTolerance(const QORPolyBodyOperandInfo& operand,
                               QORPolyBodyNaryObserverConcatenator* origins) {
    if (_contactTolerance > 0) return E_FAIL;
    const HRESULT code = Attempt({GetHealingOptions(*operand.body)}, operand, origins);
    if (FAILED(code) && code != E_ABORT && origins)
      origins->FlushLocalOperand(origins->GetTagOfLocalResult());
    return code;
  }

  HRESULT HealWithTolerance(const QORPolyBodyOperandInfo& operand,
                            QORPolyBodyNaryObserverConcatenator* origins) {
    status.SetGlobalTolerantUsed(true);
    Way way{GetHealingOptions(*operand.body)};
    way.description = "healing with a tolerance";
    HealingOptions& options = way.options;
    const double resolution = GetResolution(options);
    options.SetContactMode(_contactTolerance > resolution ? HealingOptions::ContactIterativeOffsetFilter
                                                          : HealingOptions::ContactIterativeConvergence);
    const double tolerance = std::max(resolution, _contactTolerance);
    options.SetOverlayingTolerance(tolerance);
    if (_checksResults) {
      way.widestFin = GetWidestFin(options, tolerance);
      QORMathBox box;  // A fin is no longer than the body.
      if (SUCCEEDED(QORPolyGetBoundingBox(*operand.body, nullptr, box)))
        options.SetMinScalesArea(std::max(options.GetMinScalesArea(), tolerance * box.GetDiagonal().Norm()));
    } else {
      way.accept = Accept::All;
    }
    return Attempt(way, operand, origins);
  }

  /// A gap that closes may leave fins, which are about as wide as it was. All else that healing drops is
  /// told, unless no sheet is wanted.
  static double GetWidestFin(const HealingOptions& options, double gap) {
    constexpr double WidthOfFins = 2;  // The points on both sides of a gap may move.
    return options.DoKeepExternal(Skin) ? std::max(WidthOfFins * gap, std::sqrt(options.GetMinScalesArea()))
                                        : std::numeric_limits<double>::infinity();
  }

  /// The attempts above refuse solids with holes, and keep walls between solids that lie flush but for
  /// rounding.
  HRESULT MakeHull(const QORPolyBodyOperandInfo& operand, QORPolyBodyNaryObserverConcatenator* origins) {
    HRESULT code = HealWithoutTolerance(operand, origins);
    if (FAILED(code) && code != E_ABORT) {
      if (HasClosedHull(*operand.body, GetHealingOptions(*operand.body).DoKeepDividing(Skin))) {
        code = HealWithTolerance(operand, origins);
      } else {
        // An attempt with a tolerance would take many times as long as sewing gaps and closing holes, and
        // cut into the solid that it makes.
        Tell("the body is open, so its gaps and holes are closed next");
        status.SetGlobalTolerantUsed(_contactTolerance > 0);
      }
    }
    if (code == E_ABORT) return code;
    if (code == S_OK) return HealWithinRounding(code, {GetHealingOptions(*operand.body)}, operand, origins);
    const HRESULT closed = CloseSolid(operand, origins);
    return closed == HasCloseVertices ? S_OK : closed;
  }

  /// Heals once more where `code`, that of the last attempt, or the result tell of a fault. Walls that
  /// coincide but for rounding leave films between them, or cross each other.
  HRESULT HealWithinRounding(HRESULT code, Way way, const QORPolyBodyOperandInfo& operand,
                             QORPolyBodyNaryObserverConcatenator* origins) {
    QORMathBox box;
    if (const HRESULT failure = QORPolyGetBoundingBox(*operand.body, nullptr, box); FAILED(failure))
      return failure;
    const double width = RoundingOfFiles * box.GetDiagonal().Norm();
    if (code == E_ABORT || (HasWholeSolid(code) && !MeetsItself(*result, width))) return code;
    if (HasWholeSolid(code)) Tell("that body crosses itself, or its solids nearly touch");
    const auto given = std::exchange(result, nullptr);
    way.options.SetContactMode(HealingOptions::ContactIterativeConvergence);
    way.options.SetOverlayingTolerance(width);
    way.accept = Accept::CloseVertices;
    way.description = "merging what differs by rounding";
    // What is dropped now, and was not before, is what a film leaves behind.
    if (code == S_OK) way.widestFin = std::numeric_limits<double>::infinity();
    const HRESULT next = Attempt(way, operand, origins);
    if (next == E_ABORT || FAILED(code)) return next;
    // Merging joins solids. Where it has made more of them, it has cut finer details in two, or left films.
    if (HasWholeSolid(next) && (!HasWholeSolid(code) || (result->GetNbVolumes() <= given->GetNbVolumes() &&
                                                         !HaveOtherVolumes(*given, *result, width))))
      return next;
    Tell("the body before that is taken, since this one is no better");
    result = given;
    return code;
  }

  /// Returns how far faces with points of their own may lie apart by rounding. Where that of floats explains
  /// all gaps, wider ones are meant: they part solids.
  double GetRoundedGap(const QORPolyBodyOperandInfo& operand, double size) const {
    constexpr double GapOfRounding = 4;  // The points on both sides have moved, and along each axis.
    const double gap = GapOfRounding * RoundingOfFloats * size;
    const auto sewn = _contactTolerance < gap ? Poly::HWO::SewGaps(operand, gap, nullptr) : nullptr;
    return sewn && HasClosedHull(*sewn, /*hasRooms=*/false) ? gap : GapOfRounding * RoundingOfFiles * size;
  }

  /// For solids with holes: gaps within the tolerance are sewn, then holes get lids.
  HRESULT CloseSolid(const QORPolyBodyOperandInfo& operand, QORPolyBodyNaryObserverConcatenator* origins) {
    QORMathBox box;
    if (const HRESULT failure = QORPolyGetBoundingBox(*operand.body, nullptr, box); FAILED(failure))
      return failure;
    const double size = box.GetDiagonal().Norm();
    constexpr double WidestGap = 0.005;  // as a share of the size
    bool mayBeOnePart = false, unused = false;
    const double gap = std::max(_contactTolerance, GetRoundedGap(operand, size));
    const HRESULT code = SewAndFill(operand, gap, origins, mayBeOnePart);
    if (FAILED(code) || (HasWholeSolid(code) && !mayBeOnePart)) return code;
    // Where pieces lie apart, each has got lids of its own, or walls from one to another: the loose sides of
    // a part become thin plates, or blocks between two of them. They are one part if it takes shape when
    // wider gaps are sewn.
    const double width = WidestGap * size;
    Tell("wider gaps are sewn, to see whether pieces that lie apart are one part");
    const auto lacking = std::exchange(result, nullptr);
    const HRESULT whole = SewAndFill(operand, width, nullptr, unused);
    if (whole == E_ABORT) return whole;
    if (HasWholeSolid(whole) &&
        (lacking->GetNbVolumes() > result->GetNbVolumes() || HaveOtherVolumes(*lacking, *result, width))) {
      Tell("they are, so that the tolerance is too small for the gaps");
      return E_FAIL;
    }
    Tell("they are not");
    result = lacking;
    return code;
  }

  /// Puts missing faces back where their rims tell of them, and lids on the other holes. Takes the first way
  /// that lacks nothing, or else the first that gives a solid. Bent sheets beside solids get no lids: they go
  /// where other holes do. `mayBeOnePart` gets whether pieces that lie apart may have been one.
  HRESULT SewAndFill(const QORPolyBodyOperandInfo& operand, double gap,
                     QORPolyBodyNaryObserverConcatenator* origins, bool& mayBeOnePart) {
    QORPolyBodyOperandInfo closed = operand;
    const auto sewn = Poly::HWO::SewGaps(operand, gap, origins);
    const auto sheets = sewn ? Poly::HWO::FindBentSheets(*sewn) : Poly::HWO::BentSheets();
    const bool hasSheets = !sheets.faces.empty(), hasHoles = !sheets.isAllElseClosed;
    if (sewn && hasHoles) {
      Poly::HWO::TakeAway(sheets.faces, *sewn);
      if (Poly::HWO::AddMissingFaces(*sewn, GetNextShare().get(), mayBeOnePart) == E_ABORT) return E_ABORT;
    }
    mayBeOnePart |= hasSheets;
    if (sewn) closed = {sewn.get(), operand.transformation, origins ? origins->GetTagOfLocalResult() : 0};

    Way way{GetHealingOptions(*operand.body), Accept::CloseVertices};
    way.widestFin = GetWidestFin(way.options, gap);
    way.description =
        sewn ? "closing holes after sewing gaps" : "closing holes, as its gaps could not be sewn";
    // Where a gap stays open, pieces of its sides would be left beside the lids.
    if (hasHoles) way.options.SetKeepExternal(Skin, false);
    way.options.SetFillTheHoles(hasHoles);
    way.options.GetFillHoleOptions().SetActifMethod(QORPolyOverlayFillHoleOptions::Robust);
    way.options.SetContactMode(HealingOptions::ContactExactConformity);
    way.options.SetOverlayingTolerance(0);
    result.Reset();
    HRESULT code = Attempt(way, closed, origins);
    // It takes each sheet that bends for what may be a solid. These are known to be none.
    if (code == S_FALSE && hasSheets && !hasHoles) code = LacksSheet;
    code = HealWithinRounding(code, way, closed, origins);
    return hasSheets && (code == S_OK || code == HasCloseVertices) ? LacksSheet : code;
  }

  /// `LacksSheet` if a sheet is dropped that is wider than a fin, S_FALSE also if one is kept that may be a
  /// solid.
  HRESULT Attempt(const Way& way, const QORPolyBodyOperandInfo& operand,
                  QORPolyBodyNaryObserverConcatenator* origins) {
    const HealingOptions& options = way.options;
    const bool isChecked = way.accept != Accept::All;
    const char* outcome = "it has made a sound body";
    const auto end = [&](HRESULT code) {
      Tell(way.description, ": ", code == E_ABORT ? "the caller has stopped it" : outcome);
      return code;
    };

    QORPolyBodyHealingWithOverlay healing(&options);
    healing.SetProgressCallback(GetNextShare().get());
    HRESULT code = healing.Run({&operand, 1});
    if (code == S_FALSE) outcome = "its body may lack a part";
    if (code == S_OK && isChecked) {
      code = Poly::HWO::CheckLosses(*healing.GetOverlay(), options.DoKeepExternal(Skin), way.widestFin);
      if (code == S_FALSE) {
        code = LacksSheet;
        outcome = "its body lacks a sheet";
      }
    }
    const HRESULT healed = code;
    QORPolyBody* made = nullptr;
    if (SUCCEEDED(code)) code = healing.GetResult(made, origins ? origins->LocalObserver() : nullptr);
    const auto body = zul::SharedPtr<QORPolyBody>::Attach(made);
    if (SUCCEEDED(code) && body) code = TurnOutwards(*body);
    if (FAILED(code) || !body) {
      outcome = "refused, as it has lost a solid or made no body";
      return end(FirstFailure(code, E_FAIL));
    }
    code = healed;

    // A body that declares its volumes declares its sheets, too.
    if (isChecked && (options.DoBuildExternalHullVolumes() || options.DoAllSpacePartitionAsVolume())) {
      const double gap = std::max(GetResolution(options), options.GetOverlayingTolerance());
      const HRESULT sheets = Poly::HWO::CheckSheets(*body, gap);
      if (sheets != S_OK)
        outcome = FAILED(sheets) ? "refused, as most of its body is open, or a gap has left a fin"
                                 : "a sheet of its body may be a solid with a hole";
      if (FAILED(sheets)) return end(sheets);
      if (sheets != S_OK) code = sheets;
    }
    const HRESULT lacks = isChecked ? CheckReady(*body, options.GetGMTolerance() ? *options.GetGMTolerance()
                                                                                 : QORGetDefaultTolerance())
                                    : S_OK;
    if (lacks == HasCloseVertices && way.accept == Accept::CloseVertices) {
      if (code == S_OK) {
        outcome = "its body is sound but for vertices that are very close together";
        code = lacks;
      }
    } else if (lacks != S_OK) {
      outcome = lacks == HasCloseVertices ? "refused, as its body has vertices that are very close together"
                                          : "refused, as its body is open, crosses itself or is not sound";
      return end(E_FAIL);
    }
    result = body;
    return end(code);
  }

  /// Prints a decision, and why it was taken, for who watches the run.
  template <class... Items>
  static void Tell(const Items&... items) {
    if (QORPolyBodyOverlayDebug::Level() == 1) PolyOverlay::PrintLine(nullptr, "Repair: ", items..., '.');
  }

  double _contactTolerance;
  bool _checksResults, _closesSolids;
  double _done = 0;  ///< percent of a run that its steps have had
};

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
