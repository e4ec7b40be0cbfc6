// The readers of property values that css/values/properties.inc names. A reader takes as much as
// fits; whether the declaration goes on behind it is seen by whoever called.
#pragma once

#include <optional>

#include "css/parser/image_grammar.h"
#include "css/parser/token_stream.h"
#include "css/parser/value_grammar.h"
#include "css/values/values.h"

namespace bo::grammar {

// --- Boxes ---
std::optional<PointerEvents> pointer_events(TokenStream& in);
// The result type is the same as for pointer_events, so the compiler won't notice if the two
// readers are exchanged. Whoever adds a property has to pick the right one by name.
std::optional<PointerEvents> pointer_event_root(TokenStream& in);
std::optional<Scrollbar> scrollbar(TokenStream& in);
std::optional<ZIndex> z_index(TokenStream& in);
std::optional<AspectRatio> aspect_ratio(TokenStream& in);
std::optional<Contain> contain(TokenStream& in);
std::optional<Content> content(TokenStream& in);
std::optional<BorderRadius> corner_radius(TokenStream& in);
std::optional<BoxShadow> box_shadow(TokenStream& in);
std::optional<WillChange> will_change(TokenStream& in);

// --- Filters and transforms ---
std::optional<Filter> filter(TokenStream& in);
std::optional<BackdropFilter> backdrop_filter(TokenStream& in);
std::optional<Transform> transform(TokenStream& in);
std::optional<TransformOrigin> transform_origin(TokenStream& in);

// --- Layers of backgrounds and masks ---
std::optional<BackgroundImage> images(TokenStream& in);
std::optional<BackgroundSize> sizes(TokenStream& in);
std::optional<BackgroundRepeat> repeats(TokenStream& in);
std::optional<BackgroundAttachment> attachments(TokenStream& in);
std::optional<BackgroundClip> clips(TokenStream& in);
std::optional<BackgroundOrigin> origins(TokenStream& in);
std::optional<BackgroundPosition> positions(TokenStream& in);
// This reader and positions_y return the full BackgroundPosition, as positions does, and not a
// type for one axis. The type therefore doesn't tell which axis was read; that is known only from
// the choice of reader, and swapping the two still compiles.
std::optional<BackgroundPosition> positions_x(TokenStream& in);
std::optional<BackgroundPosition> positions_y(TokenStream& in);
std::optional<MaskMode> mask_mode(TokenStream& in);

// --- Transitions and animations ---
std::optional<TransitionTimingFnItem> timing_function(TokenStream& in);
// Gives one TransitionPropertyItem, while transition_property gives the TransitionProperty that
// stands for the property's value.
std::optional<TransitionPropertyItem> transition_property_name(TokenStream& in);
std::optional<AnimationIterationCountItem> iteration_count(TokenStream& in);
std::optional<AnimationNameItem> animation_ident(TokenStream& in);

// The four readers above return Item types. Each has a counterpart in this group whose result type
// has the same name without the suffix, so a change to how an item is read should be checked
// against both.
std::optional<TransitionProperty> transition_property(TokenStream& in);
std::optional<TransitionTime> durations(TokenStream& in);
// Shares TransitionTime with durations, so a mix-up of the two passes the type check.
std::optional<TransitionTime> delays(TokenStream& in);
// One letter apart from timing_function, but the result is a TransitionTimingFn and not a
// TransitionTimingFnItem. With auto at the call, the slip shows up only where the result is used.
std::optional<TransitionTimingFn> timing_functions(TokenStream& in);
std::optional<AnimationIterationCount> animation_iteration_count(TokenStream& in);
std::optional<AnimationDirection> animation_direction(TokenStream& in);
std::optional<AnimationFillMode> animation_fill_mode(TokenStream& in);
std::optional<AnimationPlayState> animation_play_state(TokenStream& in);
std::optional<AnimationName> animation_name(TokenStream& in);

// --- Fonts and text ---
std::optional<Direction> direction(TokenStream& in);
std::optional<WordBreak> word_break(TokenStream& in);
std::optional<LineHeight> line_height(TokenStream& in);
std::optional<FontWeight> font_weight(TokenStream& in);
std::optional<FontStyle> font_style(TokenStream& in);
std::optional<FontFamilyName> font_family_name(TokenStream& in);
// Returns the FontFamily, where font_family_name above returns a single FontFamilyName.
std::optional<FontFamily> font_family(TokenStream& in);
std::optional<FontFeatureSettings> font_feature_settings(TokenStream& in);
std::optional<LetterSpacing> letter_spacing(TokenStream& in);
std::optional<WordSpacing> word_spacing(TokenStream& in);
std::optional<TextShadow> text_shadow(TokenStream& in);
std::optional<TextDecorationLine> text_decoration_line(TokenStream& in);
std::optional<TextDecorationThickness> text_decoration_thickness(TokenStream& in);
std::optional<ListStyleType> list_style_type(TokenStream& in);
std::optional<ListStyleImage> list_style_image(TokenStream& in);

}  // namespace bo::grammar
