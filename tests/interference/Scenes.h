#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "Bodies.h"
#include "Measures.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyBodyBVHTreeSet.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyInterferenceOper.h"

namespace test {

using BodyPtr = zul::SharedPtr<QORPolyBody>;

inline const QORMathTransformation Turn = QORMathTransformation(QORMathVector(7, -3, 11)) *
                                          QORMathTransformation(0.9, QORMathLine({}, QORMathVector(1, 2, 3)));

/// One face, with a sag and a declared kind.
inline BodyPtr MakeBodyWithSag(const Soup& soup, double sag, bool isSolid = true) {
  const BodyPtr body = QORPolyBody::NewNative();
  body->MakeFace(MakeMesh(soup).get());
  body->GetAttributes()->sag = sag;
  body->GetAttributes()->dimensions[3] = isSolid;
  return body;
}

/// Six faces with a mesh each, edges, vertices and a volume.
inline BodyPtr MakeBoxBody(const QORMathPoint& low, const QORMathPoint& high,
                           const QORMathTransformation& motion = {}) {
  const Soup box = Box(low, high);
  return MakeBody(Moved(box, motion), SidesOfBox(box), true);
}

/// Bodies as the objects 1, 2, ... of a scene, all at one position.
struct Scene : QORPolyBodyBVHTreeSet {
  Scene(const std::vector<BodyPtr>& bodies, const QORMathTransformation& position = {}) {
    for (const BodyPtr& body : bodies) EXPECT_EQ(AddPolyBody(GetNbObjects() + 1, *body, &position), S_OK);
  }
};

inline zul::SharedPtr<QORPolyInterferenceList> RunOn(QORPolyInterferenceOper& oper, QORBVHTreeSet& scene) {
  oper.SetFirstOperand(&scene);
  EXPECT_EQ(oper.Run(), S_OK);
  return oper.GetResult();
}

/// The only record of a run, which has to be of that class; else the test ends with an exception.
template <class Record>
Record& RunForOne(QORPolyInterferenceOper& oper, QORBVHTreeSet& scene) {
  const auto list = RunOn(oper, scene);
  if (list->Size() != 1 || (*list)[1]->GetInterferenceType() != Record::Type)
    throw std::runtime_error(std::to_string(list->Size()) + " records, the first of type " +
                             std::to_string(list->Size() ? (*list)[1]->GetInterferenceType() : 0));
  return static_cast<Record&>(*(*list)[1]);
}

inline double GetArea(const zul::SharedPtr<QORIPolyMesh>& mesh) { return mesh ? Area(ToSoup(*mesh)) : -1; }

}  // namespace test
