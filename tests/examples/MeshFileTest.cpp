/*
 * Sends meshes through real files and back: most cases write a text with Read, which gives the
 * file to ReadMesh, and then look at the points, the triangles or the message of the exception.
 * The last test goes the other way, from WriteMesh to ReadMesh. Each test has a folder of its own
 * under the temporary one, which the fixture makes before the test and removes with all its files
 * afterwards.
 */
#include "MeshFile.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <random>
#include <sstream>

#include "MeshBody.h"

namespace {

class MeshFile : public testing::Test {
 protected:
  void SetUp() override {
    const auto* test = testing::UnitTest::GetInstance()->current_test_info();
    // The name of the test is part of the path, so tests that run at the same time in several
    // processes don't remove each other's files.
    _folder = std::filesystem::temp_directory_path() / (std::string("qor_mesh_file_") + test->name());
    std::filesystem::create_directories(_folder);
  }
  void TearDown() override { std::filesystem::remove_all(_folder); }

  std::string Path(const std::string& name) const { return (_folder / name).string(); }
  Mesh Read(const std::string& name, const std::string& text) const {
    // The stream is a temporary that is destroyed at the end of this statement, which closes the
    // file before ReadMesh opens it. Binary mode keeps the line ends just as the case gives them.
    std::ofstream(Path(name), std::ios::binary) << text;
    return ReadMesh(Path(name));
  }

 private:
  std::filesystem::path _folder;
};

// The signed area of a mesh in the plane z = 0: each triangle adds half the z of its cross
// product, which is negative if it turns clockwise. For (0, 0), (2, 0), (2, 2) that is (2 * 2 - 0
// * 2) / 2 = 2.
double Area(const Mesh& mesh) {
  double area = 0;
  for (const auto& [a, b, c] : mesh.triangles)
    area += ((mesh.points[b] - mesh.points[a]) ^ (mesh.points[c] - mesh.points[a])).z / 2;
  return area;
}

TEST_F(MeshFile, ReadsWhatOtherProgramsWrite) {
  // A square with sides of 2, whose numbers have a sign, an exponent, a fourth value or a colour
  // behind them. The text of each case follows it, so a point added there has number 5.
  const char* corners = "v 0 0 0\nv +2 0 0 1.0\nv 2 2e0 0 0.5 0.5 0.5\nv 0 2 0\n";
  const struct {
    const char *name, *text;
    std::size_t triangles;
    double area;
  } cases[] = {
      {"plain.obj", "f 1 2 3 4\n", 2, 4},
      {"forms.obj", "# square\r\no name\r\nf 1/1 2/2/2 3//3 4 # end\r\n", 2, 4},
      {"last.obj", "f -4 -3 \\\n -2 -1", 2, 4},
      {"before.OBJ", "f 1 2 5\nv 2 2 0\n", 1, 2},
      {"repeated.obj", "f 1 2 2 3 1\nf 1 2 1\n", 1, 2},
      {"returns.obj", "v 1 1 1e-999#\rf 1 2 5\rf 2 3 5\r", 2, 2},
      // An arrow head, from each of its corners.
      {"concave1.obj", "v 0.5 0.5 0\nf 1 2 5 4\n", 2, 1},
      {"concave2.obj", "v 0.5 0.5 0\nf 5 4 1 2\n", 2, 1},
      {"concave3.obj", "v 0.5 0.5 0\nf 2 5 4 1\n", 2, 1},
      {"concave4.obj", "v 0.5 0.5 0\nf 4 1 2 5\n", 2, 1},
  };
  // Corners that repeat are dropped: 1 2 2 3 1 leaves the one triangle 1 2 3, and 1 2 1 leaves
  // none. Negative numbers count back from the last point, so -4 is point 1 here. A face may also
  // name a point that only a later line gives.
  for (const auto& [name, text, triangles, area] : cases) {
    SCOPED_TRACE(name);
    const Mesh mesh = Read(name, std::string(corners) + text);
    EXPECT_EQ(mesh.triangles.size(), triangles);
    EXPECT_DOUBLE_EQ(Area(mesh), area);
  }
  // The three bytes are the UTF-8 byte order mark. If it were taken as part of the first line,
  // point 1 would be lost and the area would not be 2.
  EXPECT_DOUBLE_EQ(Area(Read("marked.obj", "\xEF\xBB\xBF" + std::string(corners) + "f 1 2 4\n")), 2);
  const Mesh coloured = Read(
      "coloured.off", "COFF # a comment\n\n4 1 4\n0 0 0 9 9 9 9\n2 0 0\n2 2 0\r\n0 2 0\n4 0 1 2 3 0.1 0.2");
  EXPECT_DOUBLE_EQ(Area(coloured), 4);
  // In this format numbers may be spread over lines at will: here the counts stand beside OFF, and
  // both a point and a face are broken in two.
  EXPECT_DOUBLE_EQ(Area(Read("short.off", "OFF 3 1 0\n0 0\n0\n1 0 0\n0 1 0\n3 0\n 1 2")), 0.5);
}

TEST_F(MeshFile, MayBeMuchLargerThanWhatIsReadAtOnce) {
  for (const char* lineEnd : {"\n", "\r\n", "\r"}) {
    constexpr int Count = 60000;
    // Comparing with a std::string compares the characters, not the pointers. With a lone carriage
    // return the lines are not continued, and a space takes the place of the backslash and line
    // end.
    const std::string goesOn = lineEnd == std::string("\r") ? " " : std::string(" \\") + lineEnd;
    std::ostringstream text;
    for (int i = 1; i <= Count; ++i) {
      // This makes about two million characters. The lines grow with the digits of i, so the ends
      // of blocks can fall at many different places in a line.
      text << "v " << i << goesOn << i % 10 << " 0" << lineEnd;
      if (i > 2) text << "f " << i - 2 << ' ' << i - 1 << goesOn << i << lineEnd;
    }
    const Mesh mesh = Read("a.obj", text.str());
    ASSERT_EQ(mesh.points.size(), Count);
    ASSERT_EQ(mesh.triangles.size(), Count - 2);
    // Files number points from 1 and the mesh from 0, so points[i] comes from the line written for
    // i + 1, and "f 1 2 3" becomes {0, 1, 2}.
    for (int i = 0; i < Count; ++i) ASSERT_EQ(mesh.points[i], QORMathPoint(i + 1, (i + 1) % 10, 0));
    for (int i = 0; i < Count - 2; ++i) ASSERT_EQ(mesh.triangles[i], (std::array{i, i + 1, i + 2}));
  }
}

TEST_F(MeshFile, PolygonsAreCutIntoTrianglesThatAllTurnTheirWay) {
  // Writes the outline as a single face and expects n - 2 triangles for n corners, each
  // counterclockwise like the outline. A sum of areas would not do, since a triangle turned over
  // can be made up for by others that are too large.
  const auto check = [&](const std::vector<std::array<double, 2>>& outline) {
    std::ostringstream points, face;
    // With 17 digits each double is read back exactly, so the face that is cut is the outline that
    // was meant.
    points.precision(17);
    for (std::size_t i = 0; i < outline.size(); ++i) {
      points << "v " << outline[i][0] << ' ' << outline[i][1] << " 0\n";
      face << ' ' << i + 1;
    }
    const Mesh mesh = Read("a.obj", points.str() + "f" + face.str());
    EXPECT_EQ(mesh.triangles.size(), outline.size() - 2);
    for (const auto& [a, b, c] : mesh.triangles)
      ASSERT_GT(((mesh.points[b] - mesh.points[a]) ^ (mesh.points[c] - mesh.points[a])).z, 0);
  };
  // A frame, cut open towards its hole, with a corner in the middle of a side; from each of its corners.
  std::vector<std::array<double, 2>> frame{{0, 0}, {2, 0}, {4, 0}, {4, 4}, {0, 4}, {0, 0},
                                           {1, 1}, {1, 3}, {3, 3}, {3, 1}, {1, 1}};
  // The frame passes through (0, 0) and (1, 1) twice, but under different numbers, so all 11
  // corners count and 9 triangles are due. Turning the list by one each round lets every corner be
  // the first once.
  for (std::size_t i = 0; i < frame.size(); ++i) {
    check(frame);
    std::rotate(frame.begin(), frame.begin() + 1, frame.end());
  }
  std::mt19937_64 random(2);
  for (const int count : {5, 20, 200, 2000, 50000}) {  // stars; the last one is a circle
    std::vector<std::array<double, 2>> star;
    for (int i = 0; i < count; ++i) {
      const double radius = std::uniform_real_distribution<double>(count > 2000 ? 1 : 0.1, 1)(random);
      // The angle rises steadily by less than half a turn, so the outline runs counterclockwise
      // around the origin and never crosses itself, whatever the radii are.
      star.push_back({radius * std::cos(2 * M_PI * i / count), radius * std::sin(2 * M_PI * i / count)});
    }
    check(star);
  }
}

TEST_F(MeshFile, SaysWhatIsWrongAndWhere) {
  const struct {
    const char *name, *text, *message;
  } cases[] = {
      {"a.obj", "v 0 0\n", ":1: a point needs three coordinates"},
      {"a.obj", "\nv 0 0 x\n", ":2: a coordinate is expected"},
      {"a.obj", "v 0 0 nan\n", ":1: a coordinate is not finite"},
      {"a.obj", "v 0 0 1e999\n", ":1: a coordinate is not finite"},
      {"a.obj", "v 0 0 0\nf 1 1 2\nv 0 0 0\nf 1 2 3\nf 1 2 3\n", ":4: there is no point 3"},
      {"a.obj", "v 0 0 0\nf 1 0 1\n", ":2: there is no point 0"},
      {"a.obj", "v 0 0 0\nf 1 1 -2\n", ":2: there is no point -2"},
      {"a.obj", "v 0 0 0\nf 1 1 99999999999999999999999\n", ":2: a whole number is expected"},
      {"a.obj", "v 0 0 1,5\n", ":1: a coordinate is expected"},
      {"a.obj", "v 0.1.2 3\n", ":1: a coordinate is expected"},
      {"a.obj", "v 0 0 0\nf 1 1 1.5\n", ":2: a whole number is expected"},
      {"a.obj", "v 0 0 0\nf 1 1", ":2: a face needs three corners"},
      {"a.obj", "solid of another kind\n", "the file holds no points"},
      {"a.off", "", "the file ends too early"},
      {"a.off", "8 6 12\n", ":1: the file does not start with OFF"},
      {"a.off", "OFF\n4000000000 1 0\n0 0 0\n", ":2: a count does not fit the size of the file"},
      {"a.off", "OFF\n-1 1 0\n", ":2: a count does not fit the size of the file"},
      {"a.off", "OFF\n3 1 0\n0 0 0\n1 0 0\n", "the file ends too early"},
      {"a.off", "OFF\n3 1 0\n0 0 0\n1 0 0\n0 1 0\n3 0 1 3\n", ":6: there is no point 3"},
      {"a.off", "OFF\n3 1 0\n0 0 0\n1 0 0\n0 1 0\n3 0 1", ":6: the file ends too early"},
      {"a.off", "OFF\n3 1 0\n0 0 0\n1 0\n0 1 0\n3 0 1 2\n", "the file ends too early"},
      {"a.off", "OFF\n3 1 0\n0 0 0\n1 0 0\n0 1 0\n3 0 1 2\n3 0 2 1\n", ":7: the file goes on"},
      {"a.off", "4OFF\n0 0 0\n", ":1: the file does not start with OFF"},
      {"a.stl", "", "neither an .obj nor an .off file"},
  };
  for (const auto& [name, text, message] : cases) {
    SCOPED_TRACE(text);
    try {
      Read(name, text);
      ADD_FAILURE() << "was read";
    } catch (const std::runtime_error& error) {
      EXPECT_NE(std::string(error.what()).find(message), std::string::npos) << error.what();
    }
  }
  EXPECT_THROW(ReadMesh(Path("missing.obj")), std::runtime_error);
  // On some systems a folder can be opened like a file and fails only when it is read, so this is
  // another path than that of the missing file.
  std::filesystem::create_directory(Path("folder.obj"));
  EXPECT_THROW(ReadMesh(Path("folder.obj")), std::runtime_error);
  EXPECT_THROW(WriteMesh(Path("no/such/folder.obj"), {}), std::runtime_error);
}

TEST_F(MeshFile, IsNamedWhenItGivesNoBody) {
  Mesh mesh = Read("part.obj", "");
  // An empty .obj file is read without complaint, so the first round has a mesh without triangles.
  // The triangle added at the end of that round leads to the second message. Both begin with the
  // path, which MakeBody can only get from the mesh.
  for (const char* complaint : {" has no triangles", " is refused"}) {
    try {
      MakeBody(mesh);
      ADD_FAILURE() << complaint;
    } catch (const std::runtime_error& error) {
      EXPECT_EQ(error.what(), Path("part.obj") + complaint);
    }
    mesh.triangles.push_back({0, 1, 2});  // there are no such points
  }
}

TEST_F(MeshFile, GivesBackWhatWasWritten) {
  std::mt19937_64 random(1);
  Mesh mesh;
  for (int i = 0; i < 3000; ++i) {
    // Draws from -1 to 1, scaled by a power of two from -100 to 99, so the numbers need both
    // exponents and all their digits in the file. The cast comes before the subtraction, which
    // would wrap around in unsigned numbers.
    const auto draw = [&] {
      return std::ldexp(std::uniform_real_distribution<double>(-1, 1)(random),
                        static_cast<int>(random() % 200) - 100);
    };
    mesh.points.push_back({draw(), draw(), draw()});
  }
  for (int i = 0; i + 2 < 3000; ++i) mesh.triangles.push_back({i, i + 2, i + 1});
  for (const char* name : {"a.obj", "a.off"}) {
    WriteMesh(Path(name), mesh);
    const Mesh read = ReadMesh(Path(name));
    // The comparison is exact: every coordinate must come back as the same double, and in the same
    // order.
    EXPECT_EQ(read.points, mesh.points);
    EXPECT_EQ(read.triangles, mesh.triangles);
    // This replaces the full file by that of an empty mesh, which must be read back as empty and
    // not refused.
    WriteMesh(Path(name), {});
    EXPECT_TRUE(ReadMesh(Path(name)).points.empty());
  }
}

}  // namespace
