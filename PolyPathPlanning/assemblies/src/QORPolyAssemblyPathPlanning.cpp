/*
 * Describes an assembly problem: a scene, a moving part made of placed objects, and the checker
 * and distance that work on its configurations. The constructor records where the objects stand
 * and derives the axes and the checker's scales from their boxes; SetSpaces then provides the
 * space that drawing configurations and the checker's cache depend on. A copy has its own moving
 * model, checker and random generator, which lets a checker clone work apart from its source. The
 * pass methods edit the checker's list of clash solvers in place, and their lookups by index all
 * go through FindPass.
 */
#include "QORPolyAssemblyPathPlanning.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "QORGetEnv.h"
#include "QORPolyPPReport.h"

using Problem = QORPolyAssemblyPathPlanning;

namespace {

constexpr unsigned UsualSegment = 2048;  ///< configurations that a segment test seldom needs more of

}  // namespace

Problem::QORPolyAssemblyPathPlanning(QORBVHTreeSet& scene, QORBVHTreeSet& moving, unsigned seed,
                                     QORPolyUniformRandomGenerator::Type type)
    : QORPolyPPGuidingPlanner({}, {}, QORPolyPPTopologicalSpaceSO3::EulerZYX, true),
      m_Scene(&scene),
      m_MovingModel(&moving),
      m_RandomGenerator(seed, type) {
  QORMathTransformation toPart;
  QORMathBox ownBoxes, worldBox;
  for (const int id : moving.GetObjectIds()) {
    const QORBVHNodeConst* node = moving.GetObjectNode(id);
    // An object without a node gets no recorded position, so PutBack leaves it alone.
    if (!node) continue;
    const QORMathTransformation& position = moving.GetPosition(*node);
    const bool isFirst = m_InitialPositions.empty();
    // The first recorded object defines the frame of the part, and the others are stored relative
    // to it. With the first at x = 10 and the second at x = 14, both unrotated, their places in
    // the part are 0 and 4.
    if (isFirst) position.ComputeInverse(toPart);
    m_InitialPositions.push_back({id, position, isFirst ? QORMathTransformation() : toPart * position});
    // Taken from the tree alone, without the object's position; the node's box below gives the
    // centre and size of the placed part.
    ownBoxes.AddInside(QORMathBox(moving.GetTree(*node)->GetRoot()->GetBox()));
    worldBox.AddInside(QORMathBox(node->GetBox()));
  }
  SetMovingBox(ownBoxes);
  // The problem is still under construction here, which works because the checker's constructor
  // only stores its address.
  m_CheckerReference = zul::MakeShared<Checker>(*this);
  m_Checker = m_CheckerReference.get();
  m_Distance = zul::MakeShared<QORPolyAssemblyPathPlanningCDIST>(*this);
  // Without a box there is no centre or size to derive, so the axes and the checker's scales keep
  // their defaults.
  if (worldBox.IsEmpty()) return;

  // Brought into the part's frame, so that the centre moves with the part. Rotations and
  // translations then share it as origin.
  m_CenterOfMovingObject = toPart * worldBox.GetBoxCenter();
  QORMathAxis frame;
  frame.SetOrigin(m_CenterOfMovingObject);
  SetAxisForRotations(frame);
  SetAxisForTranslations(frame);
  const QORMathVector size = worldBox.GetDiagonal();
  m_Checker->SetDistanceScale(size.Norm());
  m_Checker->SetOBB(QORMathOBB(std::array{worldBox.GetLow(), worldBox.GetHigh()}, {1, 0, 0}, {0, 1, 0}));
  if (QORGetEnv("NOQORPolyPathPlanningSolverImprovement")) return;
  // A long part goes at once only as far as it is thick.
  std::array extents{size.x, size.y, size.z};
  std::sort(extents.begin(), extents.end());
  // Half the diagonal of the smallest cross-section: extents of 3, 4 and 100 give 2.5, and the
  // length of 100 plays no role.
  m_Checker->SetSteeringDistance(0.5 * std::hypot(extents[0], extents[1]));
}

// Shares the scene with the source unless PPOneScene is set, but always copies the moving model,
// since tests move it. The generator restarts from the seed and does not take over how far the
// source has drawn.
Problem::QORPolyAssemblyPathPlanning(const Problem& other)
    : QORPolyPPGuidingPlanner(other),
      m_SceneCopy(QORGetEnv("PPOneScene") ? other.m_Scene->Copy() : nullptr),
      m_MovingCopy(other.m_MovingModel->Copy()),
      m_Scene(m_SceneCopy ? m_SceneCopy.get() : other.m_Scene),
      m_MovingModel(m_MovingCopy.get()),
      m_InitialPositions(other.m_InitialPositions),
      m_CenterOfMovingObject(other.m_CenterOfMovingObject),
      m_RandomGenerator(other.m_RandomGenerator.GetSeed(), other.m_RandomGenerator.GetType()),
      m_AllowedPenetration(other.m_AllowedPenetration),
      m_LimitedDimensions(other.m_LimitedDimensions),
      m_MinLimits(other.m_MinLimits),
      m_MaxLimits(other.m_MaxLimits) {
  // Must follow the initialisation of the models, because the new checker points its solvers at
  // this problem's scene and moving object.
  m_CheckerReference = other.m_Checker->Clone(*this);
  m_Checker = m_CheckerReference.get();
  m_Distance = zul::MakeShared<QORPolyAssemblyPathPlanningCDIST>(*other.m_Distance, *this);
  if (!other.GetSpace()) return;
  const auto& factors = other.GetSpace()->GetListOfTopoSpaces();
  // The cloned factors are tied to this copy's generator, so drawing here leaves the source's
  // sequence alone.
  SetSpaces(factors[0]->Clone(m_RandomGenerator),
            factors.size() > 1 ? factors[1]->Clone(m_RandomGenerator) : nullptr);
  // Has to come after SetSpaces, which resets both from the space and would lose what SetLimits
  // had widened.
  m_InfLimits = other.m_InfLimits;
  m_SupLimits = other.m_SupLimits;
}

Problem::~QORPolyAssemblyPathPlanning() {
  using QORPolyPPReport::Seconds, QORPolyPPReport::Write;
  m_Distance->_problem = nullptr;  // configurations that the caller keeps still hold it
  // Goes before the models that its solvers refer to. In a problem held by a checker clone this
  // reference is already empty, as the clone took it over, so the checker is not released from its
  // own destructor.
  m_CheckerReference.Reset();
  // Only a copy owns models; the original's belong to the caller.
  if (!m_MovingCopy) return;
  Write("[LOGTIME:CleanMove] take ", Seconds([&] { m_MovingCopy.reset(); }),
        " s |code:delete& m_MovingModel;\n");
  if (m_SceneCopy)
    Write("[LOGTIME:CleanScene] take ", Seconds([&] { m_SceneCopy.reset(); }), " s |code:delete& m_Scene;\n");
  else
    Write("[LOGTIME:CleanScene] take 0.000000 s |Scene is Shared, no delete required!\n");
}

void Problem::SetSpaces(std::unique_ptr<QORPolyPPTopologicalSpace> translations,
                        std::unique_ptr<QORPolyPPTopologicalSpace> rotations) {
  // Without rotations the product gets no distance object.
  const auto distance = rotations ? m_Distance : nullptr;
  QORPolyPPCartesianProduct::Factors factors;
  factors.push_back(std::move(translations));
  factors.push_back(std::move(rotations));
  SetSpace(zul::MakeShared<QORPolyPPCartesianProduct>(std::move(factors), distance));
  m_InfLimits.Resize(GetSpace()->Dimension());
  m_SupLimits.Resize(GetSpace()->Dimension());
  // Coordinates count from 1, both here and in SetLimits.
  for (int i = 1; i <= m_InfLimits.Size(); ++i) GetSpace()->GetSpaceLimits(i, m_InfLimits[i], m_SupLimits[i]);
  // Needs the space set above; without one the checker's InitCache does nothing.
  m_Checker->InitCache(UsualSegment);
}

HRESULT Problem::SetLimits(int coordinate, double low, double high) {
  const HRESULT result = QORPolyAssemblyPathInterpolator::SetLimits(coordinate, low, high);
  if (FAILED(result)) return result;
  // The outer limits only widen, while the lists below keep the exact request. With 0 to 10 in
  // place, a call with 2 to 12 leaves 0 to 12 here and appends 2 and 12 there. A second call for
  // one coordinate appends a second entry.
  m_InfLimits[coordinate] = std::min(m_InfLimits[coordinate], low);
  m_SupLimits[coordinate] = std::max(m_SupLimits[coordinate], high);
  m_LimitedDimensions.Append(coordinate);
  m_MinLimits.Append(low);
  m_MaxLimits.Append(high);
  return result;
}

// Converts all eight corners, because the translation axes may be turned and two opposite corners
// would then not bound the result.
QORMathBox Problem::ConvertToConfigSpace(const QORMathBox& box) const {
  QORMathBox result;
  if (box.IsEmpty()) return result;
  for (const QORMathPoint& x : {box.GetLow(), box.GetHigh()})
    for (const QORMathPoint& y : {box.GetLow(), box.GetHigh()})
      for (const QORMathPoint& z : {box.GetLow(), box.GetHigh()}) {
        const QORMathVector shift =
            GetTranslationChange().from * (QORMathPoint(x.x, y.y, z.z) - m_CenterOfMovingObject);
        result.AddInside(shift.x, shift.y, shift.z);
      }
  return result;
}

// Flattens the box to the height of the part's centre first, so that its thickness cannot spread
// into the plane when the axes are tilted. The result is then set to the wanted offset.
QORMathBox Problem::ConvertToPlane(const QORMathBox& box, double offset) const {
  if (box.IsEmpty()) return {};
  const auto flat = [](const QORMathBox& b, double z) {
    return QORMathBox({b.GetLow().x, b.GetLow().y, z}, {b.GetHigh().x, b.GetHigh().y, z});
  };
  return flat(Problem::ConvertToConfigSpace(flat(box, m_CenterOfMovingObject.z)), offset);
}

// Converts the placement to a configuration and back. S_FALSE means that the space cannot express
// it exactly, such as a rotation where only translations exist; E_INVALIDARG means that it has no
// inverse.
HRESULT Problem::CheckTransformation(const QORMathTransformation& placement) const {
  QORMathTransformation inverse;
  if (FAILED(placement.ComputeInverse(inverse))) return E_INVALIDARG;
  const QORPolyPPPositionPtr configuration = Convert(placement);
  if (!configuration) return E_FAIL;
  return (inverse * Convert(*configuration)).IsIdentity() ? S_OK : S_FALSE;
}

std::unique_ptr<QORMathTransformation> Problem::GetRandomPosition() const {
  const QORPolyPPPositionPtr configuration = GetSpace() ? GetSpace()->GetRandomPosition() : nullptr;
  return configuration ? std::make_unique<QORMathTransformation>(Convert(*configuration)) : nullptr;
}

// Moves the objects as one rigid part by applying the placement after each one's place in the
// part.
void Problem::Place(QORBVHTreeSet& set, const QORMathTransformation& placement) const {
  int nbPlaced = 0;
  for (const MovingObject& object : m_InitialPositions)
    nbPlaced += set.ModifyTreePosition(object.id, placement * object.inPart) == S_OK;
  if (nbPlaced == set.GetNbObjects()) return;
  // Reached when the set holds more than the recorded objects. Ids that the moving model does not
  // know have no place in the part and take the placement as it is.
  for (const int id : set.GetObjectIds())
    if (!m_MovingModel->GetObjectNode(id)) set.ModifyTreePosition(id, placement);
}

QORMathTransformation Problem::GetPlaceInPart(int id) const {
  for (const MovingObject& object : m_InitialPositions)
    if (object.id == id) return object.inPart;
  return {};
}

void Problem::PutBack(QORBVHTreeSet& set) const {
  for (const MovingObject& object : m_InitialPositions) set.ModifyTreePosition(object.id, object.initial);
}

// Passes

auto Problem::FindPass(int index) const -> Checker::MultiPassClash* {
  // The pointer is good only until the passes are cleared.
  return index >= 0 && index < GetNbClashSolverPass() ? &m_Checker->m_Passes[index] : nullptr;
}

void Problem::AddClashSolverPass(QORPolyInterferenceOper* oper, const QORRawCollint& sceneIds,
                                 const QORRawCollint& movingIds, double allowedPenetration,
                                 bool ownsOperator) {
  if (!oper) return;
  Checker::MultiPassClash& pass = m_Checker->m_Passes.emplace_back();
  pass.m_ClashSolver = oper;
  // One flag settles the ownership of the solver and of a hull that is set later.
  pass.m_OwnsClashSolver = pass.m_OwnsMovingHull = ownsOperator;
  pass.m_SceneIds = sceneIds;
  pass.m_MovingIds = movingIds;
  pass.m_AllowedPenetration = pass.m_ClashPenetration = allowedPenetration;
  oper->SetFirstOperand(m_Scene);
  SetupPenetrationAlgorithm(*m_MovingModel, pass);
  m_MovingModel->ActivateAll();
  // A copy may share its scene with other problems, so it leaves the activation there alone.
  if (!m_MovingCopy) m_Scene->ActivateAll();
}

// Replaces all passes by one without id lists. The operator stays the caller's.
void Problem::SetClashSolver(QORPolyInterferenceOper* oper) {
  ClearClashSolverPass();
  AddClashSolverPass(oper, {}, {}, m_AllowedPenetration, false);
}

void Problem::ClearClashSolverPass() {
  // The hulls go back to whoever gave them.
  if (!m_MovingCopy)
    for (auto& pass : m_Checker->m_Passes) pass.m_OwnsMovingHull = false;
  // Owned solvers are deleted in either case, hulls only in a copy, where the checker has cloned
  // them.
  m_Checker->DeletePasses();
}

// Remembered for a later SetClashSolver even when there is no pass yet. Of the existing passes
// only the first follows.
void Problem::SetAllowedPenetration(double depth) {
  m_AllowedPenetration = depth;
  Checker::MultiPassClash* pass = FindPass(0);
  if (!pass || !pass->m_ClashSolver) return;
  pass->m_AllowedPenetration = pass->m_ClashPenetration = depth;
  SetupPenetrationAlgorithm(*m_MovingModel, *pass);
}

void Problem::SetOffsetOperator(QORPolyBodyFuzzyOffset* offset) {
  // Takes ownership. The same pointer is skipped, because a reset would delete the operator and
  // keep its address.
  if (offset != m_OffsetOperator.get()) m_OffsetOperator.reset(offset);
}

void Problem::GetClashSolverPass(int index, QORPolyInterferenceOper*& oper, QORRawCollint& sceneIds,
                                 QORRawCollint& movingIds, double& allowedPenetration) const {
  const auto* pass = FindPass(index);
  // A wrong index leaves the outputs untouched, so the caller has to initialise them.
  if (!pass) return;
  oper = pass->m_ClashSolver;
  sceneIds = pass->m_SceneIds;
  movingIds = pass->m_MovingIds;
  allowedPenetration = pass->m_AllowedPenetration;
}

void Problem::GetClashSolverPassHull(int index, QORBVHTreeSet*& hull, QORRawCollint& hullIds,
                                     bool& useHull) const {
  const auto* pass = FindPass(index);
  if (!pass) return;
  hull = pass->m_MovingHull;
  hullIds = pass->m_MovingHullIds;
  useHull = pass->m_UseHull;
}

HRESULT Problem::SetClashSolverPassHull(int index, QORBVHTreeSet* hull, const QORRawCollint& hullIds,
                                        bool useHull) {
  auto* pass = FindPass(index);
  if (!pass) return E_FAIL;
  pass->m_MovingHull = hull;
  pass->m_MovingHullIds = hullIds;
  pass->m_UseHull = useHull;
  return S_OK;
}

HRESULT Problem::SetClashSolverPassSceneHull(int index, QORBVHTreeSet* hull, const QORRawCollint& hullIds) {
  auto* pass = FindPass(index);
  if (!pass) return E_FAIL;
  // Not deleted with the passes, unlike an owned moving hull. A clone of the checker works on its
  // own copy.
  pass->m_SceneHull = hull;
  pass->m_SceneHullIds = hullIds;
  return S_OK;
}

HRESULT Problem::SetClashSolverPassCloneObserver(
    int index, const zul::SharedPtr<Checker::ClashSolverPassCloneObserver>& observer) {
  auto* pass = FindPass(index);
  if (!pass) return E_FAIL;
  pass->m_CloneObserver = observer;
  return S_OK;
}

// Points into the pass, so that the caller edits the list in place. Checker clones made earlier
// keep their own list.
QORRawCollint* Problem::GetActivatedSceneObjectPass(int index) {
  return FindPass(index) ? &FindPass(index)->m_SceneIds : nullptr;
}

QORRawCollint* Problem::GetActivatedMovingObjectPass(int index) {
  return FindPass(index) ? &FindPass(index)->m_MovingIds : nullptr;
}

double* Problem::GetPenetrationPass(int index) {
  return FindPass(index) ? &FindPass(index)->m_ClashPenetration : nullptr;
}
