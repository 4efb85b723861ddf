// An assembly problem as a document.
#include "PolyScenarioJson.h"
#include "QORMathJSON.h"
#include "QORPolyAssemblyPPFilterBox.h"
#include "QORPolyAssemblyPPFilterPipe.h"
#include "QORPolyAssemblyPathPlanning.h"
#include "QORPolyPPDefinition.h"
#include "QORPolyPPRobotServices.h"

using namespace Poly::Planning;
using QORPolyPPRobotServices::ToJson;

namespace {

// Gives the raw values of the configuration, where problem.Convert would give the placement they
// stand for.
JUVSysJSONArray Coordinates(const QORPolyPPPositionPtr& configuration) {
  return ToJsonArray(configuration->toVector());
}

// Start and target are written twice: converted to a transformation, and as raw coordinates under
// the Comment_ keys. Both are dereferenced at once, so the definition must already have them.
JUVSysJSONObject Describe(const QORPolyPPDefinition& definition, const QORPolyAssemblyPathPlanning& problem) {
  JUVSysJSONArray intermediate, points, segments;
  // There is no count to ask for, so the loop ends at the first index that yields a null position.
  for (int i = 0; const auto position = definition.GetIntermediatePositionByIndex(i); ++i)
    intermediate.Push(ToJsonObject(
        {{"Tranfo", ToJson(problem.Convert(*position))}, {"type", static_cast<int>(position->GetType())}}));
  QORMathTransformation start, end;
  double radius = 0;
  // A guiding path comes as segments, and the loop stops at the first index that fails. Only the
  // starts are pushed here, on the assumption that a segment begins where the one before it ended.
  // For segments A-B and B-C this gives A and B, and the end C follows after the loop.
  for (int i = 0; SUCCEEDED(definition.GetGuidingPath(i, start, end, radius)); ++i)
    points.Push(ToJsonObject({{"Tranfo", ToJson(start)}}));
  // Relies on the failing last call having left end as the last segment set it; the same holds for
  // radius, of which one value is written for the whole path.
  if (definition.GetNbGuidingPath() > 0) points.Push(ToJsonObject({{"Tranfo", ToJson(end)}}));
  for (const auto& [a, b] : definition.GetInsertedSegments())
    segments.Push(ToJsonObject({{"Start", Coordinates(a)}, {"End", Coordinates(b)}}));
  return ToJsonObject(
      {{"Start", ToJson(problem.Convert(*definition.GetStart()))},
       {"End", ToJson(problem.Convert(*definition.GetTarget()))},
       {"Comment_StartInTopo", Coordinates(definition.GetStart())},
       {"Comment_EndInTopo", Coordinates(definition.GetTarget())},
       {"Intermediate", intermediate},
       {"Guiding", ToJsonObject({{"points", points},
                                 {"radius", radius},
                                 {"GuidingPathAnchor", ToJson(definition.GetGuidingPathAnchor())}})},
       {"PreComputeds", segments}});
}

// The kind of filter is found by casting, so a new filter class needs a branch of its own here, or
// its geometry will be lacking in the document.
JUVSysJSONObject Describe(const QORPolyPPConfigurationFilter& filter) {
  if (const auto* inBox = dynamic_cast<const QORPolyAssemblyPPFilterBox*>(&filter)) {
    const QORPolyOBB& box = inBox->GetBox();
    // Diagonal receives the half extents, not the full size: a box of 2 by 4 by 6 is written as 1,
    // 2, 3 along U, V and W.
    return ToJsonObject({{"Type", "FilterBox"},
                         {"Anchor", QORMathJSON::json(inBox->GetAnchor())},
                         {"OBB", ToJsonObject({{"U", QORMathJSON::json(box.GetDirection(0))},
                                               {"V", QORMathJSON::json(box.GetDirection(1))},
                                               {"W", QORMathJSON::json(box.GetDirection(2))},
                                               {"Center", QORMathJSON::json(box.GetCenter())},
                                               {"Diagonal", QORMathJSON::json(box.GetHalfExtents())}})}});
  }
  if (const auto* pipe = dynamic_cast<const QORPolyAssemblyPPFilterPipe*>(&filter)) {
    JUVSysJSONArray points;
    for (int i = 0; i < pipe->GetNbPoint(); ++i)
      points.Push(ToJsonObject({{"pos", QORMathJSON::json(pipe->GetPoint(i))}}));
    return ToJsonObject({{"Type", "FilterPipe"},
                         {"Anchor", QORMathJSON::json(pipe->GetAnchor())},
                         {"Radius", pipe->GetRadius()},
                         {"LookBackDistanceMax", pipe->GetLookBackDistanceMax()},
                         {"Points", points}});
  }
  // What fails both casts is told apart by its type number alone, and nothing but the type name is
  // written for it.
  constexpr int Shape = 2;
  return ToJsonObject({{"Type", int{filter.GetType()} == Shape ? "FilterShape" : "FilterUnknown"}});
}

}  // namespace

// Gathers the problem, the planner's settings, the solver's own description and both models into
// one object. The solver value is passed through unchanged.
JUVSysJSONValue QORPolyAssemblyPathPlanning3DChecker::GetScenario(const QORPolyPPDefinition& definition,
                                                                  const JUVSysJSONValue& solver,
                                                                  const std::string& name) const {
  // The suffixes keep the names for the scene, the moving model and the hulls of the passes apart.
  const JUVSysJSONValue scene = ToJson(GetScene(), name + ".scene");
  const JUVSysJSONValue moving = ToJson(GetMovingModel(), name + ".move");
  JUVSysJSONArray filters, operators;
  for (const auto& filter : GetFilters()) filters.Push(Describe(*filter));
  // Counted by index because the number of the pass becomes part of the name of its hull.
  for (size_t i = 0; i < m_Passes.size(); ++i) {
    const MultiPassClash& pass = m_Passes[i];
    // A pass without a solver still gets an entry, so the operators stay in step with the passes.
    JUVSysJSONObject settings =
        pass.m_ClashSolver ? GetOperatorSettings(*pass.m_ClashSolver) : JUVSysJSONObject();
    // This is the allowed penetration and not m_ClashPenetration, which SetupPenetrationAlgorithm
    // and UseContactAccuracy set to -1 once a shrunk model or a contact accuracy takes over.
    settings.Push({"penetration", pass.m_AllowedPenetration});
    settings.Push({"scenes", ToJsonArray(pass.m_SceneIds)});
    settings.Push({"movings", ToJsonArray(pass.m_MovingIds)});
    // The three hull keys are left out together when the pass has no hull, so a reader of the
    // document must not expect them.
    if (pass.m_MovingHull) {
      settings.Push({"Hull", ToJson(*pass.m_MovingHull, name + ".hull" + std::to_string(i))});
      settings.Push({"HullIds", ToJsonArray(pass.m_MovingHullIds)});
      settings.Push({"HullFull", pass.m_UseHull});
    }
    operators.Push(settings);
  }
  // The dimension is taken from the start configuration, while the limits and axes come from the
  // specifications that also convert the positions.
  const JUVSysJSONObject planner =
      ToJsonObject({{"Dimension", static_cast<int>(definition.GetStart()->Dimension())},
                    {"Precision", GetPrecisionDistanceFactor()},
                    {"LimitMin", ToJsonArray(m_Specs->GetMinLimits())},
                    {"LimitMax", ToJsonArray(m_Specs->GetMaxLimits())},
                    {"TranslationAxis", ToJson(m_Specs->GetAxisForTranslations())},
                    {"RotationAxis", ToJson(m_Specs->GetAxisForRotations())},
                    {"Filters", filters},
                    {"Operators", operators}});
  return ToJsonObject({{"Type", "QORPolyAssemblyPathPlanning3DChecker"},
                       {"ProblemDefinition", Describe(definition, *m_Specs)},
                       {"PlannerConfiguration", planner},
                       {"Solver", solver},
                       {"Movable", moving},
                       {"scene", scene}});
}
