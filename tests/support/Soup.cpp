/*
 * Builds triangle surfaces for tests as points plus triples of point numbers, and turns, joins,
 * scrambles or welds them. Solids list each triangle counterclockwise as seen from outside.
 * Tetrahedron and Moved call Reversed where that order would otherwise be lost. Box goes through
 * Prism and so through Triangulate, while RandomPolyhedron dents a Sphere and turns it. The solids
 * give neighbouring triangles the same point numbers; Exploded gives that sharing up and Welded
 * restores it by exact position. The only state that outlives a call is the caller's Random, so
 * the number and order of draws decide which shapes a seed yields.
 */
#include "Soup.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <stdexcept>

#include "ExactPredicates.h"
#include "QORMathConstants.h"

namespace test {
namespace {

/// Cuts off one ear after the other.
std::vector<std::array<int, 3>> Triangulate(const std::vector<QORMathPoint2D>& outline) {
  // Numbers of the corners not yet cut off, still in outline order. The outline needs at least
  // three corners and must run counterclockwise; n corners give n - 2 triangles.
  std::vector<int> left(outline.size());
  std::iota(left.begin(), left.end(), 0);
  std::vector<std::array<int, 3>> triangles;
  while (left.size() > 3) {
    const std::size_t n = left.size();
    bool found = false;
    for (std::size_t i = 0; i < n && !found; ++i) {
      const int a = left[(i + n - 1) % n], b = left[i], c = left[(i + 1) % n];
      // Corners that turn right or go straight on are no ears. A straight one stays until cutting
      // a neighbour makes it turn left.
      if (Orientation(outline[a], outline[b], outline[c]) <= 0) continue;
      // An ear must hold no other remaining corner, not even on its border, or the cut could touch
      // the rest of the outline. For a square the first ear is {3, 0, 1}, which leaves {1, 2, 3}
      // as the last triangle.
      found = std::none_of(left.begin(), left.end(), [&](int p) {
        return p != a && p != b && p != c && Orientation(outline[a], outline[b], outline[p]) >= 0 &&
               Orientation(outline[b], outline[c], outline[p]) >= 0 &&
               Orientation(outline[c], outline[a], outline[p]) >= 0;
      });
      if (found) {
        triangles.push_back({a, b, c});
        // Shifts the later corners, so the scan must end here; `found` ends it, and the next round
        // starts with a fresh n.
        left.erase(left.begin() + i);
      }
    }
    if (!found) throw std::invalid_argument("the outline crosses itself or turns clockwise");
  }
  triangles.push_back({left[0], left[1], left[2]});
  return triangles;
}

QORMathPoint PointInCube(Random& random) {
  const double x = Uniform(random, -1, 1), y = Uniform(random, -1, 1), z = Uniform(random, -1, 1);
  return {x, y, z};
}

}  // namespace

Soup Box(const QORMathPoint& low, const QORMathPoint& high) {
  // The four corners run counterclockwise only if low lies below high in x and y. A box without
  // width has no corner that turns left, so Triangulate throws.
  return Prism({{low.x, low.y}, {high.x, low.y}, {high.x, high.y}, {low.x, high.y}}, low.z, high.z);
}

Soup Tetrahedron(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c, const QORMathPoint& d) {
  const Soup soup{{a, b, c, d}, {{0, 2, 1}, {0, 1, 3}, {1, 2, 3}, {2, 0, 3}}};
  // The list above faces outwards when d lies on the side that (b - a) ^ (c - a) points to.
  // Reversing changes triangles only, so numbers 0 to 3 still mean a to d, which RandomHull relies
  // on.
  return Orientation(a, b, c, d) < 0 ? Reversed(soup) : soup;
}

Soup Prism(const std::vector<QORMathPoint2D>& outline, double zlow, double zhigh) {
  const int n = static_cast<int>(outline.size());
  Soup soup;
  // Point i of the outline becomes i at the bottom and i + n at the top. zlow must be the lower
  // one, or the surface turns inside out.
  for (const double z : {zlow, zhigh})
    for (const QORMathPoint2D& p : outline) soup.points.push_back({p.x, p.y, z});
  for (const auto& [a, b, c] : Triangulate(outline)) {
    // The bottom is seen from below, so its triangles run the other way round from those of the
    // top.
    soup.triangles.push_back({a, c, b});
    soup.triangles.push_back({a + n, b + n, c + n});
  }
  for (int i = 0; i < n; ++i) {
    const int j = (i + 1) % n;
    soup.triangles.push_back({i, j, j + n});
    soup.triangles.push_back({i, j + n, i + n});
  }
  return soup;
}

std::vector<QORMathPoint2D> RegularPolygon(int corners, double radius) {
  std::vector<QORMathPoint2D> polygon;
  for (int i = 0; i < corners; ++i) {
    const double angle = QOR2PI * i / corners;
    polygon.push_back({radius * std::cos(angle), radius * std::sin(angle)});
  }
  return polygon;
}

Soup Sphere(const QORMathPoint& center, double radius, int n) {
  // Points of the octahedron |x| + |y| + |z| = n with whole coordinates, pushed out onto the sphere.
  Soup soup;
  // Each of the 8 octants has n * n triangles: 18 points and 32 triangles for n = 2.
  soup.points.reserve(4 * n * n + 2);
  soup.triangles.reserve(8 * n * n);
  const int side = 2 * n + 1;
  std::vector<int> numbers(2 * side * side, -1);
  const auto number = [&](int x, int y, int z) {
    // x and y fix |z|, so the table needs only the sign of z besides them. Points with z = 0 fall
    // into the upper half from both sides, which joins the octants. For n = 2, (1, -1, 0) has
    // place (1 * 5) + 3 = 8.
    int& known = numbers[((z < 0) * side + y + n) * side + x + n];
    if (known < 0) {
      known = static_cast<int>(soup.points.size());
      const QORMathVector direction(x, y, z);
      soup.points.push_back(center + direction * (radius / direction.Norm()));
    }
    return known;
  };
  for (const int sx : {1, -1})
    for (const int sy : {1, -1})
      for (const int sz : {1, -1}) {
        const auto add = [&](std::array<int, 3> a, std::array<int, 3> b, std::array<int, 3> c) {
          // An odd number of mirrored axes reverses the turning; swapping two corners turns the
          // triangle outwards again.
          if (sx * sy * sz < 0) std::swap(b, c);
          const auto corner = [&](const std::array<int, 3>& p) {
            return number(sx * p[0], sy * p[1], sz * p[2]);
          };
          soup.triangles.push_back({corner(a), corner(b), corner(c)});
        };
        for (int x = 0; x < n; ++x)
          for (int y = 0; x + y < n; ++y) {
            const int z = n - x - y;
            add({x, y, z}, {x + 1, y, z - 1}, {x, y + 1, z - 1});
            // The triangle between three upright ones; it exists only where z - 2 is not negative.
            if (z > 1) add({x + 1, y, z - 1}, {x + 1, y + 1, z - 2}, {x, y + 1, z - 1});
          }
      }
  return soup;
}

Soup UVSphere(const QORMathPoint& center, double radius, int meridians, int parallels) {
  Soup soup;
  soup.points = {center - QORMathVector(0, 0, radius), center + QORMathVector(0, 0, radius)};
  for (int j = 1; j < parallels; ++j)
    for (int i = 0; i < meridians; ++i) {
      const double latitude = QORPI * j / parallels - QORPIBY2, longitude = QOR2PI * i / meridians;
      soup.points.push_back(center + QORMathVector(std::cos(latitude) * std::cos(longitude),
                                                   std::cos(latitude) * std::sin(longitude),
                                                   std::sin(latitude)) *
                                         radius);
    }
  // Rings start after the two poles, and i wraps so that the last meridian meets the first: with 4
  // meridians, number(4, 1) is 2, like number(0, 1).
  const auto number = [&](int i, int j) { return 2 + (j - 1) * meridians + i % meridians; };
  for (int i = 0; i < meridians; ++i) {
    soup.triangles.push_back({0, number(i + 1, 1), number(i, 1)});
    soup.triangles.push_back({1, number(i, parallels - 1), number(i + 1, parallels - 1)});
    // Squares between neighbouring rings; with 2 parallels there is one ring and only the pole
    // triangles remain.
    for (int j = 1; j + 1 < parallels; ++j) {
      soup.triangles.push_back({number(i, j), number(i + 1, j), number(i + 1, j + 1)});
      soup.triangles.push_back({number(i, j), number(i + 1, j + 1), number(i, j + 1)});
    }
  }
  return soup;
}

Soup Torus(const QORMathPoint& center, double ringRadius, double tubeRadius, int n, int m) {
  Soup soup;
  for (int i = 0; i < n; ++i)
    for (int j = 0; j < m; ++j) {
      const double u = QOR2PI * i / n, v = QOR2PI * j / m, r = ringRadius + tubeRadius * std::cos(v);
      soup.points.push_back(center +
                            QORMathVector(r * std::cos(u), r * std::sin(u), tubeRadius * std::sin(v)));
    }
  // Both directions wrap, so no seam is left. The tube stays clear of itself only while tubeRadius
  // is below ringRadius.
  const auto number = [&](int i, int j) { return i % n * m + j % m; };
  for (int i = 0; i < n; ++i)
    for (int j = 0; j < m; ++j) {
      soup.triangles.push_back({number(i, j), number(i + 1, j), number(i + 1, j + 1)});
      soup.triangles.push_back({number(i, j), number(i + 1, j + 1), number(i, j + 1)});
    }
  return soup;
}

Soup Sheet(double sizeX, double sizeY, int n, int m, double roughness, Random& random) {
  Soup soup;
  // The sheet is open, so it has one more row and column of points than of squares. A roughness of
  // 0 draws nothing from `random`.
  for (int i = 0; i <= n; ++i)
    for (int j = 0; j <= m; ++j)
      soup.points.push_back(
          {sizeX * i / n, sizeY * j / m, roughness > 0 ? Uniform(random, 0, roughness) : 0.0});
  const auto number = [&](int i, int j) { return i * (m + 1) + j; };
  for (int i = 0; i < n; ++i)
    for (int j = 0; j < m; ++j) {
      soup.triangles.push_back({number(i, j), number(i + 1, j), number(i + 1, j + 1)});
      soup.triangles.push_back({number(i, j), number(i + 1, j + 1), number(i, j + 1)});
    }
  return soup;
}

Soup RandomHull(Random& random, int count) {
  Soup soup;
  while (static_cast<int>(soup.points.size()) < count) {
    const QORMathPoint p = PointInCube(random);
    // Keeps points of the unit ball only, so the number of draws varies. `count` must be at least
    // 4 for the first tetrahedron.
    if (p.SquareDistanceToOrigin() <= 1.0) soup.points.push_back(p);
  }
  // Each further point takes away the triangles that it sees, and is joined to the rim that they leave.
  soup.triangles = Tetrahedron(soup.points[0], soup.points[1], soup.points[2], soup.points[3]).triangles;
  for (int p = 4; p < count; ++p) {
    std::map<std::pair<int, int>, int> rim;
    std::vector<std::array<int, 3>> kept;
    for (const auto& t : soup.triangles) {
      // Triangles whose plane has p on it or behind it stay. A point inside sees none, leaves the
      // rim empty and changes nothing.
      if (Orientation(soup.points[t[0]], soup.points[t[1]], soup.points[t[2]], soup.points[p]) <= 0) {
        kept.push_back(t);
        continue;
      }
      // An edge between two removed triangles comes once in each direction and cancels out. What
      // remains is the rim, in the direction of the removed triangles, so the new ones fit their
      // kept neighbours.
      for (int i = 0; i < 3; ++i)
        if (const int a = t[i], b = t[(i + 1) % 3]; !rim.erase({b, a})) rim[{a, b}] = 1;
    }
    for (const auto& [edge, _] : rim) kept.push_back({edge.first, edge.second, p});
    soup.triangles = std::move(kept);
  }
  // Points inside the hull go.
  std::vector<int> numbers(soup.points.size(), -1);
  Soup result;
  for (auto t : soup.triangles) {
    // Points are renumbered in order of first use, so the result can have fewer than `count`.
    for (int& corner : t) {
      if (numbers[corner] < 0) {
        numbers[corner] = static_cast<int>(result.points.size());
        result.points.push_back(soup.points[corner]);
      }
      corner = numbers[corner];
    }
    result.triangles.push_back(t);
  }
  return result;
}

Soup RandomPolyhedron(Random& random, int n) {
  Soup soup = Sphere({}, 1.0, n);
  // Each point moves only along its ray from the center, so the triangles keep their separate
  // cones and the surface cannot cross itself.
  for (QORMathPoint& p : soup.points) p = p * Uniform(random, 0.5, 1.0);
  const double angle = Uniform(random, 0, QOR2PI);
  const QORMathLine axis(QORMathPoint(), RandomHull(random, 4).points[0]);
  return Moved(std::move(soup), QORMathTransformation(angle, axis));
}

QORMathTransformation RandomMotion(Random& random) {
  // The axis generally misses the origin, so the motion shifts as well as turns.
  const QORMathPoint p = PointInCube(random), q = PointInCube(random);
  return QORMathTransformation(Uniform(random, 0, QOR2PI), QORMathLine(p, q));
}

Soup Together(const std::vector<Soup>& soups) {
  Soup all;
  for (const Soup& soup : soups) {
    // Taken before the points are added: after a soup of 8 points, triangle {0, 1, 2} becomes {8,
    // 9, 10}. Points at the same place stay separate until welded.
    const int offset = static_cast<int>(all.points.size());
    all.points.insert(all.points.end(), soup.points.begin(), soup.points.end());
    for (const auto& [a, b, c] : soup.triangles)
      all.triangles.push_back({a + offset, b + offset, c + offset});
  }
  return all;
}

Soup Reversed(Soup soup) {
  for (auto& t : soup.triangles) std::swap(t[1], t[2]);
  return soup;
}

Soup Moved(Soup soup, const QORMathTransformation& motion) {
  for (QORMathPoint& p : soup.points) p = motion * p;
  // A reflection turns solids inside out; reversing the triangles makes them face outwards again.
  return motion.IsReflection() ? Reversed(std::move(soup)) : soup;
}

Soup Shuffled(const Soup& soup, Random& random) {
  std::vector<int> order(soup.points.size());
  std::iota(order.begin(), order.end(), 0);
  std::shuffle(order.begin(), order.end(), random);
  Soup result{std::vector<QORMathPoint>(order.size()), soup.triangles};
  // order[i] is the new number of point i. With order {2, 0, 1}, point 0 moves to place 2 and
  // triangle {0, 1, 2} becomes {2, 0, 1}.
  for (std::size_t i = 0; i < order.size(); ++i) result.points[order[i]] = soup.points[i];
  for (auto& t : result.triangles) {
    for (int& corner : t) corner = order[corner];
    // Rotating changes the first corner but not the direction of turning; a free shuffle of the
    // corners would flip some triangles.
    std::rotate(t.begin(), t.begin() + UniformInt(random, 0, 2), t.end());
  }
  std::shuffle(result.triangles.begin(), result.triangles.end(), random);
  return result;
}

Soup Exploded(const Soup& soup) {
  Soup result;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
    const int first = static_cast<int>(3 * t);
    for (int corner = 0; corner < 3; ++corner) result.points.push_back(soup.Corner(t, corner));
    result.triangles.push_back({first, first + 1, first + 2});
  }
  return result;
}

Soup Welded(const Soup& soup) {
  // Compares exactly, without tolerance, and treats 0 and -0 as equal. Coordinates must not be
  // NaN, since sorting needs a consistent order.
  const auto before = [&](int a, int b) {
    const QORMathPoint &p = soup.points[a], &q = soup.points[b];
    return p.x != q.x ? p.x < q.x : p.y != q.y ? p.y < q.y : p.z < q.z;
  };
  std::vector<int> order(soup.points.size()), numbers(soup.points.size());
  std::iota(order.begin(), order.end(), 0);
  std::sort(order.begin(), order.end(), before);
  Soup result;
  for (std::size_t i = 0; i < order.size(); ++i) {
    // Equal points are neighbours after sorting, so only the first of each group is added and the
    // others take its number. Points (1,0,0), (0,0,0), (1,0,0) get the numbers 1, 0, 1.
    if (i == 0 || before(order[i - 1], order[i])) result.points.push_back(soup.points[order[i]]);
    numbers[order[i]] = static_cast<int>(result.points.size()) - 1;
  }
  for (const auto& t : soup.triangles) {
    const int a = numbers[t[0]], b = numbers[t[1]], c = numbers[t[2]];
    // A triangle with two corners welded into one is dropped. Its two remaining edges run in
    // opposite directions, so a closed surface stays closed.
    if (a != b && b != c && c != a) result.triangles.push_back({a, b, c});
  }
  return result;
}

}  // namespace test
