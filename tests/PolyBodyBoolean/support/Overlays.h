#pragma once

#include <gtest/gtest.h>

#include <map>
#include <sstream>

#include "Bodies.h"
#include "Measures.h"
#include "PolyOverlayConsistency.h"
#include "PolyOverlayCreation.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVertex.h"

/// Overlays for the tests of single stages.
namespace test {

using OverlayPtr = std::shared_ptr<QORPolyBodyOverlay>;

/// An overlay with cells and jumps, but without any record. It keeps the bodies alive.
inline OverlayPtr MakeOverlay(const std::vector<zul::SharedPtr<QORPolyBody>>& bodies,
                              const QORPolyBodyOverlayOptions& options = {}) {
  std::vector<QORPolyBodyOperandInfo> operands;
  for (const auto& body : bodies)
    operands.push_back({body.get(), nullptr, static_cast<int>(operands.size())});
  OverlayPtr overlay;
  const QORMathTransformation* frame = nullptr;
  EXPECT_EQ(PolyOverlay::ComputeOverlayRange(std::make_shared<QORPolyBodyOverlayOptions>(options), operands,
                                             overlay, frame, nullptr),
            S_OK);
  if (overlay) PolyOverlay::InitializeMultiplicities(*overlay, false);
  return overlay;
}

/// The same of two soups, each as a body of one face.
inline OverlayPtr MakeOverlay(const Soup& a, const Soup& b, const QORPolyBodyOverlayOptions& options = {}) {
  return MakeOverlay({MakeBody(a), MakeBody(b)}, options);
}

/// For each triangle the side of a cube that it looks at most, numbered from 0 without gaps: faces for
/// `MakeBody`.
inline std::vector<int> FacesByDirection(const Soup& soup) {
  std::map<int, int> numbers;
  std::vector<int> faces;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
    const QORMathVector normal =
        (soup.Corner(t, 1) - soup.Corner(t, 0)) ^ (soup.Corner(t, 2) - soup.Corner(t, 0));
    int axis = 0;
    for (int other = 1; other < 3; ++other)
      if (std::abs(normal[other]) > std::abs(normal[axis])) axis = other;
    faces.push_back(
        numbers.emplace(2 * axis + (normal[axis] < 0), static_cast<int>(numbers.size())).first->second);
  }
  return faces;
}

/// Gives a record to every vertex, bar and triangle of the operand.
inline void AddAllElements(const QORPolyOverlayOperand& operand) {
  for (QORPolyOverlayFace* const face : operand.faces)
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      const int* const corners = face->GetOrAddTriangle(triangle)->vertex;
      for (int i = 0; i < 3; ++i) {
        face->GetOrAddTip(corners[i]);
        face->GetOrAddBar(corners[i], corners[(i + 1) % 3]);
      }
    }
}

/// The books of the overlay agree, and its records lie where the meshes have their vertices.
inline testing::AssertionResult IsConsistent(const QORPolyBodyOverlay& overlay) {
  std::ostringstream faults;
  if (PolyOverlay::CheckBookkeeping(overlay, faults) &&
      SUCCEEDED(PolyOverlay::CheckElementPositions(overlay, faults)))
    return testing::AssertionSuccess();
  return testing::AssertionFailure() << faults.str();
}

}  // namespace test
