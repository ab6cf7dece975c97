// The places of sailors on the chart, a layer for each kind.
import type { Feature } from "geojson";
import { PLACE_KINDS, type PlaceKind } from "../../../src/places/placeKinds.ts";
import type { ShownPlace } from "../../../src/places/shownPlace.ts";
import { iconPartOf } from "../callout/symbolIcon.ts";
import type { ChartGroup, ChartHost, ChartLook, ScreenPoint } from "../map/chartHost.ts";
import { setPaint } from "../map/chartPalette.ts";
import { pointFeature } from "../map/features.ts";
import { project } from "../map/project.ts";
import type { TapHit, TappableThings } from "../map/tapOrder.ts";
import { besideMarks, hasAllMarks, IN_PLACE, markRoom } from "./clearOfMarks.ts";
import { DISC_PX, type DiscStyle, imageId, PHOTO_PX, photoOfImage, placeImage } from "./placeImages.ts";
import { PHOTO_ZOOM, PlacePhotos } from "./placePhotos.ts";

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
/** A new disc waits no longer for the marks that it may have to stand beside. */
const LONGEST_WAIT_MS = 3000;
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
  /** How far the disc of a place stands beside it, at its full size. */
  private asides: ReadonlyMap<string, ScreenPoint> = new Map();
  /** In view, and not seen yet: the marks about them are still on their way. */
  private readonly waiting = new Set<string>();
  /** Photos that came or went since the places were drawn. */
  private readonly newPhotos = new Set<string>();

  readonly photos: PlacePhotos;

  constructor(select: (id: string) => void, readPhoto: (photoId: string) => Promise<Blob | null>) {
    this.select = select;
    this.photos = new PlacePhotos(readPhoto, (photo) => {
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
      ...{ id: RING.layer, type: "circle", source: RING.source },
      paint: { "circle-radius": ["get", "radiusPx"], "circle-opacity": 0.6, "circle-stroke-width": 3 },
    });
    for (const kind of [...PLACE_KINDS].reverse()) {
      host.addLayer({
        id: layerOf(kind),
        type: "symbol",
        source: SOURCE,
        filter: ["==", ["get", "type"], kind],
        layout: {
          "icon-allow-overlap": true,
          // It lies over the names, and takes none away.
          "icon-ignore-placement": true,
          "icon-padding": 0,
          "icon-size": ["interpolate", ["linear"], ["zoom"], ...SIZES.flat()],
          "icon-offset": ["array", "number", 2, ["get", "aside"]],
          "symbol-sort-key": ["get", "rank"],
        },
        paint: { "icon-opacity": ["case", ["get", "waits"], 0, ["get", "faded"], 0.5, 1] },
      });
    }
    const { map } = host;
    map.on("styleimagemissing", ({ id }) => {
      if (map.hasImage(id)) return;
      const pixelRatio = Math.min(MOST_RATIO, Math.max(1, devicePixelRatio));
      const image = placeImage(id, pixelRatio, (photo) => this.photos.get(photo));
      if (image) map.addImage(id, image, { pixelRatio });
    });
    this.standFirst(this.places);
    this.draw();
    this.ring(this.ringed);
    this.showKinds();
  }

  /** Marks the place that is looked at; null: none. */
  ring(place: ShownPlace | null): void {
    this.ringed = place;
    // No wider than its disc needs it: the danger that it stands beside stays in sight.
    const features = place ? [pointFeature(place, { radiusPx: halfOf(place) + RING.gapPx })] : [];
    this.host?.put(RING.source, { type: "FeatureCollection", features });
    this.setRingAside();
  }

  private setRingAside(): void {
    const { host, ringed } = this;
    if (!host || !ringed) return;
    const { x, y } = this.asideOf(ringed);
    const size = sizeAt(host.map.getZoom());
    setPaint(host.map, RING.layer, { "circle-translate": [x * size, y * size] });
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
    const before = this.byId;
    this.places = places;
    this.byId = new Map(places.map((place) => [place.id, place]));
    this.standFirst(places.filter(({ id }) => !before.has(id)));
    this.draw();
    this.setRingAside();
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
    const seen = found.filter(({ properties }) => !this.waiting.has(String(properties.id)));
    const places = new Set(seen.flatMap(({ properties }) => this.byId.get(String(properties.id)) ?? []));
    const awayPx = (place: ShownPlace) => {
      const { lat, lon } = place;
      const at = project(map, lon, lat);
      const aside = this.asideOf(place);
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

  /** Discs give way to the signs of dangers and aids that the chart draws about them. */
  keepClearOfMarks(): void {
    if (!this.host || this.places.length === 0) return;
    const moved = this.findRoom(this.host);
    if (moved.length === 0) return;
    this.drawAgain(moved);
    this.setRingAside();
    this.stand();
  }

  /** A disc that is new in view is first seen where it stays: on a danger it would hide it, and then hop aside. */
  private standFirst(places: readonly ShownPlace[]): void {
    const { host, waiting } = this;
    if (!host || places.length === 0) return;
    const isInView = host.inView(0);
    const inView = places.filter(({ lon, lat }) => isInView(lon, lat));
    if (inView.length === 0) return;
    for (const { id } of inView) waiting.add(id);
    this.findRoom(host);
    if (waiting.size === 0) return;
    setTimeout(() => {
      const late = inView.filter(({ id }) => waiting.delete(id)).flatMap(({ id }) => this.byId.get(id) ?? []);
      if (late.length > 0) this.drawAgain(late);
    }, LONGEST_WAIT_MS);
  }

  /** Answers which places are to be drawn anew. */
  private findRoom(host: ChartHost): readonly ShownPlace[] {
    const { map } = host;
    const size = sizeAt(map.getZoom());
    const besideOf = besideMarks(markRoom(map));
    const isInView = host.inView(0);
    const isWhole = hasAllMarks(map);
    const asides = new Map(this.asides);
    const moved = this.places.filter((place) => {
      const { id, lon, lat } = place;
      if (!isInView(lon, lat)) return false;
      const { x, y } = besideOf(project(map, lon, lat), halfOf(place) * size);
      // Its danger may still be on its way: back in place, the disc would lie on it.
      if (!isWhole && !x && !y) return false;
      const isNew = this.waiting.delete(id);
      const before = this.asideOf(place);
      if (Math.hypot(x - before.x * size, y - before.y * size) < LEAST_MOVE_PX) return isNew;
      asides.set(id, { x: x / size, y: y / size });
      return true;
    });
    this.asides = asides;
    return moved;
  }

  private asideOf({ id }: ShownPlace): ScreenPoint {
    return this.asides.get(id) ?? IN_PLACE;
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
        const { x, y } = this.asideOf(place);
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
    const { x, y } = this.asideOf(place);
    const drawn = { rank: rankOf(place), icon: this.iconOf(place), faded, aside: [x, y], waits: this.waiting.has(id) };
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
