/*
 * Checks paths mainly by measuring them: a test builds a path, and PathMeasure tells how long its
 * contours are and where they lead. That way curves of every kind are compared with points worked
 * out by hand, whatever cubics they were turned into. Other tests cover which points a path holds,
 * how contours go on after a close, how corner radii shrink, and the measuring itself. The y axis
 * points down, so clockwise runs from the right to the bottom.
 */
#include "engine/display_list/path.h"

#include <gtest/gtest.h>

#include <limits>
#include <numbers>

#include "engine/display_list/path_measure.h"

namespace engine {
namespace {

constexpr float kPi = std::numbers::pi_v<float>;
constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();

void ExpectNear(Point actual, Point expected, float tolerance = 0.01f) {
  EXPECT_NEAR(actual.x, expected.x, tolerance);
  EXPECT_NEAR(actual.y, expected.y, tolerance);
}

// The points half way along and at the end of a path's only contour.
void ExpectHalfWayAndEnd(const Path& path, Point half_way, Point end) {
  const PathMeasure measure(path);
  // Leaves this helper when it fails, before the index below could reach past the end.
  ASSERT_EQ(measure.contours().size(), 1u);
  const auto& contour = measure.contours()[0];
  // Half way by length, not by t; the looser tolerance allows for lengths summed over short
  // straight pieces.
  ExpectNear(contour.At(contour.length() / 2)->position, half_way, 0.05f);
  ExpectNear(contour.At(contour.length())->position, end);
}

TEST(Path, CurvesLeadWhereTheirPointsSay) {
  {
    SCOPED_TRACE("quadratic");
    Path path;
    path.MoveTo({0, 0});
    // At t 0.5 the control point counts half and each end a quarter: x is 5 + 5 = 10 and y is 10.
    // By symmetry that is also half the length.
    path.QuadTo({10, 20}, {20, 0});
    ExpectHalfWayAndEnd(path, {10, 10}, {20, 0});
  }
  {
    SCOPED_TRACE("conic as a quarter of a circle");
    Path path;
    path.MoveTo({10, 0});
    // The weight for a circular arc is the cosine of half its angle, here 45 degrees.
    path.ConicTo({10, 10}, {0, 10}, std::sqrt(0.5f));
    ExpectHalfWayAndEnd(path, {7.071f, 7.071f}, {0, 10});
  }
  {
    SCOPED_TRACE("arc from the top over the right to the bottom");
    Path path;
    path.AddArc({0, 0, 20, 20}, -kPi / 2, kPi);
    ExpectHalfWayAndEnd(path, {20, 10}, {10, 20});
  }
  struct {
    bool large, clockwise;
    // Lies 10 * cos(45°) = 7.071 from the centre along each axis. The first arc is about (0, 10),
    // which gives (7.071, 10 - 7.071).
    Point half_way;
  } const arcs[] = {
      // Two circles of radius 10 pass both (0, 0) and (10, 10): about (10, 0) and about (0, 10).
      {false, true, {7.071f, 2.929f}},
      {false, false, {2.929f, 7.071f}},
      {true, true, {17.071f, -7.071f}},
      {true, false, {-7.071f, 17.071f}},
  };
  for (const auto& arc : arcs) {
    SCOPED_TRACE(testing::Message() << "large " << arc.large << " clockwise " << arc.clockwise);
    Path path;
    path.MoveTo({0, 0});
    path.ArcToPoint({10, 10}, {10, 10}, 0, arc.large, arc.clockwise);
    ExpectHalfWayAndEnd(path, arc.half_way, {10, 10});
  }
  {
    SCOPED_TRACE("radii that are too small grow");
    Path path;
    path.MoveTo({0, 0});
    // Ends 20 apart need a radius of at least 10, so the circle is about (10, 0), and clockwise
    // from the left leads over its top.
    path.ArcToPoint({20, 0}, {1, 1}, 0, false, true);
    ExpectHalfWayAndEnd(path, {10, -10}, {20, 0});
  }
}

TEST(Path, ContainsFollowsTheFillType) {
  Path path = Path::FromRect({0, 0, 30, 30});
  // Runs the same way round as the outer one, so points in it are wound twice: inside by non-zero,
  // outside by even-odd.
  path.AddRect({10, 10, 20, 20});
  path.AddOval({100, 0, 120, 20});
  const auto holds = [&path](Point point) { return path.Contains(point); };
  EXPECT_TRUE(holds({5, 5}));
  EXPECT_TRUE(holds({15, 15}));
  EXPECT_FALSE(holds({31, 5}));
  EXPECT_TRUE(holds({110, 1}));
  // Within the oval's bounds but off the oval: 9 from the centre both ways is more than 10.
  EXPECT_FALSE(holds({101, 1}));
  EXPECT_FALSE(holds({kNaN, 5}));
  path.set_fill_type(FillType::kEvenOdd);
  EXPECT_FALSE(holds({15, 15}));
  path.LineTo({kInfinity, 0});
  EXPECT_FALSE(holds({5, 5}));
}

TEST(Path, GoesOnWhereAClosedContourBegan) {
  Path path;
  path.MoveTo({3, 4});
  path.LineTo({10, 4});
  path.Close();
  EXPECT_EQ(path.CurrentPoint(), (Point{3, 4}));
  path.LineTo({3, 9});
  // The line after the close begins a second contour at (3, 4).
  EXPECT_EQ(PathMeasure(path).contours().size(), 2u);

  // Joined on, a path brings no contour of its own, and a close leads back to the first one.
  Path joined;
  joined.MoveTo({0, 0});
  joined.LineTo({10, 0});
  Path tail;
  tail.MoveTo({0, 5});
  tail.LineTo({5, 5});
  // The tail moves to (10, 5), so the joining line is 5 long, and the close runs from (15, 5) back
  // to (0, 0).
  joined.AddPath(tail, Matrix::Affine(1, 0, 0, 1, 10, 0), true);
  joined.Close();
  const PathMeasure measure(joined);
  ASSERT_EQ(measure.contours().size(), 1u);
  EXPECT_NEAR(measure.contours()[0].length(), 10 + 5 + 5 + std::hypot(15, 5), 0.01);
}

TEST(RRect, RadiiShrinkTogetherUntilTheyFit) {
  // Two radii of 100 must share a side of 20, so all shrink to a tenth. The rectangle's swapped
  // sides are put in order too.
  const RRect pill = RRect::FromRadius({40, 0, 0, 20}, 100).Fitted();
  EXPECT_EQ(pill.rect, (Rect{0, 0, 40, 20}));
  EXPECT_EQ(pill.radii[RRect::kTopLeft], (Point{10, 10}));
  // The top has 40 + 20 for a width of 30, so every radius is halved, the vertical ones too. A
  // corner with a zero or NaN radius becomes square.
  RRect uneven{{0, 0, 30, 100}, {{{40, 10}, {20, 10}, {0, 10}, {kNaN, 10}}}};
  uneven = uneven.Fitted();
  EXPECT_EQ(uneven.radii[RRect::kTopLeft], (Point{20, 5}));
  EXPECT_EQ(uneven.radii[RRect::kTopRight], (Point{10, 5}));
  EXPECT_EQ(uneven.radii[RRect::kBottomRight], Point());
  EXPECT_EQ(uneven.radii[RRect::kBottomLeft], Point());
}

TEST(PathMeasure, FindsPlacesAndPieces) {
  Path path = Path::FromRect({0, 0, 10, 10});
  path.MoveTo({50, 50});  // without length
  path.LineTo({50, 50});
  path.AddArc({100, 0, 120, 20}, 0, kPi);
  const PathMeasure measure(path);
  ASSERT_EQ(measure.contours().size(), 2u);
  const auto& [square, arc] = std::tie(measure.contours()[0], measure.contours()[1]);

  EXPECT_FLOAT_EQ(square.length(), 40);
  EXPECT_TRUE(square.is_closed());
  // Past the top and right sides, 20 together, and 5 along the bottom towards the left.
  ExpectNear(square.At(25)->position, {5, 10});
  ExpectNear(square.At(25)->tangent, {-1, 0});
  ExpectNear(square.At(1e9f)->position, {0, 0});
  EXPECT_FALSE(square.At(kNaN));

  EXPECT_FALSE(arc.is_closed());
  EXPECT_NEAR(arc.length(), 10 * kPi, 0.05);
  ExpectNear(arc.At(arc.length() / 2)->tangent, {-1, 0});

  // A piece over a corner, then one of the arc joined to it.
  Path piece;
  square.AppendSegment(5, 15, false, piece);
  arc.AppendSegment(arc.length() / 4, arc.length() / 2, true, piece);
  square.AppendSegment(20, 10, false, piece);  // nothing
  const PathMeasure pieces(piece);
  ASSERT_EQ(pieces.contours().size(), 1u);
  // The arc's piece begins at 45 degrees, at (corner, 17.07), and the joining line comes from (10,
  // 5).
  const float corner = 110 + 10 * std::cos(kPi / 4);
  EXPECT_NEAR(pieces.contours()[0].length(),
              10 + std::hypot(corner - 10, 10 * std::sin(kPi / 4) + 5) + 10 * kPi / 4, 0.05);
  ExpectNear(piece.CurrentPoint(), {110, 20});
}

}  // namespace
}  // namespace engine
