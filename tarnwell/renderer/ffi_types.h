#pragma once
// What crosses between the renderer and the framework. One compiler builds both, so standard types
// may stand here; the framework includes this header and links nothing of the renderer. Texts,
// spans and records are lent for the call.

#include <cmath>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/vm/include/vm_api.h"
#include "tarnwell/base/color.h"
#include "tarnwell/base/geometry.h"
#include "tarnwell/common/font_feature.h"
#include "tarnwell/common/style_keywords.h"

namespace tarnwell {

class Widget;
using Peer = Widget*;  // Means nothing to the framework but in calls back.

// Local handles, named after what is in them. OrNull: Dart null is allowed.
using Object = Dart_Handle;  // A render object, or another object that a slot returned.
using ObjectOrNull = Dart_Handle;
using List = Dart_Handle;  // Of objects.
using ListOrNull = Dart_Handle;
using DataOrNull = Dart_Handle;  // External Uint8 data that owns its bytes.

using Utf8 = std::string_view;
using Strings = std::span<const std::string>;
using Floats = std::span<const float>;
using Colors = std::span<const Color>;
using ByteSpan = std::span<const uint8_t>;
using FontFeatures = std::span<const FontFeatureSetting>;

// --- Values ---

struct Amount {
  double value = 0;  // 0.5 is 50%.
  bool percent = false;
  double points = 0;  // Beside the percent, as in calc(50% + 10px).
};
using Amounts = std::span<const Amount>;
struct NativeRect {
  double left, top, right, bottom, width, height;
};  // Plain, for an export returns it.
struct TransformOrigin {
  double x = 0, y = 0, alignment_x = 0, alignment_y = 0;
};
struct DOMScrollPosition {
  float scroll_width = 0, scroll_height = 0, scroll_left = 0, scroll_top = 0;
};
enum class ImageByteFormat : uint8_t {
  kRawRgba = 0,
  kPng = 4
};  // Numbers of the UI engine's enum of this name.
enum class Corner : uint8_t { kTopLeft = 5, kTopRight, kBottomLeft, kBottomRight };
struct RadiusPair {
  Amount x{}, y{};
};
struct CornerRadii {
  RadiusPair top_left{}, top_right{}, bottom_left{}, bottom_right{};
};
struct BorderLine {
  Color color = kBlack;
  double width = 3;
  EBorderStyle style = EBorderStyle::kNone;
};
struct Border {
  BorderLine left{}, top{}, right{}, bottom{};
};
// Scripts know these numbers, and any other one is a gesture that never happens.
enum class GestureType : uint32_t {
  kTap,
  kDoubleTap,
  kLongPress,
  kPan,
  kScale,
  kForcePress,  // Fingers have no pressure here: it never happens either.
  kVerticalDrag,
  kHorizontalDrag
};
struct GestureRecognizer {
  uint32_t id = 0;
  GestureType type = GestureType::kTap;
  Utf8 tag{};
  Strings simultaneous{};
};
using GestureRecognizers = std::span<const GestureRecognizer>;
using ByteCompletion = std::function<void(std::vector<uint8_t>)>;  // Whoever calls it deletes it.

// --- Records of mounts ---

enum class ImageEdge : uint8_t { kLeft = 1, kTop, kRight, kBottom };
struct ImageLayer {  // It lies a fraction of the free room and an offset away from its edges.
  ImageEdge horizontal_edge = ImageEdge::kLeft, vertical_edge = ImageEdge::kTop;
  ImageRepeat repeat_mode = ImageRepeat::kRepeat;
  BoxFit size_mode = BoxFit::kCenter;
  double horizontal_fraction = 0, vertical_fraction = 0;
  double horizontal_offset = 0, vertical_offset = 0;
  Amount width{-1}, height{-1};  // -1: automatic.
  std::string source{};
};
enum class TopLayer : uint8_t { kImage, kGradient };
struct BoxDecoration {
  Color background{};
  TopLayer top_layer = TopLayer::kImage;
  bool has_mask_image = false;
  Border border{};
  CornerRadii radii{};
  ImageLayer image{};
};
enum Way : uint8_t { kAcross = 1, kDown = 2, kBothWays = 3 };
struct LayoutRecord {  // Shared: the framework reads it as long as the render object lives.
  float top = 0, left = 0, width = -1, height = -1, z_index = 0, changed = 0, display_none = 0;
  EdgeInsets margins{};
  // What stays free around the content that measures and paints itself: border and padding, and all
  // that a text leaves around its words.
  EdgeInsets insets{};
  bool is_absolute_row = false;  // Of a scroll view: it takes no room among the others.
  bool reports_layout = false;   // Scripts hear of each new box.
  // Written by the framework, which puts the rows of a scroll view one behind the other: where this
  // one begins.
  float row_left = 0, row_top = 0;
  // Marks that the framework takes away again.
  bool was_moved = false;         // Scripts have put it elsewhere since the last layout.
  bool has_new_position = false;  // Its neighbours may close up or make way.
  uint8_t new_place = 0;          // The ways on which `top` and the like have moved it.
  uint8_t new_room = 0;           // The ways on which its style has moved what is in it.
  bool awaits_paint = false;      // An animation has changed it, and nobody has seen that yet.
};
struct IntersectionOptions {
  bool has_listener = false;
  Floats thresholds{};
  EdgeInsets root_margin{};
};
enum class ConstraintsType : int32_t {
  kContent = 0,  // What the node shows lays itself out, and wants to know border and padding.
  kBox = 1
};
enum class WidgetType : uint8_t;  // In widgets/widget.h.
struct LayoutNodeState {
  LayoutRecord* layout = nullptr;
  const double* matrix = nullptr;  // 16 numbers, shared like the record.
  ConstraintsType constraints_type = ConstraintsType::kBox;
  WidgetType content_type{};
  PointerEvents pointer_events = PointerEvents::kAuto;
  bool will_change = false, visible = true, listener_option = false;
  bool is_part = false;  // Touches of it belong to the element around it.
  TransformOrigin origin{};
  IntersectionOptions intersection{};
};
struct TextProps {
  TextAlign align = TextAlign::kLeft;
  TextDirection direction = TextDirection::kRtl;
  TextOverflow overflow = TextOverflow::kVisible;
  bool soft_wrap = true, user_select = false;
  int32_t max_lines = 0;
};
struct TextStyle {
  Color color = kBlack, background{}, decoration_color{};
  TextDecorationLine decoration_line = TextDecorationLine::kNone;
  TextDecorationStyle decoration_style = TextDecorationStyle::kSolid;
  FontWeight font_weight = FontWeight::k400;
  FontStyle font_style = FontStyle::kNormal;
  double decoration_thickness = 1;
  float font_size = 16, height = NAN, letter_spacing = NAN, word_spacing = NAN;  // NaN: not set.
  std::vector<std::string> font_families{};
  std::vector<FontFeatureSetting> font_features{};
};

// --- Records of single elements: one for the node, its widget and its mount ---

struct DraggableSheetProps {
  float initial_child_size = 0.5f, min_child_size = 0.25f, max_child_size = 1;
  bool expand = true, snap = false;
  std::vector<float> snap_sizes{};
};
struct SheetScrollOptions {  // `size` is a part of the container, `pixels` a length.
  bool by_pixels = false, animated = false;
  float size = 0, pixels = 0;
  int32_t duration_ms = 0;
  std::string easing{};
};
struct GridProps {
  bool masonry = false;
  int32_t child_count = 0, cross_axis_count = 2;
  float main_axis_spacing = 0, cross_axis_spacing = 0, max_cross_axis_extent = 0;
  EdgeInsets padding{};
  Color background{};
};
struct ListBuilderProps {
  bool dynamic = false;
  int32_t child_count = 0;
  float child_height = 0;
  EdgeInsets padding{};
  Color background{};
};
struct HeroProps {
  bool transition_on_gesture = false;
  std::string tag{}, frame_event_key{}, rect_tween_type{}, shuttle_on_push{}, shuttle_on_pop{};
};
struct InputProps {
  int32_t view_id = 0, view_tag = 0;
  bool is_multi_line = false, password = false, disable = false, focus = false, auto_height = false;
  bool confirm_hold = false, show_confirm_bar = false, adjust_position = true;
  bool hold_keyboard = false, ui_on_keyboard_status_change = false;
  int32_t max_length = 140, cursor_spacing = 0;
  int32_t cursor = -1, selection_start = -1, selection_end = -1;  // -1: none.
  std::string value{}, type = "text", placeholder{}, confirm_type = "done";
  float placeholder_font_size = -1;  // Negative: that of the text.
  std::optional<FontWeight> placeholder_font_weight{};
  Color placeholder_color{0xFF808080}, cursor_color = kBlack;
  std::optional<TextAlign> text_align{};
  TextStyle text{.height = 1};
};
struct OpenContainerProps {
  Color closed_color{0xFFFFFFFF}, open_color{0xFFFFFFFF}, middle_color{0xFFFFFFFF};
  bool has_middle_color = false, fade_through = false;
  float closed_elevation = 0, open_elevation = 0, closed_border_radius = 0, open_border_radius = 0;
  int32_t transition_duration_ms = 300;
};
struct PickerColumnProps {
  int32_t current = 0;
  float indicator_height = 0;
  Border indicator_border{};
  Color indicator_background{};
  bool immediate_change = false;
};
enum class RowAlignment : uint8_t { kEnd = 1, kCenter, kStart, kNearest };
struct ScrollIntoViewOptions {
  bool within_extent = false, animated = false;
  RowAlignment alignment = RowAlignment::kStart;
  float offset = 0;
};
struct ScrollToOptions {
  float offset = NAN;
  bool animated = false;
  uint32_t duration_ms = 0;
  std::string easing{};
};
enum class AssociativeContainer : uint8_t {
  kNone,
  kDraggableSheet,
  kNestedScrollView,
  kPopGesture
};
enum class ScrollViewType : uint8_t { kUnnamed, kDefault, kList, kCustom, kNested };
enum class PaintOrder : uint8_t { kLastOnTop, kFirstOnTop };
enum class RefresherDots : uint8_t { kBlack, kWhite, kNone };
enum class RefresherStatus : int32_t {  // Scripts know the numbers.
  kClosed = 0,
  kWillRefresh = 1,
  kRefreshing = 2,
  kClosing = 3,
  kWillShowTwoLevel = 5,
  kOpeningTwoLevel = 6,
  kTwoLevel = 7,
  kClosingTwoLevel = 8
};
struct ScrollViewProps {
  ScrollViewType type = ScrollViewType::kUnnamed;
  bool scroll_x = false, scroll_y = false, scroll_enabled = true, scroll_with_animation = false;
  bool scroll_anchoring = true, bounces = true, show_scrollbar = true, fast_deceleration = false;
  bool reverse = false, disable_clip = false;
  PaintOrder paint_order = PaintOrder::kLastOnTop;
  AssociativeContainer associative_container = AssociativeContainer::kNone;
  float scroll_top = 0, scroll_left = 0;
  float cache_extent = 150, lower_threshold = 50, upper_threshold = 50;
  float min_drag_distance = NAN;  // NaN: not set.
  EdgeInsets padding{};
  ScrollIntoViewOptions scroll_into_view{};

  bool refresher_enabled = false, refresher_triggered = false, enable_ballistic_refresh = false;
  RefresherDots refresher_default_style = RefresherDots::kBlack;
  float refresher_threshold = 45;
  Color refresher_background{};
  bool two_level_enabled = false, two_level_triggered = false;
  bool pinned_when_open_two_level = false, enable_scroll_when_two_level = false;
  float two_level_threshold = 150, two_level_close_threshold = 80;

  bool ui_compute_content_size = false;
  bool ui_on_scroll_start = false, ui_on_scroll = false, ui_on_scroll_end = false;
  bool prelayout_enabled = false;
  int32_t prelayout_threshold = 5;
  float prelayout_estimated_extent = 200;
};
// Scripts choose these by number. The framework has one of each, and shows it for any number.
enum class SwiperLayout : int32_t { kInARow };
enum class SwiperTransformer : int32_t { kNone };
enum class SwiperDots : int32_t { kRounded };
struct SwiperIndicatorSettings {
  SwiperDots type = SwiperDots::kRounded;
  float offset_x = 0, offset_y = 0;
  double alignment_x = -100, alignment_y = -100;
  float margin = 10, spacing = 4, radius = 4, width = 8, height = 8;
  Color color{0x4D000000}, active_color{0xFF000000};
};
enum class AxisDirection : uint8_t { kUp, kRight, kDown, kLeft };  // To which the pages go.
// Scripts know the numbers of these two.
enum SwiperState : uint8_t { kSwiperBegins, kSwiperMoves, kSwiperRests };
enum PageSource : uint8_t { kTurnedByScript, kTurnedByAutoplay, kTurnedByFinger };
struct SwiperProps {
  SwiperLayout layout_type = SwiperLayout::kInARow;
  SwiperTransformer transformer_type = SwiperTransformer::kNone;
  int32_t current = 0;
  AxisDirection axis_direction = AxisDirection::kLeft;
  bool indicator_dots = false;
  SwiperIndicatorSettings indicator{};
  bool vertical = false, circular = false, snap_to_edge = false, scroll_with_animation = true;
  bool autoplay = false;
  float interval = 5000, duration = 500;  // Milliseconds.
  std::string easing_function = "default";
  float cache_extent = 0, display_multiple_items = 1, previous_margin = 0, next_margin = 0;
  bool ui_on_scroll = false, ui_on_scroll_end = false;
};

// --- Pages ---

enum class RouteType : uint8_t {
  kAppLaunch,
  kSwitchTab,
  kReLaunch,
  kAutoReLaunch,
  kNavigateTo,
  kRedirectTo,
  kNavigateBack
};
struct PageConfig {  // The framework may fill it in (FillPageConfig).
  Color background{};
  bool take_splash = false;
  std::string splash_key{};
};
struct PageRouteConfig {
  bool option0 = false, option1 = true, option2 = true;
  uint32_t option3 = 400, option4 = 400;  // Milliseconds of coming and of leaving.
  Color option5Color{};
  bool option5Set = false, option6 = false;
  std::string option7{};
  bool option8 = true, option9 = true;
  std::string option10{}, option11{};
  bool forceSecondaryAnimation = false;
  bool option12 = false, option13 = false, option14 = false, option15 = false;
  uint8_t option16 = 0;
};
struct PageAttachment {
  uint32_t callback_id = 0;
  RouteType open_type = RouteType::kNavigateTo;
  int32_t page_id;
  bool is_tab;
  const PageRouteConfig& route_config;
  const PageConfig* page_config = nullptr;  // Null if there is none.
  ObjectOrNull host;
  Object page;
  bool is_there = false;  // It only gets these two in place of what it shows.
};
struct RuntimeInfo {
  std::string texts[4]{};
  int64_t number = 0;
  int32_t code = 0;
};

// --- Handlers: the renderer's functions that the framework calls. A null one isn't wanted. ---

struct RuntimeHandle;
struct SplashRequest;
using OnPeer = void (*)(Peer);
using OnPeerBool = void (*)(Peer, bool);
using OnPeerInt = void (*)(Peer, int32_t);
using OnPeerDouble = void (*)(Peer, double);
using OnPeerText = void (*)(Peer, Utf8);
using OnPeerNumbers = void (*)(Peer, uint32_t, uint32_t);
using OnSnapshot = void (*)(ByteCompletion*, ByteSpan);
using OnSplashSnapshot = void (*)(SplashRequest*, int32_t width, int32_t height, ByteSpan);
using OnHttpResponse = void (*)(RuntimeHandle*, uint32_t id, ByteSpan);
using OnSizeUpdate = void (*)(Peer, double pixels, double size);
using OnPageChanged = void (*)(Peer, uint32_t page, uint8_t source);         // A PageSource.
using OnSwiperScroll = void (*)(Peer, double offset, uint8_t state);         // A SwiperState.
using OnComputeContentSize = double (*)(Peer, int32_t first, int32_t last);  // NaN: not known.
struct ScrollReport {
  double scroll_top = 0, scroll_left = 0, scroll_width = 0, scroll_height = 0, delta_x = 0,
         delta_y = 0;
  bool is_drag = false;
};
using OnScroll = void (*)(Peer, const ScrollReport&);

struct DecoratedBoxHandlers {
  void (*paint)(Peer, Object canvas, const NativeRect&, ObjectOrNull clip_path) = nullptr;
  void (*paint_mask)(Peer, Object canvas, const NativeRect&, bool prepare_only) = nullptr;
  OnPeer create_painter = nullptr, disposed = nullptr;
};
struct ImageHandlers {
  void (*paint)(Peer, Object canvas, const NativeRect&) = nullptr;
  void (*layout)(Peer, Size) = nullptr;
  OnPeer create_render_object = nullptr, dispose = nullptr;
};
struct InputHandlers {
  void (*input)(Peer, Utf8, uint32_t, uint32_t) = nullptr;
  void (*focus)(Peer, Utf8, uint32_t) = nullptr;
  void (*blur)(Peer, Utf8, Utf8, Utf8) = nullptr;
  void (*line_change)(Peer, uint32_t, uint32_t, uint32_t) = nullptr;
  OnPeerText confirm = nullptr, composition_start = nullptr, composition_end = nullptr,
             composition_update = nullptr, set_value_completed = nullptr;
  OnPeerNumbers keyboard_height_change = nullptr, selection_change = nullptr;
  OnPeerDouble page_bottom_padding_change = nullptr;
  OnPeer mark_dirty = nullptr;
  void (*refused)(Peer, Utf8, uint32_t) = nullptr;  // There is no room for it in the text.
};
struct ScrollViewHandlers {
  OnComputeContentSize compute_content_size = nullptr;
  OnScroll scroll_start = nullptr, scroll = nullptr, scroll_end = nullptr;
  OnPeer to_lower = nullptr, to_upper = nullptr;
  OnPeerDouble refresher_pulling = nullptr, refresher_will_refresh = nullptr,
               refresher_refresh = nullptr, refresher_restore = nullptr;
  void (*refresher_status_change)(Peer, int32_t status, double) = nullptr;  // A RefresherStatus.
};
struct SwiperHandlers {
  OnPageChanged page_changed = nullptr;
  OnSwiperScroll scroll = nullptr;
};
struct BuilderHandlers {
  OnPeerInt build_child = nullptr, dispose_child = nullptr;
};
struct PickerHandlers {
  OnPeerInt change = nullptr;
  OnPeer start = nullptr, end = nullptr;
};

}  // namespace tarnwell
