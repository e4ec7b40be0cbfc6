/*
 * Tests how images are fetched, retried, kept and drawn, in virtual time. One manual runner serves
 * as each of the threads, so nothing posted goes on before a test advances it. Plain names are
 * loaded through Host, which notes each path, and http URLs go to the send function of the
 * fixture, which counts requests and answers after delay_. Show puts an image into a window and
 * stands for a view that displays it; dropping the Place takes the view away.
 */
#include "tarnwell/runtime/image_loader.h"

#include <gtest/gtest.h>

#include <chrono>
#include <ctime>
#include <fstream>
#include <iterator>
#include <map>

#include "engine_changes/flutter/lib/ui/tarnwell_ext/image_threads.h"
#include "tarnwell/base/tests/manual_task_runner.h"
#include "tarnwell/runtime/http_client.h"
#include "tarnwell/runtime/image_preloader.h"
#include "tarnwell/runtime/image_source.h"
#include "tarnwell/runtime/runtime.h"

namespace tarnwell {
namespace {

using std::chrono::seconds;
using State = ImageSource::State;
using Bytes = std::shared_ptr<const BufferWrap>;

// 100 by 50 pixels.
Bytes Picture() {
  // The path is relative to the working directory, so the test has to be started from the right
  // one.
  std::ifstream file("../../tests/pages/half.png", std::ios::binary);
  const auto bytes = std::make_shared<const std::vector<uint8_t>>(
      std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
  // The buffer only points into the vector and gets it as its owner, too.
  return BufferWrap::CreateWithoutCopy(*bytes, bytes);
}

// 10 by 10 points.
Bytes Icon() {
  static constexpr std::string_view kText =
      R"(<svg xmlns="http://www.w3.org/2000/svg" width="10" height="10"><path d="M0 0h9v9z"/></svg>)";
  // No owner is needed, for the text is static.
  return BufferWrap::CreateWithoutCopy(
      {reinterpret_cast<const uint8_t*>(kText.data()), kText.size()}, nullptr);
}

// The package has every picture.
class Host : public EmbedderDelegate {
 public:
  void InitializeTaskRunner() override {}
  void PostTask(base::Closure) override {}
  void PostTaskForTime(base::Closure, int64_t) override {}
  void PostDelayedTask(base::Closure, int64_t) override {}
  bool RunsTasksOnCurrentThread() override { return true; }
  std::shared_ptr<Engine> CreateEngine(const TaskRunners&) override { return nullptr; }
  Bytes LoadResource(const std::string&) override { return nullptr; }
  void LoadResourceAsync(const std::string& path, Loaded done) override {
    loads.push_back(path);
    // The answer comes inside the call. The start of the name alone decides what is in the file,
    // whatever its ending says.
    done(0, path.starts_with("icon") ? Icon() : Picture());
  }
  void OnBootstrapDone(RuntimeDelegate&) override {}
  bool HasWindow(int32_t) override { return true; }

  std::vector<std::string> loads;
};

class ImageLoaderTest : public testing::Test {
 protected:
  ImageLoaderTest() {
    // Drawing uses the manual runner, too, so a test can stop between reading and drawing.
    engine::ImageThreads::Set(runner_, runner_);
    HttpClientConfig config{.enable = true};
    config.send = [this](const std::string& url, const auto&, HttpClientConfig::Done done) {
      requests_.push_back(url);
      most_open_ = std::max(most_open_, ++open_);
      // A request without an answer stays open: open_ isn't counted down for it.
      if (!answers_) return;
      runner_->PostDelayedTask(
          [this, done = std::move(done)] {
            --open_;
            // Counts down with each answer, also below zero. With 1 at the start, the first answer
            // is empty and the second is a picture.
            done(empty_answers_-- > 0 ? nullptr : Picture());
          },
          delay_);
    };
    runtime_->SetCronetConfig(std::make_shared<const HttpClientConfig>(std::move(config)));
  }

  // A place that shows the URL until it is dropped.
  struct Place {
    std::shared_ptr<ImageSource> source;
    ImagePtr image{};
    int changes = 0;
    base::Subscription subscription{};
  };
  std::unique_ptr<Place> Show(ImageLoader& loader, const std::string& url, int window = 1) {
    auto place = std::make_unique<Place>(loader.Load(runtime_->GetWeakPtr(), url));
    // The callback holds a bare pointer to the place. That works because the subscription is the
    // last member of Place and so the first to be destroyed.
    place->subscription =
        place->source->Show(runtime_->GetOrCreateWindow(window), [place = place.get()] {
          ++place->changes;
          place->image = place->source->Find(0, 0);
        });
    // A picture that is there already is taken at once, without waiting for a change. The cache
    // test relies on this to tell hits from loads.
    place->image = place->source->Find(0, 0);
    return place;
  }
  // Runs what is due now and lets no time pass.
  void Settle() { runner_->Advance({}); }

  const base::RefPtr<base::ManualTaskRunner> runner_ =
      base::MakeRefCounted<base::ManualTaskRunner>();
  const std::shared_ptr<Host> host_ = std::make_shared<Host>();
  // There is no script engine; images need only the runners, the host and the HTTP configuration.
  const base::RefPtr<Runtime> runtime_ =
      base::MakeRefCounted<Runtime>(host_, TaskRunners{runner_, runner_, runner_}, nullptr);
  const WindowRef window_ = runtime_->GetOrCreateWindow(1);
  std::vector<std::string> requests_;
  int open_ = 0, most_open_ = 0;
  bool answers_ = true;
  int empty_answers_ = 0;  // The first ones.
  seconds delay_{3};
};

TEST_F(ImageLoaderTest, AsksThreeTimesAndThenKeepsSilent) {
  ImageLoader loader;
  answers_ = false;
  const auto place = Show(loader, "http://host/a.png");
  // Looked at every four seconds, the count goes up to three and stays there, so a retry follows
  // in less than four seconds or just at the fourth.
  for (const size_t requests : {1, 2, 3, 3, 3}) {
    Settle();
    EXPECT_EQ(requests_.size(), requests);
    runner_->Advance(seconds(4));
  }
  EXPECT_EQ(place->changes, 0);
  // Whoever shows it next is a new chance.
  answers_ = true;
  // The place that gave up before profits as well: both show the same URL, and its one change
  // comes with the answer to the new request.
  const auto another = Show(loader, "http://host/a.png");
  runner_->Advance(seconds(3));
  EXPECT_EQ(another->source->state(), State::kReady);
  EXPECT_EQ(place->changes, 1);
}

// The network is slow, or the scripts have stood at a breakpoint.
TEST_F(ImageLoaderTest, TheFirstPictureCountsHoweverLate) {
  ImageLoader loader;
  delay_ = seconds(60);
  empty_answers_ = 1;
  // The first request is answered with nothing after 60 seconds. By then the other two are under
  // way, and the picture of a later one arrives within the next four seconds.
  const auto place = Show(loader, "http://host/a.png");
  runner_->Advance(delay_);
  EXPECT_EQ(place->source->state(), State::kFetching);
  runner_->Advance(seconds(4));
  EXPECT_TRUE(place->image);
  EXPECT_EQ(requests_.size(), 3u);
}

TEST_F(ImageLoaderTest, AsksThroughAnotherWindowWhenTheFirstOneCloses) {
  ImageLoader loader;
  answers_ = false;
  auto first = Show(loader, "http://host/a.png");
  const auto second = Show(loader, "http://host/a.png", 2);
  Settle();
  EXPECT_EQ(requests_.size(), 1u);
  answers_ = true;
  // The open request never gets an answer. As the next one takes three seconds, it has to go out
  // at once, through window 2, for the picture to be there in time.
  first = nullptr;
  runner_->Advance(seconds(3));
  EXPECT_TRUE(second->image);
}

TEST_F(ImageLoaderTest, WhatWaitsForAPlaceLosesNoTime) {
  ImageLoader loader;
  std::vector<std::unique_ptr<Place>> places;
  for (int i = 0; i < 40; ++i) {
    places.push_back(Show(loader, "http://host/" + std::to_string(i) + ".png"));
  }
  runner_->Advance(seconds(60));
  // Forty images at nine a time take five rounds of three seconds. Exactly forty requests show
  // that waiting in the queue costs an image none of its attempts.
  EXPECT_EQ(most_open_, 9);
  EXPECT_EQ(requests_.size(), 40u);
  for (const auto& place : places) EXPECT_EQ(place->source->state(), State::kReady);
}

TEST_F(ImageLoaderTest, KeepsTheLastOnesAndAllThatAreShown) {
  ImageLoader loader({.images = 2});
  const auto loads_of = [&](const std::string& url, std::unique_ptr<Place>* keep = nullptr) {
    host_->loads.clear();
    auto place = Show(loader, url);
    // Taken before anything runs, so it tells whether the picture was in the cache. The host must
    // have been asked in just the other case.
    const bool was_there = place->image != nullptr;
    Settle();
    EXPECT_TRUE(place->image) << url;
    EXPECT_EQ(was_there, host_->loads.empty()) << url;
    if (keep) *keep = std::move(place);
    return host_->loads.size();
  };
  for (const char* url : {"a", "b", "c"}) EXPECT_EQ(loads_of(url), 1u) << url;
  EXPECT_EQ(loads_of("c"), 0u);
  std::unique_ptr<Place> shown;
  // With room for two, b and c have pushed a out, so it is loaded again. This time its place is
  // kept.
  EXPECT_EQ(loads_of("a", &shown), 1u);
  for (const char* url : {"b", "c", "d"}) loads_of(url);
  // Three other images have passed through the cache since, but a is still on display and
  // therefore still there.
  EXPECT_EQ(loads_of("a"), 0u);

  // A picture of 100 by 50 pixels takes 4 * 100 * 50 = 20000 bytes, one more than fits. It is
  // found nevertheless while a place shows it.
  ImageLoader small({.bytes = 4 * 100 * 50 - 1});
  const auto place = Show(small, "a");
  Settle();
  EXPECT_TRUE(place->image);
  EXPECT_EQ(small.GetImageFromCache(runtime_->GetWeakPtr(), "a", 0, 0), place->image);

  // A long name takes as much room as a picture.
  ImageLoader medium({.bytes = 2 * 4 * 100 * 50 - 1});
  // The limit is 39999 bytes. A picture of 20000 with a name of one letter fits; with a name of
  // 20000 letters it comes to 40000 and is not kept.
  for (const size_t length : {1, 4 * 100 * 50}) {
    const std::string url(length, 'a');
    auto shown = Show(medium, url);
    Settle();
    // Nothing shows the picture any more, so only the limit decides whether it is found.
    shown = nullptr;
    EXPECT_EQ(medium.GetImageFromCache(runtime_->GetWeakPtr(), url, 0, 0) != nullptr, length == 1);
  }
}

// A page may close with thousands that are being drawn, and all windows wait for it.
TEST_F(ImageLoaderTest, GivingUpManyImagesTakesLessThanReadingThem) {
  constexpr int kMany = 20'000;
  ImageLoader loader;
  std::vector<std::unique_ptr<Place>> places;
  const std::clock_t start = std::clock();  // of the processor, whatever else runs there
  for (int i = 0; i < kMany; ++i) places.push_back(Show(loader, std::to_string(i)));
  for (int i = 0; i < 2 * kMany; ++i) runner_->RunOne();  // All are read, and none is drawn.
  const std::clock_t are_read = std::clock();
  // Giving up has to stay cheap per image. Searching a list for each of 20000 would take some 200
  // million steps and lose against the reading.
  places.clear();
  EXPECT_LT(std::clock() - are_read, are_read - start);
}

TEST_F(ImageLoaderTest, DrawsOtherSizesFromTheSameBytes) {
  ImageLoader loader;
  const auto place = Show(loader, "a");
  const auto another = Show(loader, "a");  // The bytes are there, the picture isn't.
  place->source->Want(20, 10);
  Settle();
  EXPECT_EQ(place->image->GetTextureWidth(), 20);
  place->source->Want(2000, 30);
  Settle();
  const ImagePtr larger = place->source->Find(2000, 30);
  // Width and height are limited separately: 2000 by 30 becomes 100 by 30 for a picture of 100 by
  // 50.
  EXPECT_EQ(larger->GetTextureWidth(), 100);  // Never more than it has.
  EXPECT_EQ(larger->GetTextureHeight(), 30);
  // It fits although it is narrower than was asked, since the bytes have no more pixels to give.
  EXPECT_TRUE(place->source->Fits(*larger, 2000, 30));
  EXPECT_EQ(host_->loads.size(), 1u);
}

// Also while the old one is still being drawn, in the same size.
TEST_F(ImageLoaderTest, ReadsFilesAnewOnceTheyHaveChanged) {
  ImageLoader loader;
  const auto before = Show(loader, "a");
  // Nothing has been settled yet, so the first load is still under way. The second Show must not
  // join it, and both places end with pictures of their own.
  loader.ForgetFiles(ImageLoader::IdOf(runtime_->GetWeakPtr()));
  const auto after = Show(loader, "a");
  Settle();
  EXPECT_EQ(host_->loads.size(), 2u);
  EXPECT_TRUE(before->image);
  EXPECT_TRUE(after->image);
  EXPECT_NE(before->image, after->image);
}

// What an image is says its content: an icon is drawn anew for each size, a photo never enlarged.
TEST_F(ImageLoaderTest, NamesMayLie) {
  ImageLoader loader;
  // Both names say svg, but Host gives the icon only for the first. That one is drawn 400 wide
  // from 10 points, while the photo stays at its 100 pixels.
  for (const auto& [url, width] : {std::pair{"icon.svg?v=2", 400}, {"photo.svg", 100}}) {
    const auto place = Show(loader, url);
    Settle();
    // Two sizes are wanted before anything can be drawn; the later one has to be there in the end.
    place->source->Want(100, 50);
    place->source->Want(400, 200);
    Settle();
    const ImagePtr image = place->source->Find(400, 200);
    ASSERT_TRUE(image) << url;
    EXPECT_EQ(image->GetTextureWidth(), width) << url;
    EXPECT_TRUE(place->source->Fits(*image, 400, 200)) << url;
  }
}

TEST_F(ImageLoaderTest, LoadsAheadOnlyWhenAsked) {
  int finished = 0;
  const auto preload = [&] {
    const auto preloader = base::MakeRefCounted<ImagePreloader>(runtime_->GetWeakPtr(), window_);
    for (const char* url : {"http://host/x.png", "http://host/y.png", "http://host/x.svg"}) {
      preloader->PreloadImage(url);
    }
    const bool waits = preloader->AddPreloadFinishCallbackIfPreloading([&] { ++finished; });
    runner_->Advance(seconds(3));
    return waits;
  };
  // Without the flag nothing is asked for, and the callback is refused instead of being called at
  // once. The count of 1 below confirms that it never ran.
  EXPECT_FALSE(preload());
  EXPECT_TRUE(requests_.empty());
  runtime_->set_feature_flags({.enable_image_preload = true});
  EXPECT_TRUE(preload());
  // Three URLs but two requests: the svg isn't loaded ahead. The callback comes once, not once per
  // image.
  EXPECT_EQ(requests_.size(), 2u);
  EXPECT_EQ(finished, 1);
  // The preloader fills the loader shared by the process, which outlives this test, so the images
  // of this runtime are taken out by hand.
  ImageLoader::GetInstance().PurgeRuntime(ImageLoader::IdOf(runtime_->GetWeakPtr()));
}

}  // namespace
}  // namespace tarnwell
