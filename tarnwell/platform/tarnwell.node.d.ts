// What scripts can do with the renderer. The globals that it brings stand at the end. Colours are texts as in
// stylesheets.
//
// Scripts can name these types:
//   /** @type {import('./build/release/bin/tarnwell.node').ScrollViewShadowNode} */

// ---- The host: windows, input, routes ---------------------------------------------------------------------------

type Bytes = ArrayBuffer | ArrayBufferView;

/** The next one takes its place, and null takes it away. */
type Listener<Values extends unknown[] = []> = ((...values: Values) => void) | null;

export interface PageConfig {
  /** The colour behind the page. White by default. */
  backgroundColorContent?: string;
}

/** The one `TarnwellShell` of a process. */
export interface DevtoolsShell {
  /**
   * Opens a window, which can be used as soon as the function of `setNotifyWindowReadyCallback` is called.
   * @param bundle_path The folder that holds `libapp.so`.
   * @param width In points, like the height: 1 to 8192.
   * @param device_pixel_ratio The pixels in a point.
   * @param hide_window The frames go to `array_buffer` alone.
   * @param array_buffer Gets each frame: a count and the number of bytes, each as a 32-bit integer, then red, green,
   *   blue and alpha of each pixel.
   */
  createWindow(window_id: number, bundle_path: string, width: number, height: number, device_pixel_ratio: 2,
    hide_window: boolean, array_buffer: Bytes | null, tarnwell_addon_path: string): void;
  /** An open window keeps the process alive. */
  destroyWindow(window_id: number): void;
  /** In points, for windows that are opened later. Stylesheets read them by `env(safe-area-inset-top)`. */
  setSafeAreaEdgeInsets(left: number, top: number, right: number, bottom: number): void;
  /** 1 is light, 2 is dark. */
  onPlatformBrightnessChanged(brightness: 1 | 2): void;

  /** Called once, with the first window: from then on there is `TarnwellGlobal`. */
  setNotifyBootstrapDoneCallback(callback: () => void): void;
  setNotifyWindowReadyCallback(callback: (window_id: number) => void): void;
  /** Called when a page has come to rest. Touches count from then on. `task_id` is that of the route, or 0. */
  setNotifyRouteDoneCallback(callback: (task_id: number) => void): void;
  /** Called when a finger lets go of a page that it has pulled back: the page leaves. */
  setNavigateBackCallback(callback: (page: { window_id: number, page_id: number }) => void): void;
  /** Called when that page has left. */
  setNavigateBackDoneCallback(callback: (page: { window_id: number, page_id: number }) => void): void;
  /** Called for compiled stylesheets and their index; the function returns the file. */
  setLoadResourceCallback(callback: (request: { path: string }) => Bytes | null | undefined): void;
  /** Called for images and fonts; `notifyResourceLoad` answers. */
  setLoadResourceAsyncCallback(callback: (request: { path: string, request_id: number }) => void): void;
  /** Called for images and fonts that have a URL; `notifyHttpRequestComplete` answers. */
  setHttpRequestCallback(callback: (request: { request_id: number, url: string }) => void): void;
  /** Called with what developers of pages should know, once for each text. 1 warns, 2 is an error. */
  setSendLogCallback(callback: (entry: { type: 1 | 2, log: string }) => void): void;

  /** No bytes: there is no such file. */
  notifyResourceLoad(request_id: number, data: Bytes | null): void;
  /** No bytes: it has failed. */
  notifyHttpRequestComplete(request_id: number, unused1: number, unused2: number, unused3: unknown,
    body: Bytes | null): void;

  /** `x` and `y` are in points, as for all input. */
  dispatchTouchStartEvent(window_id: number, x: number, y: number): void;
  dispatchTouchMoveEvent(window_id: number, x: number, y: number): void;
  dispatchTouchEndEvent(window_id: number, x: number, y: number): void;
  /** The mouse moves without a button. */
  dispatchTouchOverEvent(window_id: number, x: number, y: number): void;
  dispatchTouchCancelEvent(window_id: number): void;
  /** `delta_x` and `delta_y` are in pixels; what is positive scrolls on. */
  dispatchWheelEvent(window_id: number, x: number, y: number, delta_x: number, delta_y: number): void;
  /** For each character that is typed. */
  dispatchCharEvent(window_id: number, code_point: number): void;
  /**
   * For keys that type nothing, and for shortcuts.
   * @param key The code in GLFW: 257 is Enter, 259 Backspace, 65 the A.
   * @param action 1 when the key is pressed, 0 when it is let go.
   * @param modifiers The sum of 1 for Shift, 2 for Control, 4 for Alt and 8 for Super.
   */
  dispatchKeyboardEvent(window_id: number, key: number, scan_code: number, action: number,
    modifiers: number): void;

  /** The app begins with this page. All routes to a page come before its `startRender`. */
  notifyAppLaunch(window_id: number, page_id: number, config: PageConfig): void;
  /** Puts the page on top. */
  notifyNavigateTo(window_id: number, page_id: number, task_id: number, config: PageConfig): void;
  /** Puts the page in the place of the top one. */
  notifyRedirectTo(window_id: number, page_id: number, task_id: number, config: PageConfig): void;
  /** Takes as many pages away as `delta` says. */
  notifyNavigateBack(window_id: number, page_id: number, delta: number, animated: boolean, task_id: number): void;
  /** Puts the page in the place of all. */
  notifyReLaunch(window_id: number, page_id: number, config: PageConfig): void;
  /** The same when files of the app have changed: its images are loaded anew. */
  notifyAutoReLaunch(window_id: number, page_id: number, config: PageConfig): void;
  /** Shows a page of the tab bar, which may be there already. */
  notifySwitchTab(window_id: number, page_id: number, config: PageConfig): void;
}

// ---- Contexts: what pages are built with ------------------------------------------------------------------------

export interface FeatureFlags {
  /** Boxes are blocks and rows as in a browser, and not columns. */
  defaultBlockLayout?: boolean;
  /** `width` and `height` don't contain padding and border. */
  defaultContentBox?: boolean;
  /** Images are loaded as soon as they have a `src`, and not when they are shown. */
  enableImagePreload?: boolean;
  /** 1: rules for tag names apply in every scope. */
  tagNameStyleIsolation?: 0 | 1;
}

export interface CompiledStyleSheet {
  /** As the compiler knows it. */
  path: string;
  /** Its rules apply to classes of the same scope: see `addClass`. 0 by default. */
  scopeId?: number;
  /** Of `createStyleSheetIndexGroup`. */
  groupId: number;
  /** Stands in front of the names of the files, for example '/app/'. */
  prefix?: string;
}

interface Context {
  readonly id: number;
  /** The window's, in points. */
  readonly clientWidth: number;
  readonly clientHeight: number;
  getWindowId(): number;

  /** A tag that isn't known gives a box, as 'view' does. */
  createElement<Tag extends keyof Elements>(kind: 'empty', tag: Tag): Elements[Tag];
  createElement(kind: string, tag: string): ViewShadowNode;
  createTextNode(text: string): TextShadowNode;
  createFragment(): FragmentBinding;
  /** 2: `createElement` takes the name of an element and a tag for stylesheets. 1 by default. */
  frameworkType: number;

  /** The element gets the size of the window. `host` may be an element around it. */
  attach(root: Element, host?: Element): void;
  /** Shows it. The function is called once the window has it. */
  startRender(callback?: () => void): void;
  getRootNode(): Element | undefined;
  getHostNode(): Element | undefined;
  /** Applies all changes of styles now, and not with the next frame. */
  recalcStyle(): void;

  /** The element that one sees at this place of the window, in points. */
  getNodeFromPoint(x: number, y: number, callback: (element: Element | null) => void): void;
  /** Lengths are numbers of points. Of most properties there is only an empty text. */
  getComputedStyle(element: Element, callback: (style: Record<string, string | number>) => void): void;
  /** From a path of the host or a URL. `registerFontFaceCallback` tells the end, with the number of the request. */
  loadFontFace(family: string, source: string, request: number): void;

  /** The scope is 0 by default. */
  appendStyleSheet(text: string, scopeId?: number): void;
  appendStyleSheets(sheets: { content: string, scopeId?: number }[]): void;
  /** Those that `brindle_ochre_css` has made, from the host's files. */
  appendCompiledStyleSheets(sheets: CompiledStyleSheet[]): void;
  /** The same before their scopes are known. */
  preCompileStyleSheets(sheets: CompiledStyleSheet[]): AsyncStylesheets[];
  /** Waits for those that are on their way. */
  finishStyleSheetsCompilation(): void;
  createStyleSheetIndexGroup(): number;
  /** The file with the `importIndex`. */
  appendStyleSheetIndex(path: string, groupId: number): void;
  /** Takes them away, and forgets the files: changed ones are read anew. */
  clearStylesheets(): void;

  /** @deprecated It does nothing: a context goes when no script holds it any more. */
  release(): void;
}

export interface AsyncStylesheets {
  setScopeId(scopeId: number): void;
}

/** A page. It changes as long as a script holds this. */
export interface PageContext extends Context {
  /** For pages of the tab bar, before `startRender`. */
  setAsTab(): void;
  isTab(): boolean;
  /** After `startRender`: fingers can't pull the page back. `registerNavigateBackInterceptCallback` tells of them. */
  setNavigateBackInterception(intercept: boolean): void;
  /** True: the page below moves as well when this one comes and leaves. */
  updateRouteConfig(config: { forceSecondaryAnimation: boolean }): void;
  /**
   * How the page comes and leaves; before `startRender`. The options without a name have no effect.
   * @param duration In milliseconds, like that of the way back; 400 by default.
   * @param barrierColor Covers the page below. An empty text: nothing does.
   */
  attachCustomRoute(option0: boolean, option1: boolean, option2: boolean, duration: number, reverseDuration: number,
    barrierColor: string, ...options: unknown[]): void;
}

/** Lies in front of all pages of its window. */
export interface AppBarContext extends Context {}
/** Lies in front of the pages that `setAsTab` was called for, and is only seen with them. */
export interface TabBarContext extends Context {}

// ---- Elements: the tree -----------------------------------------------------------------------------------------

export type Element = ShadowNode<any>;

interface Node {
  appendChild(child: Element): void;
  removeChild(child: Element): void;
  /** Takes `count` children away at `start`, and puts those of the fragment there. */
  splice(start: number, count: number, fragment: FragmentBinding | null): void;
  /** -1 if it is no child. */
  findChildPosition(child: Element): number;
  /** The number of children. */
  getChildNode(): number;
  getParentNode(): Element | undefined;
  equal(node: Node): boolean;
  /** @deprecated It does nothing. */
  insertChild(): void;
  /** @deprecated It does nothing. */
  associateComponent(): void;
  /** @deprecated It does nothing. */
  release(): void;
}

/** Holds elements that are put into others together. */
export interface FragmentBinding extends Node {
  replaceChild(child: Element, index: number): void;
}

/** What all elements have. */
export interface ShadowNode<Attributes = unknown> extends Node {
  /** The number by which worklets know it. */
  readonly viewTag: number;
  /** It stands in a page that is shown. */
  readonly isConnected: boolean;
  /** The number of children. */
  length(): number;
  /** At the end without a `next`. */
  insertBefore(child: Element, next: Element | null | undefined): void;
  /** Without `old` the child at `index` is replaced. */
  replaceChild(child: Element, old: Element | null | undefined, index?: number): void;
  appendFragment(fragment: FragmentBinding): void;
  insertFragmentBefore(fragment: FragmentBinding, next: Element | null | undefined): void;
  /** As `splice`, but from that child on. */
  spliceBefore(start: Element | null, count: number, fragment: FragmentBinding | null): void;
  /** The same as `appendFragment`. */
  spliceAppend(fragment: FragmentBinding): void;
  spliceRemove(start: Element, count: number): void;
  /** @deprecated It does nothing. */
  cloneNode(): void;

  setAttribute<Name extends keyof Attributes>(name: Name, value: Attributes[Name]): void;
  setAttributes(attributes: Partial<Attributes>): void;
  /** Sets it to false. */
  removeAttribute(name: keyof Attributes): void;

  setId(id: string): void;
  readonly classList: string[];
  /** Names with blanks between them, in place of all others. */
  setClass(names: string): void;
  /** Rules of this scope can choose it by the name; 0 is the page's scope. */
  addClass(name: string, scopeId: number): void;
  removeClass(name: string, scopeId: number): void;
  clearClasses(): void;
  /** Rules of this scope can choose it by its tag and its id. */
  setStyleScope(scopeId: number): void;
  matches(scopeId: number, selector: string): boolean;
  /** Declarations, in place of all that were set before. */
  setStyle(style: string): void;
  /** Adds to them. */
  updateStyle(style: string): void;
  /** The same as `updateStyle`. */
  appendStyle(style: string): void;
  /** What `::before` shows, if a rule has one. */
  getBeforePseudoNode(): Element | undefined;
  getAfterPseudoNode(): Element | undefined;

  /** In the window, in points. Answers after the next frame, or with `sync` as of the last one. */
  getBoundingClientRect(callback: (rect: Rect) => void, sync?: boolean): void;
  /** In the parent, in points. Answers after the next frame. */
  getOffsetPosition(callback: (place: { offsetLeft: number, offsetTop: number }) => void): void;
  /** Called with each new place in the parent and each new size, in points. */
  setLayoutCallback(listener: Listener<[box: { x: number, y: number, width: number, height: number }]>): void;
  /** Called when the part of it that is seen, 0 to 1, passes a threshold. */
  setIntersectionListener(options: { rootMargin?: RootMargin, threshold?: number[] },
    listener: Listener<[entries: IntersectionEntry[]]>): void;
  /** The same as `setIntersectionListener`. */
  createIntersectionObserver(unused: unknown, rootMargin: RootMargin | null, thresholds: number[] | null,
    listener: Listener<[entries: IntersectionEntry[]]>): void;

  /** True: fingers on it move nothing around it, nor the page. */
  setEventDefaultPrevented(event: 'touchstart' | 'touchmove', prevented: boolean): void;
  /** The reverse of `setEventDefaultPrevented`. */
  setListenerOption(event: 'touchstart' | 'touchmove', passive: boolean, unused: unknown): void;
  /** Its touches have `x` and `y` as well. */
  setTouchEventNeedsLocalCoords(): void;

  /** For worklets. */
  readonly ref: AnimatedRef;
  /** The mapper moves it from now on. */
  addAnimatedStyle(options: { mapperId: number, initialStyle?: string }): void;
  /** An empty list: all. */
  clearAnimatedStyle(mapperIds: number[]): void;

  /** `takeSnapshot` refuses a picture with it. */
  preventSnapshot(): void;
  /** Before it comes into a page: it isn't shown there. */
  forceDetached(): void;
  /** Before it is shown: the same as `will-change` in its style. */
  markAsRepaintBoundary(): void;
  /** @deprecated It has no effect. */
  markAsListItem(): void;
}

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** In points. Positive ones count what is near the window as seen. */
type RootMargin = [left: number, top: number, right: number, bottom: number];

export interface IntersectionEntry {
  boundingClientRect: Rect;
  intersectionRect: Rect;
  rootBounds: Rect;
  /** 0 to 1. */
  intersectionRatio: number;
  isIntersecting: boolean;
}

// ---- Elements: one by one ---------------------------------------------------------------------------------------

/** By their tags. */
export interface Elements {
  'view': ViewShadowNode;
  'text': TextShadowNode;
  'zt-text': TextShadowNode;
  'span': TextShadowNode;
  'zt-span': TextShadowNode;
  'navigator': TextShadowNode;
  'zt-navigator': TextShadowNode;
  'image': ImageShadowNode;
  'zt-image': ImageShadowNode;
  'cover-image': ImageShadowNode;
  'zt-cover-image': ImageShadowNode;
  'texture': ShadowNode<TextureAttributes>;
  'input': InputShadowNode;
  'scrollview': ScrollViewShadowNode;
  'listview': ShadowNode<ListViewAttributes>;
  'gridview': ShadowNode<GridViewAttributes>;
  'listbuilder': ListBuilderShadowNode;
  'listbuilderitem': ShadowNode<BuilderItemAttributes>;
  'gridbuilder': GridBuilderShadowNode;
  'gridbuilderitem': ShadowNode<BuilderItemAttributes>;
  'stickysection': ShadowNode<StickySectionAttributes>;
  'stickyheader': StickyHeaderShadowNode;
  'nestedscrollheader': ShadowNode;
  'nestedscrollbody': ShadowNode<NestedScrollBodyAttributes>;
  'swiper': SwiperShadowNode;
  'zt-swiper': SwiperShadowNode;
  'swiper-item': ViewShadowNode;
  'picker-view-column': PickerViewColumnShadowNode;
  'zt-picker-view-column': PickerViewColumnShadowNode;
  'draggable-sheet': DraggableSheetShadowNode;
  'zt-draggable-sheet': DraggableSheetShadowNode;
  'snapshot': SnapshotShadowNode;
  'zt-snapshot': SnapshotShadowNode;
  'share-element': ShadowNode<HeroAttributes>;
  'zt-share-element': ShadowNode<HeroAttributes>;
  'open-container': ShadowNode<OpenContainerAttributes>;
  'zt-open-container': ShadowNode<OpenContainerAttributes>;
}

interface CommonAttributes {
  /** Gives it the class `__zt_builtin_component_hidden__`, and nothing else. */
  hidden: boolean;
  /** @deprecated It has no effect. */
  listItem: boolean;
}

/** For screen readers. */
interface AriaAttributes {
  ariaLabel: string;
  ariaRole: string;
  ariaHidden: 'true' | 'false';
  ariaDisabled: boolean;
}

export interface ViewAttributes extends CommonAttributes, AriaAttributes {}
export interface ViewShadowNode extends ShadowNode<ViewAttributes> {}

// --- Texts and fields ---

export interface TextAttributes extends CommonAttributes {
  /** 0 by default: as many as it needs. */
  maxLines: number;
  /** How a line ends that is too long, and the last one if there are more words. By default a line runs on. */
  overflow: 'clip' | 'fade' | 'ellipsis' | '';
  /** Before it is shown: people can select and copy the words. */
  userSelect: boolean;
}

export interface TextShadowNode extends ShadowNode<TextAttributes> {
  /** Of what `createTextNode` has made. */
  setText(text: string): void;
}

export interface InputAttributes {
  value: string;
  /** True for several lines, false by default. */
  maxLines: boolean;
  /** In UTF-16 units; 140 by default, -1 for any number. */
  maxLength: number;
  /** Dots in place of the characters. */
  password: boolean;
  disable: boolean;
  /** True puts the cursor into it, false takes it away. */
  focus: boolean;
  /** It is as high as its lines. Otherwise a field of several lines is as high as two. */
  autoHeight: boolean;
  placeholder: string;
  /** Declarations of `font-size`, `font-weight` and `color`, or the values. */
  placeholderStyle: string | { fontSize?: number, fontWeight?: 'normal' | 'bold', color?: string | number };
  /** A text or 0xRRGGBBAA. */
  cursorColor: string | number;
  /** The place in the text. */
  cursor: number;
  selectionStart: number;
  selectionEnd: number;
  /** 'return', the default of several lines: Enter begins a new one. Otherwise it confirms. */
  confirmType: string;
  /** The cursor stays after Enter. */
  confirmHold: boolean;
  /** The cursor stays when people touch something else. */
  holdKeyboard: boolean;
  /** The page makes way for a keyboard on the screen. True by default. */
  adjustPosition: boolean;
  /** The points between cursor and keyboard. */
  cursorSpacing: number;
  /** A worklet hears of a keyboard on the screen. */
  hasUIOnKeyboardStatusChange: boolean;
  /** @deprecated It has no effect. */
  type: string;
  /** @deprecated It has no effect. */
  showConfirmBar: boolean;
  /** @deprecated It has no effect. */
  viewId: number;
}

/** The functions count if they are registered before the element is shown. The development tool has no keyboard on
 *  the screen, and no input method that composes characters: it calls no functions for these. */
export interface InputShadowNode extends ShadowNode<InputAttributes> {
  focus(): void;
  blur(): void;
  /** Called when people change the text. `code` is that of the typed character, 8 if some were deleted, else 0. */
  onKeyboardValueChange(listener: Listener<[value: string, cursor: number, code: number]>): void;
  /** Called when the cursor comes into it. The height is that of a keyboard on the screen, or 0. */
  onKeyboardShow(listener: Listener<[value: string, height: number]>): void;
  /** Called when the cursor leaves it. */
  onKeyboardComplete(listener: Listener<[value: string]>): void;
  /** Called by Enter. */
  onKeyboardConfirm(listener: Listener<[value: string]>): void;
  /** Called when a text of several lines gets higher or lower. */
  onKeyboardLineChange(listener: Listener<[height: number, heightRpx: number, lineCount: number]>): void;
  onKeyboardHeightChange(listener: Listener<[height: number, duration: number]>): void;
  onKeyboardSelectionChange(listener: Listener<[start: number, end: number]>): void;
  onKeyboardCompositionStart(listener: Listener<[text: string]>): void;
  onKeyboardCompositionUpdate(listener: Listener<[text: string]>): void;
  onKeyboardCompositionEnd(listener: Listener<[text: string]>): void;
  /** Called when the attribute `value` has reached the field. */
  onSetValueCompleted(listener: Listener<[value: string]>): void;
}

// --- Images ---

export interface ImageAttributes extends CommonAttributes, AriaAttributes {
  /** A path of the host, a URL or a data URL. */
  src: string;
  /** How the picture fits. By default it is stretched. Words such as 'top' show its middle. */
  mode: 'scaleToFill' | 'aspectFit' | 'aspectFill' | 'widthFix' | 'heightFix' | 'auto' | 'center' | 'top' | 'bottom' |
    'left' | 'right' | 'top left' | 'top right' | 'bottom left' | 'bottom right';
  fadeIn: boolean;
  /** 500 milliseconds by default. */
  fadeInDuration: number;
  /** There is no menu, but `getImageLoadInfo` tells the place of the element. */
  showMenuByLongpress: boolean;
}

/** `registerTriggerEventCallback` hears of 'load' and 'error'. */
export interface ImageShadowNode extends ShadowNode<ImageAttributes> {
  /** Until the picture is there, nothing but `loaded`. `actualWidth` and `actualHeight` are its own. */
  getImageLoadInfo(): { loaded: boolean, actualWidth?: number, actualHeight?: number, x?: number, y?: number,
    width?: number, height?: number };
}

/** For a view of the host's own. The development tool has none, and the element stays empty. */
export interface TextureAttributes {
  type: string;
  viewId: number;
  useTexture: boolean;
  nativeViewType: string;
  extraData: string;
}

// --- What scrolls ---

/** In points. */
type Padding = [top: number, right: number, bottom: number, left: number];

export interface ScrollViewAttributes {
  /** Before it is shown. 'list': rows are made when they come near; 'custom': for lists, grids and sticky sections;
   *  'nested': for a header and a body. */
  type: 'default' | 'list' | 'custom' | 'nested';
  scrollX: boolean;
  scrollY: boolean;
  /** False: fingers and wheel don't move it. */
  scrollEnabled: boolean;
  /** Moves it there, in points; the same number does so again. */
  scrollTop: number;
  scrollLeft: number;
  /** `scrollTop`, `scrollLeft` and `scrollIntoView` without options take their time. */
  scrollWithAnimation: boolean;
  /** For `scrollIntoView` without options, like the next two. */
  scrollIntoViewWithinExtent: boolean;
  scrollIntoViewAlignment: Alignment;
  scrollIntoViewOffset: number;
  /** How many points beyond the edges are kept ready; 150 by default. */
  cacheExtent: number;
  /** From how many points before the end `onScrollToLowerEvent` tells; 50 by default. */
  lowerThreshold: number;
  /** The same for the start and `onScrollToUpperEvent`. */
  upperThreshold: number;
  /** What one sees stays when rows above it change. True by default. */
  scrollAnchoring: boolean;
  /** It can be pulled beyond its ends. True by default. */
  bounces: boolean;
  /** True by default. */
  showScrollbar: boolean;
  /** It comes to rest earlier. */
  fastDeceleration: boolean;
  /** The first row is at the end. */
  reverse: boolean;
  /** What sticks out is seen. */
  disableClip: boolean;
  /** The points that a finger has to move before it scrolls; 18 by default. */
  minDragDistance: number;
  padding: Padding;
  /** What the same finger moves around the view: first on the way to the end, and last on the way back.
   *  'pop-gesture' is the page. */
  associativeContainer: 'draggable-sheet' | 'nested-scroll-view' | 'pop-gesture' | '';
  /** 'reverse': earlier rows lie in front. */
  paintOrder: 'reverse' | '';

  /** It can be pulled down at its start, to refresh. */
  refresherEnabled: boolean;
  /** True shows that something is refreshed, false ends it. */
  refresherTriggered: boolean;
  /** How many points it has to be pulled; 45 by default. */
  refresherThreshold: number;
  refresherBackground: string;
  /** The colour of the dots; black by default. */
  refresherDefaultStyle: 'black' | 'white' | 'none';
  /** A throw refreshes as well. */
  enableBallisticRefresh: boolean;
  /** Pulled further, it opens a second level as high as the view. */
  refresherTwoLevelEnabled: boolean;
  refresherTwoLevelTriggered: boolean;
  /** In points; 150 by default. */
  refresherTwoLevelThreshold: number;
  /** How many points it has to be pushed up to close; 80 by default. */
  refresherTwoLevelCloseThreshold: number;
  /** The second level stays open. */
  pinnedWhenOpenTwoLevel: boolean;
  /** Fingers can close it. */
  enableScrollWhenTwoLevel: boolean;

  /** Worklets hear of it in place of the page, by the keys "onScrollStart-", "onScroll-" and "onScrollEnd-". */
  hasUIOnScrollStart: boolean;
  hasUIOnScroll: boolean;
  hasUIOnScrollEnd: boolean;
  /** For the type 'list': a worklet answers "computeContentSize-". */
  hasUIComputeContentSize: boolean;
  /** New rows are laid out when there is time, if there are at least `prelayoutThreshold`. */
  prelayoutEnabled: boolean;
  /** 5 by default. */
  prelayoutThreshold: number;
  /** The points of a row; 200 by default. */
  prelayoutEstimatedExtent: number;
}

type Alignment = 'start' | 'center' | 'end' | 'nearest';

/** A CSS timing function: 'linear', 'ease-in', 'cubic-bezier(0,0,1,1)'. 'ease' by default. */
type Easing = string;

/** In points. */
type ScrollPlace = [scrollTop: number, scrollLeft: number, scrollWidth: number, scrollHeight: number];

/** Functions for start, movement and end can be registered at any time, the others before the view is shown. */
export interface ScrollViewShadowNode extends ShadowNode<ScrollViewAttributes> {
  /** `top` and `offset` are the same: points along the view. `duration` is in milliseconds. `curve`, as in
   *  `cubic-bezier()`, goes with `top`, and `easingFunction` with `offset`. */
  scrollTo(options: { top?: number, offset?: number, animated?: boolean, duration?: number, easingFunction?: Easing,
    curve?: [x1: number, y1: number, x2: number, y2: number] }): void;
  /** Any element in it; `offset` is in points. `withinExtent`: not if it is farther away than `cacheExtent`. */
  scrollIntoView(element: Element, options?: { alignment?: Alignment, offset?: number, animated?: boolean,
    withinExtent?: boolean }): void;
  /** In points. */
  getScrollPosition(callback: (position: { scrollLeft: number, scrollTop: number, scrollWidth: number,
    scrollHeight: number }) => void): void;
  /** What one sees stays when rows are put in front of it in the same tick. */
  holdPosition(): void;

  onScrollStartEvent(listener: Listener<[...place: ScrollPlace, isDrag: boolean]>): void;
  /** Called at most once a frame. The deltas are negative on the way to the end. */
  onScrollEvent(listener: Listener<[...place: ScrollPlace, deltaX: number, deltaY: number, isDrag: boolean]>): void;
  onScrollEndEvent(listener: Listener<[...place: ScrollPlace, isDrag: boolean]>): void;
  onScrollToLowerEvent(listener: Listener): void;
  onScrollToUpperEvent(listener: Listener): void;

  /** Before it is shown: the element, which needs a child, is seen in place of the dots. */
  setRefresherHeader(header: Element | null): void;
  /** `duration` is in milliseconds. */
  requestRefresherRefresh(open: boolean, duration: number, easingFunction: Easing): void;
  requestRefresherTwoLevel(open: boolean, duration: number, easingFunction: Easing): void;
  /** `pulled` is in points. */
  onRefresherPullingEvent(listener: Listener<[pulled: number]>): void;
  /** Called when it is pulled so far that it refreshes when the finger leaves. */
  onRefresherWillRefreshEvent(listener: Listener<[pulled: number]>): void;
  /** Called when the page is to refresh. */
  onRefresherRefreshEvent(listener: Listener<[pulled: number]>): void;
  /** Called when it closes after that. */
  onRefresherRestoreEvent(listener: Listener<[pulled: number]>): void;
  /** 0 closed, 1 would refresh, 2 refreshes, 3 closes. Second level: 5 would open, 6 opens, 7 is open, 8 closes. */
  onRefresherStatusChangeEvent(listener: Listener<[status: 0 | 1 | 2 | 3 | 5 | 6 | 7 | 8, pulled: number]>): void;
  /** @deprecated The function is never called. */
  onRefresherAbortEvent(listener: Listener): void;
}

export interface ListViewAttributes {
  padding: Padding;
}

export interface GridViewAttributes {
  /** 'masonry': each element stands in the shortest column. */
  type: 'aligned' | 'masonry';
  /** The number of columns; 2 by default. */
  crossAxisCount: number;
  /** The points between rows. */
  mainAxisGap: number;
  /** The points between columns. */
  crossAxisGap: number;
  /** As many columns as are needed for none to be wider, in place of `crossAxisCount`. */
  maxCrossAxisExtent: number;
  padding: Padding;
}

interface BuilderAttributes {
  /** The number of items. */
  childCount: number;
}

/** The functions count if they are registered before the element is shown. */
interface Builder {
  /** Called when an item comes near: the page puts a `listbuilderitem` or `gridbuilderitem` with this `index` into
   *  the element. */
  onBuildChild(listener: Listener<[index: number]>): void;
  /** Called when an item is far away: the page takes it out. */
  onDisposeChild(listener: Listener<[index: number]>): void;
}

export interface ListBuilderAttributes extends BuilderAttributes {
  /** 'dynamic': `childHeight` doesn't count. */
  type: 'dynamic' | '';
  /** The height of all rows, in points. Otherwise each has its own. */
  childHeight: number;
  padding: Padding;
}
export interface ListBuilderShadowNode extends ShadowNode<ListBuilderAttributes>, Builder {}

export interface GridBuilderAttributes extends GridViewAttributes, BuilderAttributes {}
export interface GridBuilderShadowNode extends ShadowNode<GridBuilderAttributes>, Builder {}

export interface BuilderItemAttributes {
  index: number;
}

export interface StickySectionAttributes {
  /** The next section pushes the header away. True by default. */
  pushPinnedHeader: boolean;
  padding: Padding;
}

export interface StickyHeaderAttributes {
  padding: Padding;
  /** How many points below the edge it sticks. */
  offsetTop: number;
}
export interface StickyHeaderShadowNode extends ShadowNode<StickyHeaderAttributes> {
  onStickOnTopChangeEvent(listener: Listener<[isStuck: boolean]>): void;
}

export interface NestedScrollBodyAttributes {
  /** How many points of the header stay. */
  offsetTop: number;
}

// --- What is turned ---

export interface SwiperAttributes {
  /** The page in front, from 0. */
  current: number;
  /** False: `current` shows its page at once. True by default. */
  scrollWithAnimation: boolean;
  vertical: boolean;
  /** The first page follows the last one. */
  circular: boolean;
  autoplay: boolean;
  /** The milliseconds that a page stays; 5000 by default. */
  interval: number;
  /** The milliseconds of a turn; 500 by default. */
  duration: number;
  /** Before it is shown. 'default', as without one, is a spring. */
  easingFunction: Easing;
  /** How many pages are seen at once; 1 by default. */
  displayMultipleItems: number;
  /** How many points of the neighbours are seen. */
  previousMargin: number;
  nextMargin: number;
  /** No margin in front of the first page and behind the last one. */
  snapToEdge: boolean;
  /** How many points beyond the edges are kept ready. */
  cacheExtent: number;
  /** Where a page goes when the next one comes: 0 up, 1 right, 2 down, or 3 left, as by default. */
  axisDirection: 0 | 1 | 2 | 3;

  indicatorDots: boolean;
  indicatorColor: string;
  indicatorActiveColor: string;
  /** In points: 8 wide, 8 high, a radius of 4, 4 between the dots and 10 to the edge by default. */
  indicatorWidth: number;
  indicatorHeight: number;
  indicatorRadius: number;
  indicatorSpacing: number;
  indicatorMargin: number;
  /** From -1, left and top, to 1. */
  indicatorAlignment: [x: number, y: number];
  /** In points. */
  indicatorOffset: [x: number, y: number];

  /** A worklet hears of the movement, by the key "onTransition-". */
  hasUIOnScroll: boolean;
  /** The same by "onScrollEnd-". */
  hasUIOnScrollEnd: boolean;
  /** @deprecated It has no effect. */
  indicatorType: number;
  /** @deprecated It has no effect. */
  layoutType: number;
  /** @deprecated It has no effect. */
  transformerType: number;
}

export interface SwiperShadowNode extends ShadowNode<SwiperAttributes> {
  /** Called when another page is in front. Source 0 is a script, 1 autoplay, 2 a finger. */
  onChangeEvent(listener: Listener<[current: number, source: 0 | 1 | 2]>): void;
  /** `offset` is the way from the page in front, in points. State 0 begins, 1 moves, 2 rests. */
  onScrollEvent(listener: Listener<[offset: number, state: 0 | 1 | 2]>): void;
  onScrollEndEvent(listener: Listener<[offset: number, state: 2]>): void;
}

export interface PickerViewColumnShadowNode extends ShadowNode {
  /** Puts this row into the middle, from 0. */
  setCurrent(current: number): void;
  /** True: `onChangeEvent` tells of the row as soon as the finger leaves, and not when it has come to the middle. */
  setImmediateChangeChanged(immediate: boolean): void;
  /** Declarations of `height`, `background-color` and borders, for the frame in the middle. */
  setIndicatorStyle(style: string): void;
  onChangeEvent(listener: Listener<[current: number]>): void;
  onStartEvent(listener: Listener): void;
  onEndEvent(listener: Listener): void;
}

export interface DraggableSheetAttributes extends CommonAttributes {
  /** Parts of the element's height, 0 to 1: 0.5 by default, at least 0.25 and at most 1. */
  initialChildSize: number;
  minChildSize: number;
  maxChildSize: number;
  /** False: the sheet is no higher than its content. */
  expand: boolean;
  /** It only rests at its least and largest size and at `snapSizes`. */
  snap: boolean;
  snapSizes: number[];
}
export interface DraggableSheetShadowNode extends ShadowNode<DraggableSheetAttributes> {
  /** `size` is a part of the element's height, `pixels` are points, `duration` milliseconds. */
  scrollTo(options: { size?: number, pixels?: number, animated?: boolean, duration?: number,
    easingFunction?: Easing }): void;
}

// --- Pictures of a page, and what goes from page to page ---

export interface SnapshotAttributes extends CommonAttributes {
  /** 'picture': what is in it is only drawn when it changes, and moves as one picture. */
  mode: 'view' | 'picture';
}
export interface SnapshotShadowNode extends ShadowNode<SnapshotAttributes> {
  /**
   * @param delivery 1 gives the bytes. 0 stands for a file, which this host doesn't write.
   * @param format 0: red, green, blue and alpha of each pixel; 1: a PNG.
   * @param refused Called if `preventSnapshot` forbids it.
   */
  takeSnapshot(delivery: 1, format: 0 | 1, callback: (picture: ArrayBuffer) => void,
    refused?: (reason: string) => void): void;
}

export interface HeroAttributes {
  /** The element flies to the one with the same tag on the other page. */
  tag: string;
  /** Also when a finger leads the page. */
  transitionOnGesture: boolean;
  /** 'arc' for a bend in its way, or how it speeds up. */
  rectTweenType: 'arc' | Easing;
  /** Which of the two is seen when a page comes; 'to' by default. */
  shuttleOnPush: 'from' | 'to';
  /** The same when it leaves. */
  shuttleOnPop: 'from' | 'to';
  /** Any text: a worklet leads it, by the key "onFrame-". */
  onFrame: string;
}

/** The page that a touch on it opens grows out of it. */
export interface OpenContainerAttributes extends CommonAttributes, AriaAttributes {
  /** White by default, as is `openColor`. */
  closedColor: string;
  openColor: string;
  middleColor: string;
  closedElevation: number;
  openElevation: number;
  /** In points. */
  closedBorderRadius: number;
  openBorderRadius: number;
  /** 300 milliseconds by default. */
  transitionDuration: number;
  transitionType: 'fadeThrough' | '';
}

// ---- What happens on all pages ----------------------------------------------------------------------------------

interface ScriptEvent {
  target: Element;
  bubbles: boolean;
  cancelable: boolean;
  composed: boolean;
}

/** In points. */
export interface Touch {
  identifier: number;
  clientX: number;
  clientY: number;
  pageX: number;
  pageY: number;
  /** In the element, after `setTouchEventNeedsLocalCoords`. */
  x?: number;
  y?: number;
}

export interface TouchEvent extends ScriptEvent {
  type: 'touchstart' | 'touchmove' | 'touchend' | 'touchcancel';
  /** In milliseconds. */
  timeStamp: number;
  touches: Touch[];
  changedTouches: Touch[];
}

export interface MouseEvent extends ScriptEvent {
  type: 'mousemove';
  /** In milliseconds. */
  timeStamp: number;
  clientX: number;
  clientY: number;
  pageX: number;
  pageY: number;
  screenX: number;
  screenY: number;
}

export interface TransitionEvent extends ScriptEvent {
  type: 'transitionend';
  propertyName: string;
  /** In seconds. */
  elapsedTime: number;
}

export interface AnimationEvent extends ScriptEvent {
  type: 'animationstart' | 'animationiteration' | 'animationend' | 'animationcancel';
  animationName: string;
  /** In seconds. */
  elapsedTime: number;
  pseudoElement: '';
}

/** `TarnwellGlobal.runtime`. */
export interface Runtime {
  /** For contexts that are made later. What isn't named is off. */
  setFeatureFlags(flags: FeatureFlags): void;
  /** Called for the element that is touched. Scripts ask for its parents themselves. */
  registerTouchCallback(listener: Listener<[event: TouchEvent]>): void;
  registerMouseCallback(listener: Listener<[event: MouseEvent]>): void;
  registerTransitionCallback(listener: Listener<[event: TransitionEvent]>): void;
  registerAnimationCallback(listener: Listener<[event: AnimationEvent]>): void;
  /** Called for images: 'load' with `width` and `height`, or 'error' with `errMsg`. */
  registerTriggerEventCallback(listener: Listener<[target: Element, type: 'load' | 'error',
    detail: { width?: number, height?: number, errMsg?: string }, extra: {}]>): void;
  /** Called for the first frame of a page, with the milliseconds when its steps began and ended. */
  registerPerformanceCallback(listener: Listener<[page_id: number, vsync: number, buildStart: number, buildEnd: number,
    rasterStart: number, rasterEnd: number]>): void;
  /** Called when a finger would have pulled the page back: see `setNavigateBackInterception`. */
  registerNavigateBackInterceptCallback(listener: Listener<[page_id: number]>): void;
  /** Called for `loadFontFace`. */
  registerFontFaceCallback(listener: Listener<[request: number, isLoaded: 0 | 1]>): void;
  /** Has the host fetch them, which may keep them for later. */
  preloadAssets(assets: { type: 'image' | 'font', src: string }[]): void;
  /** Keeps a value; the answer is its number. */
  registerJsValue(value: unknown): number;
  getJsValueById(id: number): any;
  unRegisterJsValue(id: number): void;
  /** For maps. This host has none. */
  updateMapCustomCallout(element: Element, a: number, b: number, mode: number,
    options: { anchorX: number, anchorY: number, display: number }): void;
}

/** `TarnwellGlobal.navigator`: the routes of the shell, without a colour and without an answer. */
export interface Navigator {
  notifyAppLaunch(window_id: number, page_id: number): void;
  notifyNavigateTo(window_id: number, page_id: number): void;
  notifyNavigateBack(window_id: number, page_id: number, delta: number, animated: boolean): void;
  notifySwitchTab(window_id: number, page_id: number): void;
  notifyRedirectTo(window_id: number, page_id: number): void;
  notifyReLaunch(window_id: number, page_id: number): void;
}

// ---- Gestures ---------------------------------------------------------------------------------------------------

type GestureType = 0 | 1 | 2 | 3 | 4 | 6 | 7;

export interface GestureOptions {
  /** By which others name it; its id by default. */
  tag?: string | number;
  /** The tags of those that may go on together with it. */
  simultaneousHandlers?: (string | number)[];
}

/** `TarnwellGlobal.gestureHandlerModule`. Worklets hear of the gestures, by keys with the handler's id. */
export interface GestureHandler {
  /** Type 0 is a tap, 1 a double tap, 2 a long press, 3 a pan, 4 scaling, 6 a vertical and 7 a horizontal drag. */
  attachGestureHandler(id: number, type: GestureType, options: GestureOptions, element: Element): void;
  /** To the movement of a scroll view or swiper itself. */
  attachNativeViewGestureHandler(id: number, type: GestureType, options: GestureOptions, element: Element): void;
  /** The same as `attachNativeViewGestureHandler`. */
  proxyScrollViewGestureHandler(id: number, type: GestureType, options: GestureOptions, element: Element): void;
  /** Changes `simultaneousHandlers`. */
  updateGestureHandler(id: number, element: Element, options: GestureOptions): void;
  /** @deprecated It does nothing: handlers go with their element. */
  dropGestureHandler(id: number): void;
}

// ---- Worklets: functions that run on the UI thread --------------------------------------------------------------

/**
 * As a page's compiler makes it: the function with its text, and the values that it reads as `jsThis._closure`. All
 * windows wait while it runs; it is ended after 5 seconds. A mapper, getter or handler that was ended runs no more. What
 * it has asked for, the next frame or a timer, still runs; if that has to be ended, too, nothing more comes of it.
 */
export interface Worklet {
  (...values: any[]): any;
  __worklet: true;
  /** The same for the same text. */
  __workletHash?: number;
  asString: string;
  /** For errors. */
  __location?: string;
  _closure: object;
}

/** A value that pages and worklets share. */
export interface MutableValue<T = any> {
  /** What is written goes to the core function, but a page reads it at once. */
  value: T;
  /** The same past the core function. */
  _value: T;
  /** For the core function, in worklets. */
  _animation: any;
  _windowId: number | undefined;
  /** The value is what the worklet returns, whenever one of the inputs changes. */
  installGetter(getter: Worklet, inputs: MutableValue[]): void;
}

/** Names an element to worklets. */
export interface AnimatedRef {}

interface RectEdges {
  left: number;
  top: number;
  right: number;
  bottom: number;
  width: number;
  height: number;
}

interface ScrollEvent {
  detail: { scrollLeft: number, scrollTop: number, scrollWidth: number, scrollHeight: number, isDrag: boolean };
}

/** What worklets hear and answer, by their keys: "onScroll-7" is for the element with the `viewTag` 7. */
export interface WorkletHandlers {
  onScrollStart(event: ScrollEvent): void;
  onScroll(event: ScrollEvent & { detail: { deltaX: number, deltaY: number } }): void;
  /** Of swipers as `onTransition`. */
  onScrollEnd(event: ScrollEvent): void;
  /** These rows have been made, and the answer is the length of all, in points. */
  computeContentSize(event: { firstIndex: number, lastIndex: number }): number;
  /** Of a swiper, as its `onScrollEvent`. */
  onTransition(event: { detail: { dx: number, dy: number, state: 0 | 1 | 2 } }): void;
  /** Of a draggable sheet: its points, and its part of the element's height. */
  onsizeupdate(event: { pixels: number, size: number }): void;
  /** Of a share-element. The answer is where it is seen. Direction 0 leads to the new page, 1 back. */
  onFrame(event: { begin: RectEdges, end: RectEdges, current: RectEdges, progress: number,
    direction: 0 | 1 }): RectEdges;

  /** By the id of a gesture handler, like all that follow. The values depend on the gesture. State 0 begins,
   *  1 is recognized, 2 moves, 3 ends, 4 is given up. */
  onGestureHandlerEvent(event: { state: 0 | 1 | 2 | 3 | 4, absoluteX: number, absoluteY: number, deltaX: number,
    deltaY: number, translationX: number, translationY: number, velocityX: number, velocityY: number, focalX: number,
    focalY: number, focalDeltaX: number, focalDeltaY: number, scale: number, horizontalScale: number,
    verticalScale: number, rotation: number, pointerCount: number }): void;
  /** False: others may have the gesture. */
  shouldAcceptGesture(): boolean;
  /** False: this movement of the finger doesn't count. */
  shouldResponseOnMove(event: { identifier: number, type: string, deltaX: number, deltaY: number, localX: number,
    localY: number, clientX: number, clientY: number, timeStamp: number }): boolean;
  /** In points a second, when a finger has thrown the content. */
  adjustDecelerationVelocity(velocity: number): number;
}

/** `TarnwellGlobal.workletModule`. */
export interface WorkletBinding {
  /** Has to come first. The worklet gets each value that is written, and whether it is in its place already. If not, it
   *  puts it there: `this._value = value`. */
  installCoreFunctions(setter: Worklet): void;
  /** Objects are frozen when they are shared. */
  makeMutable<T>(value: T): MutableValue<T>;
  /** What worklets would get. Of a worklet it is a function that runs it on the UI thread. */
  makeShareable<T>(value: T): T;
  /** Worklets get a copy that they may change. */
  makeRemote(value: object): object;
  /** The worklet runs before the next frame whenever an input has changed, or with 'sync' at once. It gets the window's
   *  id and the view tags of its elements: see `addAnimatedStyle`. With `immediate`, or without any options, it runs
   *  at the start as well. The answer is its id. */
  startMapper(window_id: number, worklet: Worklet, inputs: MutableValue[], outputs: MutableValue[],
    options?: { immediate?: boolean, flush?: 'sync' }): number;
  stopMapper(window_id: number, mapperId: number): void;
  stopMappers(window_id: number, mapperIds: number[]): void;
  enableMapper(window_id: number, mapperId: number): void;
  disableMapper(window_id: number, mapperId: number): void;
  /** The handler is a worklet. */
  registerEventHandler<Event extends keyof WorkletHandlers>(key: `${Event}-${number}`,
    handler: WorkletHandlers[Event]): void;
  unregisterEventHandler(key: string): void;
  /** -1 if there is no such page. */
  getWindowIdByPage(page_id: number): number;
  MutableValue: new <T>(value: T) => MutableValue<T>;
  RemoteObject: new (value: object) => object;
  FrozenObject: Function;
  HostFunction: Function;
}

/** `workletUIModule`, in worklets alone. */
export interface WorkletUIBinding {
  /** Declarations for an element that a mapper moves. */
  updateNodeStyle(viewTag: number, style: string): void;
  /** In the window, in points. */
  getBoundingClientRect(element: AnimatedRef): RectEdges;
  /** Of a scroll view, in points and milliseconds. */
  scrollTo(element: AnimatedRef, options: { offset: number, animated?: boolean, duration?: number,
    easingFunction?: Easing }): void;
  snapshotChangeMode(element: AnimatedRef, mode: 'view' | 'picture'): void;
  snapshotChangeMode(window_id: number, viewTag: number, options: { mode: 'view' | 'picture' }): void;
  /** Calls the function once, before the next frame. */
  requestFrame(window_id: number, callback: (milliseconds: number) => void): number;
  cancelFrame(window_id: number, id: number): void;
  /** In milliseconds, as the times of frames. */
  getCurrentTime(): number;
  setGlobalConsole(console: { error(text: string): void }): void;
  /** A worklet pulls the top page back: this begins it. */
  startUserGesture(window_id: number): void;
  /** 1 is the page in its place, 0 is out of the window. */
  updateAnimationController(window_id: number, page_id: number, progress: number): void;
  /** The page comes back. */
  stopUserGesture(window_id: number): void;
  /** The page leaves. */
  navigatorPop(window_id: number): void;
  MutableValue: new <T>(value: T) => MutableValue<T>;
  FrozenObject: Function;
  HostFunction: Function;
}

// ---- Globals ----------------------------------------------------------------------------------------------------

export interface TarnwellGlobal {
  /** The options take the place of all flags of `setFeatureFlags`. */
  PageContext: new (id: number, window_id: number, options?: FeatureFlags) => PageContext;
  AppBarContext: new (id: number, window_id: number, options?: FeatureFlags) => AppBarContext;
  TabBarContext: new (id: number, window_id: number, options?: FeatureFlags) => TabBarContext;
  runtime: Runtime;
  navigator: Navigator;
  workletModule: WorkletBinding;
  gestureHandlerModule: GestureHandler;
  userAgent: string;
  features: { eventDefaultPrevented: 1, contextOperation: 1 };
  /** @deprecated It does nothing. */
  requestGarbageCollectionForTesting(): void;
  GestureHandler: new () => GestureHandler;
  RuntimeBinding: Function;
  NavigatorBinding: Function;
  WorkletBinding: Function;
}

declare global {
  /** The host makes one. */
  var TarnwellShell: new () => DevtoolsShell;
  /** What pages are built with. It comes with the first window. */
  var TarnwellGlobal: TarnwellGlobal;
  var TarnwellDebugInfo: { tarnwell_version: string, tarnwell_git_rev: string, flutter_engine_git_rev: string };

  /** False on a page, true in a worklet, where the following are, and `setTimeout`. */
  var _WORKLET: boolean;
  var workletUIModule: WorkletUIBinding;
  /** Of the worklet that runs. */
  var jsThis: { _closure: any };
  /** In milliseconds, while a frame is made. */
  var _frameTimestamp: number | undefined;
}
