/// What the examples in the headers' comments take for granted.
#pragma once

// Declares objects without defining them, so that a code fragment naming one of them compiles on
// its own, while linking still needs a definition from elsewhere.
extern QORPolyBody &body, &solid, &sheet, &a, &b, &evaluation;
extern std::vector<zul::SharedPtr<QORPolyBody>> parts;
extern zul::SharedPtr<QORPolyBody> result;
extern QORPolyMeshImpl &mesh, &otherMesh;
extern QORIPolyCurve& curve;
extern QORIPolyLayerIterator layers;
extern zul::SharedPtr<QORPolyBodyCheckedEditor::Iterator<QORPolyBodyCheckedEditor::Handle<2>>> triangles;
extern QORBVHTree& tree;
extern QORBVHTreeSet &scene, &moving;
extern QORPolyInterferenceList& interferences;
extern QORPolyBodyRayCastingIntersection& hits;
extern QORIPolyBodiesPositionMapping& mapping;
extern QORPolyDecoMeshBars& bars;
extern QORPolyDecoMeshBarsZipperTopo& topology;
extern zul::SharedPtr<PPRobot> robot;
extern const std::vector<QORMathBox> boxes, otherBoxes;
extern const std::vector<QORMathPlane> planes;
extern const QORMathPlane plane;
extern const QORMathTransformation placement, start, target;
extern const QORMathPoint from, to;
extern const double tolerance, radius, x, y, z;
// Accepts a value of any type by constant reference and does nothing, so that a fragment can count
// its result as used without an unused-variable warning.
void use(const auto&) {}
