// Whatever happens to a page, it looks and feels as if it had been made that way.
#include <random>

#include "framework/tests/host.h"

namespace host {
namespace {

class Page {
 public:
  explicit Page(Window& window) : window_(window), root_(window) {
    root_.Width(100).Height(100);
    for (int i = 0; i < 12; ++i) {
      elements_.push_back(std::make_unique<Element>(window));
      if (i % 5 == 4) elements_[i]->Scrolls();
    }
  }

  // Each change is told by a few numbers, so that another page can follow it.
  struct Change {
    int kind, element, other;
    float value;
  };
  void Apply(const Change& change) {
    Element& element = *elements_[change.element];
    Element& other = *elements_[change.other];
    const float value = change.value;
    switch (change.kind) {
      case 0:
      case 1:
      case 2: {
        Widget* parent = change.kind == 0 ? &root_ : &other;
        for (Widget* at = parent; at; at = at->parent) {
          if (at == &element) return;
        }
        Widget* before = parent->children.empty() || value < 50 ? nullptr : parent->children[0];
        if (before != &element) parent->Insert(element, before);
        return;
      }
      case 3:
        if (element.parent && value < 30) element.parent->Remove(element);
        return;
      case 4:
        element.Width(value / 2 + 5);
        return;
      case 5:
        element.Height(value / 2 + 5.3f);
        return;
      case 6:
        element.Color(0xFF000000 | static_cast<uint32_t>(value * 167'000));
        return;
      case 7:
        element.Opacity(value / 100);
        return;
      case 8: {
        TransformationMatrix matrix;
        matrix.Translate3d(value / 10, -value / 20, 0);
        if (value > 70) matrix.Rotate3d({0, 0, 1, value});
        element.Matrix(matrix);
        return;
      }
      case 9:
        element.Clip(value > 50 ? value / 10 : 0);
        return;
      case 10:
        if (value < 20) {
          element.BackdropBlur(value / 5);
        } else {
          element.Filter(value > 60 ? FilterType::kBlur : FilterType::kHueRotate, value / 30);
        }
        return;
      case 11:
        element.ZIndex(std::floor(value / 25) - 2);
        return;
      case 12:
        element.Visible(value > 30);
        return;
      case 13:
        if (change.element % 5 == 4) element.ScrollTo(value / 4);
        return;
    }
  }

  // What is shorter for a while moves its scrolled content for good.
  void ScrollAgain() {
    for (size_t i = 4; i < elements_.size(); i += 5)
      elements_[i]->ScrollTo(elements_[i]->scrolled());
  }

  Element& root() { return root_; }
  int IndexOf(Peer peer) const {
    for (size_t i = 0; i < elements_.size(); ++i) {
      if (elements_[i].get() == peer) return static_cast<int>(i);
    }
    return peer == &root_ ? -1 : -2;
  }

 private:
  Window& window_;
  Element root_;
  std::vector<std::unique_ptr<Element>> elements_;
};

// Those that differ by more than so much in one colour.
int DifferentPixels(const engine::Bitmap& a, const engine::Bitmap& b, int tolerance = 0) {
  int different = 0;
  for (int y = 0; y < 200; ++y) {
    for (int x = 0; x < 200; ++x) {
      const uint32_t one = a.At(x, y), other = b.At(x, y);
      bool differs = false;
      for (int shift = 0; shift < 32; shift += 8) {
        const int by =
            static_cast<int>(one >> shift & 255) - static_cast<int>(other >> shift & 255);
        differs |= std::abs(by) > tolerance;
      }
      different += differs;
    }
  }
  return different;
}

TEST(ChangeTest, AChangedPageIsLikeOneThatIsMadeAnew) {
  for (uint32_t seed = 1; seed <= 10; ++seed) {
    std::mt19937 random(seed);
    const auto pick = [&](int count) { return static_cast<int>(random() % count); };
    std::vector<Page::Change> changes;
    std::shared_ptr<engine::Bitmap> drawn;
    std::vector<int> hit;
    const auto touch = [&](Window& window, const Page& page) {
      std::vector<int> result;
      for (int y = 3; y < 100; y += 7) {
        for (int x = 3; x < 100; x += 7) {
          result.push_back(page.IndexOf(window.Call<Slot::kHitTest>(x, y)));
        }
      }
      return result;
    };
    {
      Window window(1, 2);
      Page page(window);
      window.Show(page.root());
      for (int i = 0; i < 400; ++i) {
        changes.push_back({pick(14), pick(12), pick(12), static_cast<float>(pick(1000)) / 10});
        page.Apply(changes.back());
        if (i % 7 != 0 || !window.Frame()) continue;
        // Turned edges may come out a little differently in a part of the picture.
        ASSERT_EQ(0, DifferentPixels(window.DrawnInParts(), *window.Draw(), 16))
            << seed << " " << i;
      }
      window.Settle();
      page.ScrollAgain();
      window.Settle();
      drawn = window.Draw();
      hit = touch(window, page);
    }
    Window window(1, 2);
    Page page(window);
    for (const Page::Change& change : changes) page.Apply(change);
    window.Show(page.root());
    window.Settle();
    ASSERT_EQ(0, DifferentPixels(*drawn, *window.Draw())) << seed;
    ASSERT_EQ(hit, touch(window, page)) << seed;
  }
}

int CountPictures(const engine::Layer& layer) {
  int count = std::holds_alternative<engine::layer::Picture>(layer.kind());
  for (const auto& child : layer.children()) count += CountPictures(*child);
  return count;
}

TEST(ChangeTest, OnlyWhatOneSeesIsPainted) {
  Window window;  // 100 x 100
  Element root(window);
  std::vector<std::unique_ptr<Element>> rows;
  for (uint32_t i = 0; i < 1000; ++i) {
    rows.push_back(std::make_unique<Element>(window));
    root.Append(rows.back()->Width(100).Height(10).Color(0xFF000000 + i));
  }
  TransformationMatrix matrix;
  root.Matrix(matrix);
  window.Show(root);
  window.Settle();
  EXPECT_LT(CountPictures(*window.tree().root()), 20);
  EXPECT_EQ(0xFF000009, window.At(50, 95));

  // A row that comes into sight looks as it does now, and the next ones are there already.
  rows[500]->Color(0xFFFFFFFF);
  window.Frame();
  matrix.m[3][1] = -5000;
  root.Matrix(matrix);
  window.Frame();
  EXPECT_EQ(0xFFFFFFFF, window.At(50, 5));
  const auto shown = CountPictures(*window.tree().root());
  EXPECT_LT(shown, 40);
  matrix.m[3][1] = -5030;
  root.Matrix(matrix);
  window.Frame();
  EXPECT_EQ(0xFF000000 + 503, window.At(50, 5));
  EXPECT_EQ(shown, CountPictures(*window.tree().root()));
}

// A change that nobody sees costs no frame but its own. Who has come into sight asks for the next.
TEST(ChangeTest, WhatMovesIntoSightAsksForTheNextFrame) {
  Window window;  // 100 x 100
  Element root(window), scroller(window), above(window), box(window);
  root.Append(scroller.Width(100).Height(100).Scrolls());
  scroller.Append(above.Width(100).Height(1000));
  scroller.Append(box.Width(50).Height(50));
  window.Show(root);
  window.Settle();
  TransformationMatrix matrix;
  const auto frames_of_change = [&] {
    matrix.m[3][0] += 1;
    box.Matrix(matrix).Width(50 + matrix.m[3][0]).layout.awaits_paint = true;
    int frames = 0;
    for (int i = 0; i < 20; ++i) frames += window.Frame();
    return frames;
  };
  frames_of_change();
  EXPECT_EQ(frames_of_change(), 1);
  EXPECT_TRUE(box.layout.awaits_paint);
  scroller.ScrollTo(1000);
  window.Settle();
  EXPECT_FALSE(box.layout.awaits_paint);
  EXPECT_EQ(frames_of_change(), 3);  // The last one when it has come to rest.
}

}  // namespace
}  // namespace host
