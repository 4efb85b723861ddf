#include <gtest/gtest.h>

#include <numbers>
#include <set>

#include "Bodies.h"
#include "Measures.h"
#include "PolyBoolean3DOperands.h"
#include "PolyBoolean3DPipeline.h"
#include "QORPolyExactBoolean3D.h"
#include "QORPolyMeshImpl.h"
#include "Soup.h"

namespace {

using test::Soup;
using Operation = QORPolyBoolean::BooleanOperation;
using MeshPtr = zul::SharedPtr<QORPolyMeshImpl>;

constexpr Operation Operations[] = {QORPolyBoolean::eBooleanUnion, QORPolyBoolean::eBooleanIntersection,
                                    QORPolyBoolean::eBooleanSubtraction,
                                    QORPolyBoolean::eBooleanSymmetricDifference};

bool IsInside(Operation operation, bool inA, bool inB) {
  switch (operation) {
    case QORPolyBoolean::eBooleanUnion:
      return inA || inB;
    case QORPolyBoolean::eBooleanIntersection:
      return inA && inB;
    case QORPolyBoolean::eBooleanSubtraction:
      return inA && !inB;
    default:
      return inA != inB;
  }
}

Soup Combine(Operation operation, const Soup& a, const Soup& b) {
  const MeshPtr working = MeshPtr::Attach(QORPolyMeshImpl::New());
  EXPECT_EQ(QORPolyExactBoolean3D().Run(operation, *test::MakeMesh(a), nullptr, *test::MakeMesh(b), nullptr,
                                        *working, nullptr),
            0);
  return test::ToSoup(*working);
}

Soup SurfaceOf(const QORPolyVolume& volume) {
  std::vector<Soup> faces;
  for (const auto& use : volume.GetFaceUses())
    faces.push_back(test::ToSoup(*use.face->GetSurface()->CastToTriMesh()));
  return test::Welded(test::Together(faces));
}

/// Cells of a grid, some of which touch in a face, an edge or a corner only; as one operand with all walls,
/// or cell by cell.
TEST(ExactBoolean, CellsOfAGrid) {
  test::Random random(1);
  constexpr int Size = 3, Cells = Size * Size * Size;
  for (int i = 0; i < test::Cases(200); ++i) {
    bool isIn[2][Cells];
    Soup operands[2];
    const double scale = std::ldexp(1.0, test::UniformInt(random, -100, 100));
    for (int side = 0; side < 2; ++side) {
      std::vector<Soup> boxes;
      for (int cell = 0; cell < Cells; ++cell) {
        isIn[side][cell] = test::UniformInt(random, 0, 2) == 0;
        if (!isIn[side][cell]) continue;
        const QORMathPoint low{double(cell % 3), double(cell / 3 % 3), double(cell / 9)};
        boxes.push_back(test::Box(low * scale, (low + QORMathVector(1, 1, 1)) * scale));
      }
      operands[side] = test::Shuffled(test::Together(boxes), random);
    }
    for (const Operation operation : Operations) {
      int expected = 0, area = 0;
      const auto isInResult = [&](int x, int y, int z) {
        if (std::min({x, y, z}) < 0 || std::max({x, y, z}) >= Size) return false;
        const int cell = x + Size * (y + Size * z);
        return IsInside(operation, isIn[0][cell], isIn[1][cell]);
      };
      for (int x = 0; x <= Size; ++x)
        for (int y = 0; y <= Size; ++y)
          for (int z = 0; z <= Size; ++z) {
            expected += isInResult(x, y, z);
            area += (isInResult(x, y, z) != isInResult(x - 1, y, z)) +
                    (isInResult(x, y, z) != isInResult(x, y - 1, z)) +
                    (isInResult(x, y, z) != isInResult(x, y, z - 1));
          }
      const Soup result = Combine(operation, operands[0], operands[1]);
      ASSERT_TRUE(test::IsClosed(result)) << i;
      ASSERT_NEAR(test::Volume(result) / scale / scale / scale, expected, 1e-12) << i;
      ASSERT_NEAR(test::Area(result) / scale / scale, area, 1e-12) << i;
    }
  }
}

/// Corners on a tiny grid: nearly all of these bodies touch, overlap in planes and cross in corners.
TEST(ExactBoolean, TetrahedraOnAGrid) {
  test::Random random(2);
  const auto point = [&] {
    return QORMathPoint(test::UniformInt(random, 0, 3), test::UniformInt(random, 0, 3),
                        test::UniformInt(random, 0, 3));
  };
  for (int i = 0; i < test::Cases(2000); ++i) {
    Soup a[2];
    for (Soup& soup : a) {
      std::vector<Soup> parts;
      while (parts.size() < 2) {
        Soup part = test::Tetrahedron(point(), point(), point(), point());
        if (test::Volume(part) == 0) continue;
        if (test::Volume(part) < 0) part = test::Reversed(part);
        parts.push_back(part);
      }
      soup = test::Together(parts);
    }
    const Soup both = Combine(QORPolyBoolean::eBooleanIntersection, a[0], a[1]);
    const Soup any = Combine(QORPolyBoolean::eBooleanUnion, a[0], a[1]);
    const Soup less = Combine(QORPolyBoolean::eBooleanSubtraction, a[0], a[1]);
    const Soup own[] = {Combine(QORPolyBoolean::eBooleanUnion, a[0], a[0]),
                        Combine(QORPolyBoolean::eBooleanUnion, a[1], a[1])};
    for (const Soup* soup : {&both, &any, &less, &own[0], &own[1]}) ASSERT_TRUE(test::IsClosed(*soup)) << i;
    const double total = test::Volume(own[0]) + test::Volume(own[1]);
    ASSERT_NEAR(test::Volume(both) + test::Volume(any), total, 1e-11) << i;
    ASSERT_NEAR(test::Volume(less), test::Volume(own[0]) - test::Volume(both), 1e-11) << i;
    for (int k = 0; k < 5; ++k) {
      const QORMathPoint p{test::Uniform(random, 0, 3), test::Uniform(random, 0, 3),
                           test::Uniform(random, 0, 3)};
      const bool inA = test::WindingNumber(a[0], p) > 0.5, inB = test::WindingNumber(a[1], p) > 0.5;
      ASSERT_NEAR(test::WindingNumber(any, p), inA || inB, 1e-6) << i;
      ASSERT_NEAR(test::WindingNumber(less, p), inA && !inB, 1e-6) << i;
    }
  }
}

/// Prisms whose finely cut ends lie in a few common planes, within an operand too, and tetrahedra that cross
/// these planes, often in the corners and along the edges of the prisms.
TEST(ExactBoolean, FlatFacesInOnePlane) {
  test::Random random(8);
  for (int i = 0; i < test::Cases(400); ++i) {
    const int steps = i % 2 ? 4 : 1024;  // on the coarse grid much coincides
    const auto at = [&] { return test::UniformInt(random, 0, steps) * 4.0 / steps; };
    const auto prism = [&] {
      const double x = at(), y = at(), a = at() - 2, b = at() + 1, low = test::UniformInt(random, 0, 1);
      std::vector<QORMathPoint2D> outline;
      for (const auto& [u, v] :
           {std::pair{-1.0, -1.0}, {0, -1}, {1, -1}, {0.5, 0}, {1, 1}, {0, 1.5}, {-1, 1}})
        outline.push_back({x + b * u - a * v, y + a * u + b * v});
      std::rotate(outline.begin(), outline.begin() + test::UniformInt(random, 0, 6), outline.end());
      return test::Prism(outline, low, low + 1);
    };
    Soup operands[2];
    for (Soup& soup : operands) {
      std::vector<Soup> parts{prism()};
      if (test::UniformInt(random, 0, 1)) parts.push_back(prism());
      if (test::UniformInt(random, 0, 1))
        parts.push_back(
            test::Tetrahedron({at(), at(), -1}, {at(), at(), 1}, {at(), at(), 1}, {at(), at(), 3}));
      soup = i % 3 ? test::Together(parts) : test::Shuffled(test::Together(parts), random);
      for (QORMathPoint& p : soup.points) p.z += i % 5 ? 0 : p.x + 2 * p.y;
    }
    for (const Operation operation : Operations) {
      const Soup result = Combine(operation, operands[0], operands[1]);
      ASSERT_TRUE(test::IsClosed(result)) << i;
      for (int k = 0; k < 10; ++k) {
        QORMathPoint p{test::Uniform(random, -2, 6), test::Uniform(random, -2, 6),
                       test::Uniform(random, 0, 2)};
        p.z += i % 5 ? 0 : p.x + 2 * p.y;
        const bool inA = test::WindingNumber(operands[0], p) > 0.5,
                   inB = test::WindingNumber(operands[1], p) > 0.5;
        ASSERT_NEAR(test::WindingNumber(result, p), IsInside(operation, inA, inB), 1e-6) << i;
      }
    }
  }
}

/// Each result is the next operand, although its points were rounded.
TEST(ExactBoolean, ChainOfAHundred) {
  test::Random random(3);
  for (int chain = 0; chain < test::Cases(2); ++chain) {
    Soup body = test::Sphere({0, 0, 0}, 1, 8);
    for (int step = 0; step < 100; ++step) {
      const Soup tool = test::Moved(test::RandomPolyhedron(random, 2), test::RandomMotion(random));
      const Soup small = test::Moved(tool, QORMathTransformation::Scaling(0.4, {0.5, 0.1, 0.3}));
      const Soup both = Combine(QORPolyBoolean::eBooleanIntersection, body, small);
      const Operation operation =
          step % 3 ? QORPolyBoolean::eBooleanUnion : QORPolyBoolean::eBooleanSubtraction;
      const Soup next = Combine(operation, body, small);
      const double expected = operation == QORPolyBoolean::eBooleanUnion
                                  ? test::Volume(body) + test::Volume(small) - test::Volume(both)
                                  : test::Volume(body) - test::Volume(both);
      ASSERT_TRUE(test::IsClosed(next)) << chain << ' ' << step;
      ASSERT_NEAR(test::Volume(next), expected, 1e-9) << chain << ' ' << step;
      body = next;
    }
    EXPECT_LT(body.triangles.size(), 20000u);  // rounding leaves no folds that would be cut again and again
  }
}

/// Faces in one plane or next to it, again and again: what one step cuts and folds must not be cut by the
/// next.
TEST(ExactBoolean, ChainOfCopiesTurnedALittle) {
  std::vector<QORMathPoint2D> star = test::RegularPolygon(24, 10);
  for (std::size_t i = 0; i < star.size(); i += 2) star[i] = {0.8 * star[i].x, 0.8 * star[i].y};
  const Soup gear = test::Prism(star, 0, 3);
  for (const double angle : {1e-16, 1e-15, 1e-12, 1e-6, 1e-3}) {
    Soup body = gear;
    for (int step = 1; step <= test::Cases(20); ++step) {
      const QORMathVector axis = step % 3 ? QORMathVector(0, 0, 1) : QORMathVector(1, 0, 0);
      const Soup next = test::Moved(gear, QORMathTransformation(step * angle, QORMathLine({0, 0, 0}, axis)));
      const Soup both = Combine(QORPolyBoolean::eBooleanIntersection, body, next);
      const double expected = test::Volume(body) + test::Volume(next) - test::Volume(both);
      body = Combine(QORPolyBoolean::eBooleanUnion, body, next);
      ASSERT_TRUE(test::IsClosed(body)) << angle << ' ' << step;
      ASSERT_NEAR(test::Volume(body), expected, 1e-9) << angle << ' ' << step;
      ASSERT_LT(body.triangles.size(), 1000u * step) << angle;
    }
  }
}

/// A few tools, used again and again, meet the rounded traces that they have left. At the end each place is
/// what the operations have made of it, and each volume of each body on the way is closed.
TEST(ExactBoolean, ChainsWithTheSameTools) {
  test::Random random(9);
  const auto near = [&] {
    return QORMathPoint{test::Uniform(random, -1, 1), test::Uniform(random, -1, 1),
                        test::Uniform(random, -1, 1)};
  };
  for (int chain = 0; chain < test::Cases(10); ++chain) {
    const QORMathTransformation tilt = test::RandomMotion(random);
    std::vector<Soup> tools;
    for (int i = 0; i < 5; ++i) {
      const QORMathPoint low(i % 2 - 1, i % 3 * 0.5 - 1, -i * 0.25);  // these boxes touch, but for the tilt
      tools.push_back(chain % 2 ? test::Moved(test::Box(low, low + QORMathVector(1, 1, 1)), tilt)
                                : test::Sphere(near() * 0.6, 0.7, 3));
    }
    Soup body;
    std::vector<std::pair<QORMathPoint, bool>> probes(100);
    for (auto& probe : probes) probe.first = tilt * near();
    for (int step = 0; step < 100; ++step) {
      const Soup& tool = tools[test::UniformInt(random, 0, 4)];
      const Operation operation = Operations[std::array{0, 2, 3}[test::UniformInt(random, 0, 2)]];
      const auto result = QORPolyExactBoolean3D().Run(operation, *test::MakeMesh(body), nullptr,
                                                      *test::MakeMesh(tool), nullptr);
      ASSERT_TRUE(result);
      for (const QORPolyVolume* volume : result->GetVolumes())
        ASSERT_TRUE(test::IsClosed(SurfaceOf(*volume))) << chain << ' ' << step;
      body = test::Welded(test::ToSoup(*result));
      ASSERT_LT(body.triangles.size(), 5000u) << chain << ' ' << step;
      for (auto& [p, isIn] : probes) isIn = IsInside(operation, isIn, test::WindingNumber(tool, p) > 0.5);
    }
    for (const auto& [p, isIn] : probes) ASSERT_NEAR(test::WindingNumber(body, p), isIn, 1e-6) << chain;
  }
}

/// As a file hands it on that holds floats, or, with `digits`, decimals.
Soup ThroughFile(Soup soup, int digits) {
  for (QORMathPoint& p : soup.points)
    for (int axis = 0; axis < 3; ++axis) {
      char text[64];
      if (digits > 0) std::snprintf(text, sizeof text, "%.*g", digits, p[axis]);
      p[axis] = digits > 0 ? std::atof(text) : static_cast<float>(p[axis]);
    }
  return soup;
}

/// Files fold the needles of a slanted part. Cubes far from it must not cut it along these folds again and
/// again, wherever the caller has placed it meanwhile.
TEST(ExactBoolean, ChainsThroughFiles) {
  const Soup plate = test::Box({0, 0, 0}, {40, 30, 10});
  Soup boss = test::Prism(test::RegularPolygon(48, 6), 10, 14);
  for (QORMathPoint& p : boss.points) p = p + QORMathVector(20, 15, 0);
  const auto turned = [](double angle) {
    return QORMathTransformation(angle, QORMathLine({0, 0, 0}, QORMathVector(1, 2, 3)));
  };
  for (const int digits : {0, 6, 9})
    for (const double angle : {0.0, 0.7}) {
      const QORMathTransformation position = turned(angle);
      Soup part = ThroughFile(test::Moved(plate, turned(0.7)), digits);
      for (int step = 0; step <= 8; ++step) {
        const double x = 1000.0 + 20 * step;
        const Soup tool = step == 0 ? ThroughFile(test::Moved(boss, turned(0.7)), digits)
                                    : test::Box({x, 0, 0}, {x + 10, 10, 10});
        const auto result = QORPolyExactBoolean3D().Run(
            QORPolyBoolean::eBooleanUnion, *test::MakeMesh(part), angle == 0 ? nullptr : &position,
            *test::MakeMesh(tool), angle == 0 || step > 0 ? nullptr : &position);
        ASSERT_TRUE(result);
        part = ThroughFile(test::Welded(test::ToSoup(*result)), digits);
      }
      EXPECT_LT(part.triangles.size(), 500u) << digits << ' ' << angle;
      EXPECT_NEAR(test::Volume(part), 8000 + test::Volume(plate) + test::Volume(boss), 2)
          << digits << ' ' << angle;
    }
}

/// A file makes the flat faces of a slanted part uneven. Later cuts, and copies that are flush with them,
/// then get many more corners, which must not add up. Nor may the result cross itself where they are gone.
TEST(ExactBoolean, UnevenFacesThroughFiles) {
  const QORMathTransformation turned(0.7, QORMathLine({0, 0, 0}, QORMathVector(1, 2, 3)));
  const auto prism = [](int sides, double radius, const QORMathVector& place, double low, double high) {
    Soup soup = test::Prism(test::RegularPolygon(sides, radius), low, high);
    for (QORMathPoint& p : soup.points) p = p + place;
    return soup;
  };
  const std::pair<Operation, Soup> steps[] = {
      {QORPolyBoolean::eBooleanSubtraction, prism(24, 5, {3, 2, 0}, -1, 11)},
      {QORPolyBoolean::eBooleanSubtraction, test::Box({-12, -8, 6}, {2, 0, 12})},
      {QORPolyBoolean::eBooleanUnion, prism(60, 20, {7.3, 4.1, 0}, 0, 10)},
      {QORPolyBoolean::eBooleanSubtraction, prism(24, 3, {12, 9, 0}, -1, 11)},
      {QORPolyBoolean::eBooleanUnion, prism(60, 20, {-6.1, 5.7, 0}, 0, 10)}};
  const auto run = [&](auto write) {
    Soup part = write(test::Moved(prism(60, 20, {}, 0, 10), turned));
    for (const auto& [operation, tool] : steps) {
      const Soup result = Combine(operation, part, write(test::Moved(tool, turned)));
      const Soup cutAlongItself = Combine(QORPolyBoolean::eBooleanNone, result, {});
      EXPECT_EQ(cutAlongItself.triangles.size(), result.triangles.size());
      part = write(result);
    }
    return part;
  };
  const Soup inDoubles = run([](const Soup& soup) { return soup; });
  for (const int digits : {0, 6}) {
    const Soup part = run([&](const Soup& soup) { return ThroughFile(soup, digits); });
    EXPECT_LT(part.triangles.size(), 1.5 * inDoubles.triangles.size()) << digits;
    EXPECT_NEAR(test::Volume(part), test::Volume(inDoubles), 0.1) << digits;
  }
}

/// Round numbers look as if they came from a coarse file. A part that was designed in them stays exact, down
/// to a ridge that such a file could not tell from its rounding.
TEST(ExactBoolean, PartsInRoundNumbersStayExact) {
  for (const auto& [place, ridge] : {std::pair(1e6, 0.0625), {100.5, 0.0005}, {0.5, 0.001}}) {
    const Soup part = test::Prism({{place, place},
                                   {place + 40, place},
                                   {place + 40, place + 10},
                                   {place + 20, place + 10 + ridge},
                                   {place, place + 10}},
                                  0, 100);
    const Soup middle = test::Box({place - 1, place - 1, 40.5}, {place + 41, place + 11, 60.5});
    const double all = Volume(part), ofRidge = 20 * ridge;
    EXPECT_NEAR(Volume(Combine(QORPolyBoolean::eBooleanIntersection, part, middle)), all / 5, ofRidge);
    EXPECT_NEAR(Volume(Combine(QORPolyBoolean::eBooleanSubtraction, part, middle)), all * 4 / 5, ofRidge);
  }
}

/// What a file can tell apart is no fold: solids in one operand that overlap by a little more than their
/// rounding are cut exactly, as if they were two operands.
TEST(ExactBoolean, ThinOverlapsWithinAnOperandStayExact) {
  test::Random random(11);
  for (int i = 0; i < test::Cases(50); ++i) {
    const QORMathTransformation motion = test::RandomMotion(random);
    const Soup a = ThroughFile(test::Moved(test::Box({0, 0, 0}, {40, 30, 10}), motion), 0),
               b = ThroughFile(test::Moved(test::Box({5, 5, 10 - 1e-4}, {30, 20, 15}), motion), 0);
    const double common = test::Volume(Combine(QORPolyBoolean::eBooleanIntersection, a, b));
    const Soup together = Combine(QORPolyBoolean::eBooleanUnion, test::Together({a, b}), {});
    ASSERT_NEAR(test::Volume(together), test::Volume(a) + test::Volume(b) - common, 1e-10) << i;
  }
}

/// Volumes as (holds material, number of shells), faces are shells. A ball in a hole of a block, and a block
/// cut in two.
TEST(ExactBoolean, ResultBodies) {
  const auto block = [](double low, double high) {
    return test::MakeMesh(test::Box({low, low, low}, {high, high, high}));
  };
  const auto describe = [](const QORPolyBody& body) {
    std::multiset<std::pair<bool, std::size_t>> volumes;
    for (const QORPolyVolume* volume : body.GetVolumes())
      volumes.insert({(volume->GetFlags() & 0x80) == 0, volume->GetFaceUses().size()});
    return volumes;
  };
  using Volumes = decltype(describe(QORPolyBody()));

  QORPolyExactBoolean3D boolean;
  const auto hollow =
      boolean.Run(QORPolyBoolean::eBooleanSubtraction, *block(0, 10), nullptr, *block(2, 8), nullptr);
  ASSERT_TRUE(hollow);
  EXPECT_EQ(describe(*hollow), (Volumes{{true, 2}, {false, 1}}));
  const auto island = boolean.Run(QORPolyBoolean::eBooleanUnion, *test::MakeMesh(test::ToSoup(*hollow)),
                                  nullptr, *block(4, 6), nullptr);
  EXPECT_EQ(describe(*island), (Volumes{{true, 2}, {false, 2}, {true, 1}}));
  const auto halves = boolean.Run(QORPolyBoolean::eBooleanSubtraction, *block(0, 10), nullptr,
                                  *test::MakeMesh(test::Box({-1, -1, 4}, {11, 11, 6})), nullptr);
  EXPECT_EQ(describe(*halves), (Volumes{{true, 1}, {true, 1}}));
  const auto nothing =
      boolean.Run(QORPolyBoolean::eBooleanIntersection, *block(0, 1), nullptr, *block(2, 3), nullptr);
  ASSERT_TRUE(nothing);
  EXPECT_EQ(nothing->GetNbFaces() + nothing->GetNbVolumes(), 0);
  const auto cut = boolean.Run(QORPolyBoolean::eBooleanNone, *block(0, 10), nullptr, *block(2, 8), nullptr);
  EXPECT_EQ(cut->GetNbFaces(), 1);
  EXPECT_EQ(cut->GetNbVolumes(), 0);
}

/// What is done to both operands alike changes nothing but the place of the result.
TEST(ExactBoolean, SwappedRotatedScaledAndExchangedAxes) {
  test::Random random(4);
  for (int i = 0; i < test::Cases(50); ++i) {
    const Soup a = test::RandomPolyhedron(random, 4), b = test::RandomPolyhedron(random, 6);
    const double scale = std::ldexp(1.0, test::UniformInt(random, -40, 40));
    const auto exchanged = [&](Soup soup) {
      for (QORMathPoint& p : soup.points) p = QORMathPoint(p.y, p.z, p.x) * scale;
      return soup;
    };
    for (const Operation operation : Operations) {
      const Soup result = Combine(operation, a, b);
      const Soup other = Combine(operation, exchanged(a), exchanged(b));
      ASSERT_NEAR(test::Volume(other) / scale / scale / scale, test::Volume(result), 1e-12) << i;
      ASSERT_NEAR(test::Area(other) / scale / scale, test::Area(result), 1e-10) << i;
      ASSERT_EQ(test::NbShells(other), test::NbShells(result)) << i;
      const QORMathTransformation motion = test::RandomMotion(random);
      const Soup rotated = Combine(operation, test::Moved(a, motion), test::Moved(b, motion));
      ASSERT_NEAR(test::Volume(rotated), test::Volume(result), 1e-12) << i;
      ASSERT_NEAR(test::Area(rotated), test::Area(result), 1e-10) << i;
      ASSERT_EQ(test::NbShells(rotated), test::NbShells(result)) << i;
      if (operation == QORPolyBoolean::eBooleanSubtraction) continue;
      const Soup swapped = Combine(operation, b, a);
      ASSERT_NEAR(test::Volume(swapped), test::Volume(result), 1e-12) << i;
      ASSERT_NEAR(test::Area(swapped), test::Area(result), 1e-10) << i;
      ASSERT_EQ(test::NbShells(swapped), test::NbShells(result)) << i;
    }
  }
}

/// Meshes as they come: parts that cross each other and themselves, stand twice, share no points, have
/// needles and lie far from the origin. What counts is how often a place is enclosed.
TEST(ExactBoolean, DirtyMeshes) {
  test::Random random(5);
  for (int i = 0; i < test::Cases(20); ++i) {
    const QORMathVector far{test::Uniform(random, -1e6, 1e6), test::Uniform(random, -1e6, 1e6), 1e5};
    Soup operands[2];
    for (Soup& soup : operands) {
      std::vector<Soup> parts;
      for (int part = 0; part < 5; ++part) {
        parts.push_back(test::RandomPolyhedron(random, 5));
        const QORMathVector shift{test::Uniform(random, -1, 1), test::Uniform(random, -1, 1), 0};
        for (QORMathPoint& p : parts.back().points) p = p + far + shift;
        if (part % 2) parts.push_back(parts.back());
      }
      soup = test::Exploded(test::Shuffled(test::Together(parts), random));
    }
    for (const Operation operation : Operations) {
      const Soup result = Combine(operation, operands[0], operands[1]);
      ASSERT_TRUE(test::IsClosed(result)) << i;
      for (int k = 0; k < 20; ++k) {
        const QORMathPoint p = QORMathPoint() + far +
                               QORMathVector{test::Uniform(random, -2, 2), test::Uniform(random, -2, 2),
                                             test::Uniform(random, -1, 1)};
        const bool inA = test::WindingNumber(operands[0], p) > 0.5,
                   inB = test::WindingNumber(operands[1], p) > 0.5;
        ASSERT_NEAR(test::WindingNumber(result, p), IsInside(operation, inA, inB), 1e-5) << i;
      }
    }
  }
}

/// What doubles can hold stays, however thin or small it is beside the rest.
TEST(ExactBoolean, SliversAndSpecks) {
  const Soup prism = test::Prism(test::RegularPolygon(7, 1), 1, 2);
  for (const double thickness : {0x1p-52, 0x1p-50, 0x1p-40}) {
    const Soup slice =
        Combine(QORPolyBoolean::eBooleanSubtraction, prism, test::Box({-3, -3, 1 + thickness}, {3, 3.3, 5}));
    EXPECT_TRUE(test::IsManifold(slice));
    EXPECT_NEAR(test::Volume(slice) / thickness, test::Volume(prism), 1e-12) << thickness;
  }
  const Soup ground = test::Box({-1e6, -1.1e6, -1e6}, {1.3e6, 1e6, 0});
  for (const double size : {1e-3, 1e-12, 1e-30}) {
    // Its tip stands out of the ground by half of its height, with an eighth of its volume.
    const Soup needle = test::Tetrahedron({size, 0, -1}, {0, size, -1}, {-size, -size, -1}, {0, 0, 1});
    const Soup tip = Combine(QORPolyBoolean::eBooleanSubtraction, needle, ground);
    EXPECT_NEAR(test::Volume(tip) / (size * size), 1.0 / 8, 1e-12) << size;
    const Soup joined = Combine(QORPolyBoolean::eBooleanUnion, needle, ground);
    EXPECT_TRUE(test::IsManifold(joined));
    EXPECT_EQ(joined.points.size(), 8u + 4) << size;
  }
}

/// A face of one operand holds an edge of the other but for rounding, which leaves needles along it. No fin
/// may grow out of them: each bit of both surfaces belongs to either the union or the intersection.
TEST(ExactBoolean, FacesThroughEdges) {
  test::Random random(10);
  const auto anywhere = [&] {
    return QORMathPoint{test::Uniform(random, -1, 1), test::Uniform(random, -1, 1),
                        test::Uniform(random, -1, 1)};
  };
  for (int i = 0; i < test::Cases(2000); ++i) {
    const Soup box = test::Moved(test::Box({-0.5, -0.6, -0.4}, {0.5, 0.4, 0.7}), test::RandomMotion(random));
    const int t = test::UniformInt(random, 0, 11);
    const QORMathPoint tip = anywhere();
    const auto beyondTheEdge = [&] {
      const QORMathPoint p =
          box.Corner(t, 0) + (box.Corner(t, 1) - box.Corner(t, 0)) * test::Uniform(random, 0, 1);
      return p + (p - tip) * test::Uniform(random, 0.3, 0.7);
    };
    const QORMathPoint a = beyondTheEdge(), b = beyondTheEdge();
    const Soup tool = test::Tetrahedron(tip, a, b, anywhere());
    ASSERT_NEAR(test::Area(Combine(QORPolyBoolean::eBooleanUnion, box, tool)) +
                    test::Area(Combine(QORPolyBoolean::eBooleanIntersection, box, tool)),
                test::Area(box) + test::Area(tool), 1e-10)
        << i;
  }
}

/// A double pyramid over a pentagram: the triangles that cross are neighbours, and go twice around the tips.
TEST(ExactBoolean, ShellThatWindsTwice) {
  Soup star{{{0, 0, 1}, {0, 0, -1}}, {}};
  for (const QORMathPoint2D& p : test::RegularPolygon(5, 1)) star.points.push_back({p.x, p.y, 0});
  for (int i = 0; i < 5; ++i) {
    star.triangles.push_back({0, 2 + i, 2 + (i + 2) % 5});
    star.triangles.push_back({1, 2 + (i + 2) % 5, 2 + i});
  }
  const double tenth = std::numbers::pi / 5, innerRadius = std::cos(2 * tenth) / std::cos(tenth);
  const Soup result = Combine(QORPolyBoolean::eBooleanUnion, star, {});
  EXPECT_TRUE(test::IsManifold(result));
  EXPECT_NEAR(test::Volume(result), 5 * innerRadius * std::sin(tenth) * 2 / 3, 1e-14);
}

/// Rings that hang in each other, so that each lies below the other, inside a hollow block.
TEST(ExactBoolean, LinkedRings) {
  test::Random random(6);
  const QORMathTransformation upright(std::numbers::pi / 2, QORMathLine({0, 0, 0}, QORMathVector(1, 0, 0)));
  const Soup rings = test::Together(
      {test::Torus({0, 0, 0}, 2, 0.5, 8, 4), test::Moved(test::Torus({2, 0, 0}, 2, 0.5, 8, 4), upright)});
  const Soup block = test::Box({-20, -20, -20}, {20, 20, 20});
  for (int i = 0; i < test::Cases(200); ++i) {
    const Soup moved = test::Shuffled(test::Moved(rings, test::RandomMotion(random)), random);
    ASSERT_NEAR(test::Volume(Combine(QORPolyBoolean::eBooleanSubtraction, block, moved)),
                64000 - test::Volume(rings), 1e-8);
  }
}

/// Boxes along the axes part none of these triangles, so another search finds where they are cut.
TEST(ExactBoolean, LongSlantedTriangles) {
  test::Random random(8);
  const Soup rod = test::Prism(test::RegularPolygon(400, 1), 0, 300),
             block = test::Box({-5, -5, 100}, {5, 5, 110});
  const double perLength = test::Volume(rod) / 300;
  for (int i = 0; i < test::Cases(6); ++i) {
    const QORMathTransformation motion = test::RandomMotion(random);
    const Soup a = test::Shuffled(test::Moved(rod, motion), random), b = test::Moved(block, motion);
    const Soup common = Combine(QORPolyBoolean::eBooleanIntersection, a, b),
               rest = Combine(QORPolyBoolean::eBooleanSubtraction, a, b);
    EXPECT_NEAR(test::Volume(common), 10 * perLength, 1e-8);
    EXPECT_NEAR(test::Volume(rest), 290 * perLength, 1e-8);
    EXPECT_TRUE(test::IsManifold(common) && test::IsManifold(rest));
  }
}

TEST(ExactBoolean, IsTheSameOnAnyNumberOfThreads) {
  test::Random random(7);
  for (int i = 0; i < test::Cases(3); ++i) {
    // Large enough for every stage to be shared out, with faces in one plane and many surfaces.
    std::vector<Soup> parts[2];
    for (std::vector<Soup>& soups : parts) {
      soups.push_back(test::RandomPolyhedron(random, 30));
      for (int box = 0; box < 200; ++box) {
        const QORMathPoint low{test::Uniform(random, -9, 9), test::Uniform(random, -9, 9), 1.0 * (box % 3)};
        soups.push_back(test::Box(low, low + QORMathVector(1, 1, 1)));
      }
    }
    const auto run = [&](Poly::ThreadMode mode) {
      const MeshPtr working = test::MakeMesh({});
      Poly::Boolean3D::Operands operands(*working, mode);
      operands.CopyMesh(*test::MakeMesh(test::Together(parts[0])), nullptr, {1, 0});
      operands.CopyMesh(*test::MakeMesh(test::Together(parts[1])), nullptr, {0, 1});
      Poly::Boolean3D::Pipeline(operands, 0, mode).RunOperation(Operations[i % 4], nullptr);
      return test::ToSoup(*working);
    };
    const Soup one = run(Poly::CallingThread), many = run(Poly::AllThreads);
    EXPECT_TRUE(test::IsClosed(one));
    EXPECT_TRUE(one.triangles == many.triangles && one.points == many.points) << i;
  }
}

}  // namespace
