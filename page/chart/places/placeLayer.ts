// The places of sailors on the chart, a layer for each kind.
import type { Feature } from "geojson";
import type { ExpressionSpecification } from "maplibre-gl";
import { MARK_ZOOMS } from "../../../src/chart/markTiles/markTileUrl.ts";
import { PLACE_KINDS, type PlaceKind } from "../../../src/places/placeKinds.ts";
import type { ShownPlace } from "../../../src/places/shownPlace.ts";
import { iconPartOf } from "../callout/symbolIcon.ts";
import type { ChartGroup, ChartHost, ChartLook, ScreenPoint } from "../map/chartHost.ts";
import { setPaint } from "../map/chartPalette.ts";
import { pointFeature } from "../map/features.ts";
import { project } from "../map/project.ts";
import type { TapHit, TappableThings } from "../map/tapOrder.ts";
import { ChartPhotos, PHOTO_ZOOM } from "./chartPhotos.ts";
import { besideMarks, IN_PLACE, knownMarks, markRoom } from "./clearOfMarks.ts";
import { DISC_PX, type DiscStyle, imageId, PHOTO_PX, photoOfImage, placeImage } from "./placeImages.ts";

const SOURCE = "destination-src";
/** Around the place whose card is open. */
const RING = { source: "destination-ring-src", layer: "destination-ring", gapPx: 3 } as const;
const layerOf = (kind: PlaceKind): string => `destination-${kind}`;
/** The first kind lies on top. */
export const PLACES_TOP_LAYER = layerOf(PLACE_KINDS[0]);
const MOST_RATIO = 3;
/** A finger's reach around the middle of a disc. */
const REACH_PX = DISC_PX / 2 + 6;
/** Less is not seen, and not worth a change. */
const LEAST_MOVE_PX = 1;
/** A disc in view waits no longer for the marks that it may have to stand beside. */
const LONGEST_WAIT_MS = 3000;
/** Nearer in by more, other marks may lie beneath a disc. With none, all would go for a while with each step nearer. */
const LEVELS_AHEAD = 2;
const MOST_ZOOM = 24;

/** How far a disc stands beside its place, at its full size, and the last zoom at which it is drawn. */
interface DiscStand extends ScreenPoint {
  readonly to: number;
}

const NOT_DRAWN: DiscStand = { ...IN_PLACE, to: -1 };
const IS_DRAWN: ExpressionSpecification = [">=", ["get", "to"], ["zoom"]];

/** Of the discs at some zooms. */
const SIZES = [
  [5, 0.5],
  [10, 0.85],
  [13, 1],
] as const;

function sizeAt(zoom: number): number {
  const [first, ...others] = SIZES;
  let [fromZoom, from]: readonly [number, number] = first;
  for (const [toZoom, to] of others) {
    if (zoom < toZoom) return from + (to - from) * Math.max(0, (zoom - fromZoom) / (toZoom - fromZoom));
    [fromZoom, from] = [toZoom, to];
  }
  return from;
}

export class PlaceLayer implements ChartGroup, TappableThings {
  readonly name = "places";
  private readonly select: (id: string) => void;
  private host: ChartHost | null = null;
  private places: readonly ShownPlace[] = [];
  private byId = new Map<string, ShownPlace>();
  private hidden: ReadonlySet<PlaceKind> = new Set();
  private ringed: ShownPlace | null = null;
  private readonly stands = new Map<string, DiscStand>();
  /** Since when discs in view wait for the marks about them. */
  private awaited: ReadonlyMap<string, number> = new Map();
  private lookAgain: ReturnType<typeof setTimeout> | undefined;
  private lookedZoom = 0;
  /** Photos that came or went since the places were drawn. */
  private readonly newPhotos = new Set<string>();

  readonly photos: ChartPhotos;

  constructor(select: (id: string) => void, readPhoto: (photoId: string) => Promise<Blob | null>) {
    this.select = select;
    this.photos = new ChartPhotos(readPhoto, (photo) => {
      this.dropImages(photo);
      this.newPhotos.add(photo);
      this.host?.art.soon("photos of places", () => this.drawPhotos());
    });
  }

  addLayers(host: ChartHost): void {
    this.host = host;
    host.addSource(SOURCE);
    host.addSource(RING.source);
    host.addLayer({
      ...{ id: RING.layer, type: "circle", source: RING.source, filter: IS_DRAWN },
      paint: {
        ...{ "circle-radius": ["get", "radiusPx"], "circle-opacity": 0.6, "circle-stroke-width": 3 },
        // With its disc, which jumps.
        "circle-translate-transition": { duration: 0 },
      },
    });
    for (const kind of [...PLACE_KINDS].reverse()) {
      host.addLayer({
        id: layerOf(kind),
        type: "symbol",
        source: SOURCE,
        filter: ["all", ["==", ["get", "type"], kind], IS_DRAWN],
        layout: {
          "icon-allow-overlap": true,
          // It lies over the names, and takes none away.
          "icon-ignore-placement": true,
          "icon-padding": 0,
          "icon-size": ["interpolate", ["linear"], ["zoom"], ...SIZES.flat()],
          "icon-offset": ["array", "number", 2, ["get", "aside"]],
          "symbol-sort-key": ["get", "rank"],
        },
        paint: { "icon-opacity": ["case", ["get", "faded"], 0.5, 1] },
      });
    }
    const { map } = host;
    map.on("styleimagemissing", ({ id }) => {
      if (map.hasImage(id)) return;
      const pixelRatio = Math.min(MOST_RATIO, Math.max(1, devicePixelRatio));
      const image = placeImage(id, pixelRatio, (photo) => this.photos.get(photo));
      if (image) map.addImage(id, image, { pixelRatio });
    });
    this.findRoom(host);
    this.draw();
    this.ring(this.ringed);
    this.showKinds();
  }

  /** Marks the place that is looked at; null: none. */
  ring(place: ShownPlace | null): void {
    this.ringed = place;
    this.drawRing();
  }

  /** Around its disc, and with it: without one it would lie on the danger. */
  private drawRing(): void {
    const { host, ringed } = this;
    if (!host) return;
    const { x, y, to } = ringed ? this.standOf(ringed) : NOT_DRAWN;
    // No wider than its disc needs it: the danger that it stands beside stays in sight.
    const features = ringed ? [pointFeature(ringed, { radiusPx: halfOf(ringed) + RING.gapPx, to })] : [];
    host.put(RING.source, { type: "FeatureCollection", features });
    const size = sizeAt(host.map.getZoom());
    if (ringed) setPaint(host.map, RING.layer, { "circle-translate": [x * size, y * size] });
  }

  recolour({ theme, vessel }: ChartLook): void {
    const map = this.host?.map;
    if (map) setPaint(map, RING.layer, { "circle-color": vessel.casing, "circle-stroke-color": vessel.core });
    for (const kind of PLACE_KINDS) {
      if (map?.getLayer(layerOf(kind))) {
        map.setLayoutProperty(layerOf(kind), "icon-image", ["concat", ["get", "icon"], theme]);
      }
    }
  }

  show(places: readonly ShownPlace[]): void {
    // They are told anew with each look at the backend.
    if (places.length === this.places.length && places.every((place, i) => place === this.places[i])) return;
    this.places = places;
    this.byId = new Map(places.map((place) => [place.id, place]));
    for (const id of this.stands.keys()) if (!this.byId.has(id)) this.stands.delete(id);
    if (this.host) this.findRoom(this.host);
    this.draw();
    this.stand();
    this.wantPhotos();
  }

  hideKinds(hidden: readonly PlaceKind[]): void {
    if (hidden.length === this.hidden.size && hidden.every((kind) => this.hidden.has(kind))) return;
    this.hidden = new Set(hidden);
    this.showKinds();
  }

  hitsAt({ x, y }: ScreenPoint): readonly TapHit[] {
    const map = this.host?.map;
    const layers = PLACE_KINDS.map(layerOf).filter((id) => map?.getLayer(id));
    if (!map || layers.length === 0) return [];
    const found = map.queryRenderedFeatures(
      [
        [x - REACH_PX, y - REACH_PX],
        [x + REACH_PX, y + REACH_PX],
      ],
      { layers },
    );
    const places = new Set(found.flatMap(({ properties }) => this.byId.get(String(properties.id)) ?? []));
    const awayPx = (place: ShownPlace) => {
      const { lat, lon } = place;
      const at = project(map, lon, lat);
      const aside = this.standOf(place);
      const size = sizeAt(map.getZoom());
      return Math.hypot(at.x + aside.x * size - x, at.y + aside.y * size - y);
    };
    const iconOf = (id: string) => {
      const drawn = found.find(({ properties }) => properties.id === id);
      const part = drawn && iconPartOf(drawn, 0);
      return part ? { icon: [part] } : {};
    };
    return [...places]
      .sort((a, b) => awayPx(a) - awayPx(b))
      .map(({ id, name, lat, lon }) => ({
        ...{ key: id, label: name, lat, lon, ...iconOf(id) },
        select: () => this.select(id),
      }));
  }

  /** Discs are drawn once the marks about them are known, and beside the signs of dangers and aids. */
  keepClearOfMarks(): void {
    const { host } = this;
    if (!host) return;
    const changed = this.findRoom(host);
    if (changed.length > 0) this.drawAgain(changed);
  }

  /** Answers which discs are to be drawn anew. */
  private findRoom(host: ChartHost): readonly ShownPlace[] {
    const { map } = host;
    const zoom = map.getZoom();
    const size = sizeAt(zoom);
    // A pan brings no other marks to the discs that are drawn.
    const isPan = map.isMoving() && zoom === this.lookedZoom;
    this.lookedZoom = zoom;
    const to = zoom >= MARK_ZOOMS.marksMax ? MOST_ZOOM : Math.floor(zoom) + LEVELS_AHEAD;
    const isKnown = knownMarks(map);
    let besideOf: ReturnType<typeof besideMarks> | undefined;
    const waiting: ShownPlace[] = [];
    let isAnyMoved = false;
    const changed = this.places.filter((place) => {
      const { id, lon, lat } = place;
      const before = this.standOf(place);
      const isDrawn = before.to >= Math.floor(zoom);
      if (isPan && isDrawn) return false;
      if (!isKnown(lon, lat)) {
        if (!isDrawn) waiting.push(place);
        return false;
      }
      besideOf ??= besideMarks(markRoom(map));
      const { x, y } = besideOf(project(map, lon, lat), halfOf(place) * size);
      const isMoved = Math.hypot(x - before.x * size, y - before.y * size) >= LEAST_MOVE_PX;
      if (!isMoved && to <= before.to) return false;
      isAnyMoved ||= isMoved;
      this.stands.set(id, isMoved ? { x: x / size, y: y / size, to } : { ...before, to });
      return true;
    });
    if (isAnyMoved) this.stand();
    const all = [...changed, ...this.endWait(host, waiting)];
    if (all.some(({ id }) => id === this.ringed?.id)) this.drawRing();
    return all;
  }

  /** Answers which discs are drawn where they are, since the marks about them do not come. */
  private endWait(host: ChartHost, waiting: readonly ShownPlace[]): readonly ShownPlace[] {
    const now = performance.now();
    const isInView = host.inView(0);
    const seen = waiting.filter(({ lon, lat }) => isInView(lon, lat));
    const sinceOf = ({ id }: ShownPlace) => this.awaited.get(id) ?? now;
    const isLate = (place: ShownPlace) => now - sinceOf(place) >= LONGEST_WAIT_MS;
    const late = seen.filter(isLate);
    for (const place of late) {
      this.stands.set(place.id, { ...this.standOf(place), to: Math.floor(host.map.getZoom()) });
    }
    const others = seen.filter((place) => !isLate(place));
    this.awaited = new Map(others.map((place) => [place.id, sinceOf(place)]));
    clearTimeout(this.lookAgain);
    if (others.length > 0) {
      const first = Math.min(...this.awaited.values());
      this.lookAgain = setTimeout(() => this.keepClearOfMarks(), first + LONGEST_WAIT_MS - now);
    }
    return late;
  }

  private standOf({ id }: ShownPlace): DiscStand {
    return this.stands.get(id) ?? NOT_DRAWN;
  }

  /** They are made anew when they are drawn. */
  private dropImages(photo: string): void {
    const map = this.host?.map;
    for (const id of map?.listImages() ?? []) if (photoOfImage(id) === photo) map?.removeImage(id);
  }

  private showKinds(): void {
    for (const kind of PLACE_KINDS) this.host?.setVis(layerOf(kind), !this.hidden.has(kind));
    this.stand();
  }

  private stand(): void {
    const shown = this.places.filter(({ kind }) => !this.hidden.has(kind));
    this.host?.stand(
      this.name,
      shown.map((place) => {
        const { x, y } = this.standOf(place);
        return { lon: place.lon, lat: place.lat, halfPx: halfOf(place), ...((x || y) && { asidePx: x, risePx: -y }) };
      }),
    );
  }

  /** Of those in sight. */
  wantPhotos(): void {
    const { host } = this;
    if (!host || host.map.getZoom() < PHOTO_ZOOM) return;
    const isInView = host.inView(0);
    const seen = this.places.filter(({ kind, lon, lat }) => !this.hidden.has(kind) && isInView(lon, lat));
    this.photos.want(seen.flatMap(({ photos: [first] }) => first?.id ?? []));
  }

  private draw(): void {
    // The best known lie on top, and the user's own over all.
    const sorted = [...this.places].sort((a, b) => knownBy(a) - knownBy(b));
    const features = sorted.map((place) => this.featureOf(place));
    this.newPhotos.clear();
    this.host?.put(SOURCE, { type: "FeatureCollection", features });
  }

  /** Thousands of others stay as they are. */
  private drawPhotos(): void {
    const places = this.places.filter(({ photos: [first] }) => first && this.newPhotos.has(first.id));
    this.newPhotos.clear();
    this.drawAgain(places);
  }

  private drawAgain(places: readonly ShownPlace[]): void {
    const features = places.map((place) => this.featureOf(place));
    this.host?.put(SOURCE, { type: "FeatureCollection", features }, undefined, true);
  }

  private featureOf(place: ShownPlace): Feature {
    const { id, name, kind: type } = place;
    const faded = place.flag_state !== null;
    const { x, y, to } = this.standOf(place);
    const drawn = { rank: rankOf(place), icon: this.iconOf(place), faded, aside: [x, y], to };
    return { ...pointFeature(place, { id, name, type, ...drawn }), id };
  }

  private iconOf(place: ShownPlace): string {
    const photo = place.photos[0]?.id;
    return imageId(place.kind, styleOf(place), photo !== undefined && this.photos.get(photo) ? photo : "");
  }
}

const halfOf = ({ photos }: ShownPlace): number => (photos.length > 0 ? PHOTO_PX : DISC_PX) / 2;

const knownBy = ({ pending = false, review_n }: ShownPlace): number => (pending ? 1e6 : review_n);

/** In few steps: the renderer draws each by itself, in every frame, and keeps the source's order within it. */
const rankOf = (place: ShownPlace): number => Math.ceil(Math.log2(1 + knownBy(place)));

function styleOf({ pending, facts }: ShownPlace): DiscStyle {
  if (pending) return "own";
  return facts.port_of_entry ? "entry" : "plain";
}
