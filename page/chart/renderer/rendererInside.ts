// The inner parts of the map renderer that the chart's adjustments reach into. Each may be missing in another version.
import type { LngLat, Map as MapRenderer } from "maplibre-gl";

interface InnerTile {
  readonly state: string;
  readonly tileID: InnerTileId;
  readonly timeAdded: number;
  getBucket?(layer: InnerLayer): LabelBucket | undefined;
}

/** The labels of a layer in one tile. */
interface LabelBucket {
  readonly symbolInstances?: { readonly length: number; get(i: number): { readonly crossTileID: number } };
  readonly icon?: IconBuffers;
}

export interface IconBuffers {
  /** Four for each icon. */
  readonly layoutVertexArray: { readonly length: number };
  /** One for each icon: how far it shows. */
  readonly opacityVertexArray: { readonly length: number; readonly uint32: Uint32Array; resize(length: number): void };
  readonly opacityVertexBuffer?: { updateData(array: object): void };
  hasVisibleVertices: boolean;
}

interface LabelState {
  readonly placed: boolean;
}

/** Which labels stand, by the number that each has in all tiles. */
interface LabelPlacement {
  readonly opacities: Readonly<Record<number, { readonly text: LabelState; readonly icon: LabelState }>>;
}

export interface InnerSource {
  readonly minzoom?: number;
  readonly maxzoom?: number;
  /** Only of pictures. */
  texture?: object | null;
  boundsBuffer?: object | null;
}

/** Tiles by their key. */
export type RetainedTiles = Record<string, { readonly overscaledZ: number }>;

export interface TileManager {
  /** Of its source. */
  readonly id: string;
  readonly used: boolean;
  readonly _source: InnerSource;
  /** Of all tiles that the view needs or shows. */
  getIds(): string[];
  getRenderableIds(symbols: boolean): string[];
  getTileByID(key: string): InnerTile | undefined;
  clearTiles(): void;
  _removeTile(key: string): void;
  /** Puts finer tiles in place of missing ones, and answers which of these they do not cover. */
  _retainLoadedChildren(
    retained: RetainedTiles,
    missing: ReadonlySet<{ readonly overscaledZ: number }>,
  ): ReadonlySet<object>;
}

export interface InnerLayer {
  readonly id: string;
  readonly type: string;
  readonly source?: string;
  readonly visibility?: string;
  readonly implementation?: object;
  /** Made anew whenever a value of the style may be another. */
  readonly paint?: object;
  readonly layout?: object;
  isHidden(zoom: number): boolean;
  /** Drawn tile by tile, each within its edges. */
  isTileClipped(): boolean;
  getLayoutProperty?(name: string): unknown;
  onAdd?(map: MapRenderer): void;
}

interface ImageManager {
  atlasTexture: object | null;
  /** For a tile that is laid out with them. */
  getImages?(names: readonly string[]): Promise<object>;
}

export interface InnerStyle {
  readonly map: MapRenderer;
  /** Another one after each placement. */
  readonly placement?: LabelPlacement;
  _order: readonly string[];
  readonly _layers: Readonly<Record<string, InnerLayer>>;
  readonly _layerOrderChanged: boolean;
  readonly tileManagers: Readonly<Record<string, TileManager>>;
  readonly imageManager: ImageManager;
  readonly lineAtlas: { texture: object | null; dirty: boolean };
  readonly projection?: { _cachedMesh?: object | null };
  /** Drawn in every frame, also where none shows. */
  readonly sky?: { mesh?: object | null } | null;
  _updatePlacement(camera: InnerCamera, ...rest: readonly unknown[]): boolean;
  queryRenderedFeatures(...args: readonly unknown[]): unknown;
}

export interface InnerCamera {
  readonly zoom: number;
  readonly bearing: number;
  readonly pitch: number;
  readonly width: number;
  readonly height: number;
  readonly worldSize: number;
  readonly center: LngLat;
  readonly centerOffset: { readonly x: number; readonly y: number };
  getProjectionDataForCustomLayer(isGlobe: boolean): object;
  setCenter(to: LngLat): void;
}

/** As the renderer names a tile that it draws. */
export interface InnerTileId {
  readonly key: string;
  readonly canonical: { readonly z: number; readonly x: number; readonly y: number };
}

export interface InnerPainter {
  readonly context: {
    readonly gl: WebGL2RenderingContext;
    /** What it remembers of the context's state holds no longer. */
    setDirty?(): void;
  };
  readonly transform: InnerCamera;
  /** Of the frame. */
  readonly style?: InnerStyle;
  readonly currentLayer: number;
  /** Whose tiles are masked just now. */
  currentStencilSource: string | undefined;
  readonly renderPass: string;
  render(style: InnerStyle, options: object): void;
  renderLayer(
    painter: InnerPainter,
    tiles: unknown,
    layer: InnerLayer,
    /** Where the layer has tiles. */
    places: readonly InnerTileId[] | undefined,
    ...rest: readonly unknown[]
  ): void;
  _renderTileClippingMasks(
    layer: InnerLayer,
    tiles: readonly InnerTileId[] | undefined,
    ...rest: readonly unknown[]
  ): void;
}

interface RunningEase {
  readonly duration?: number;
}

interface InnerMap {
  readonly style?: InnerStyle;
  readonly painter: InnerPainter;
  readonly transform: InnerCamera;
  /** What moves the camera, run before each frame. */
  readonly _renderTaskQueue?: { run(time: number): void };
  _easeStart?: number;
  _easeOptions?: RunningEase;
  _maxCanvasSize: [number, number];
  /** Its own words, by their keys. */
  readonly _locale?: Record<string, string>;
  _contextLost: EventListener;
  _contextRestored: EventListener;
  _setupPainter(): void;
  _render(time: number): unknown;
  _update(style?: boolean): unknown;
}

export const insideOf = (map: MapRenderer): InnerMap => map as unknown as InnerMap;

/**
 * The canvas in CSS pixels, as the renderer keeps it. Asked of the page within a frame, the same figures would make it lay
 * everything out anew.
 */
export function mapSize(map: MapRenderer): { readonly width: number; readonly height: number } {
  return insideOf(map).transform;
}

/** The shared methods of an object's class, when every one that is named is there. */
export function classOf<Inner extends object>(instance: Inner | undefined, ...names: (keyof Inner)[]): Inner | null {
  const shared: unknown = instance && Object.getPrototypeOf(instance);
  if (typeof shared !== "object" || shared === null) return null;
  return names.every((name) => typeof Reflect.get(shared, name) === "function") ? (shared as Inner) : null;
}

const WRAPPED = Symbol("wrapped by the chart");

/** Marks a class as wrapped. Answers whether it was not yet: a step is wrapped once for the whole page. */
export function wrapOnce(shared: object, name: string): boolean {
  const wrapped: Set<string> = Reflect.get(shared, WRAPPED) ?? new Set();
  if (wrapped.has(name)) return false;
  Reflect.set(shared, WRAPPED, wrapped.add(name));
  return true;
}

interface InnerHandler {
  enable(): void;
  disable(): void;
}

/** A second tap that is held and drawn up or down zooms. */
export const tapDragZoomOf = (map: MapRenderer): InnerHandler | undefined =>
  Reflect.get(map.touchZoomRotate, "_tapDragZoom");
