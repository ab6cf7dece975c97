// The posts of sailors on the chart, as pins.
import type { MapPost } from "../../../src/social/mapPost.ts";
import type { ChartGroup, ChartHost, ChartLook, ScreenPoint } from "../map/chartHost.ts";
import { pointFeature } from "../map/features.ts";
import { project } from "../map/project.ts";
import type { TapHit, TappableThings } from "../map/tapOrder.ts";
import { PIN_PX, type PostBadge, pinId, postPinImage } from "./postImages.ts";

const SOURCE = "posts-src";
export const POSTS_LAYER = "posts";
const MOST_RATIO = 3;
/** A finger's reach around the pin. */
const REACH_PX = 6;
const DAY_MS = 86_400_000;

export interface PostLayerHost {
  readonly select: (id: string) => void;
  /** Comments to the post that were not read yet. */
  readonly unread: (id: string) => number;
}

/**
 * A list that is shown before addLayers() stays in `posts` and is drawn at the end of that call.
 * Each show() replaces all features of the source, and draw() then tells the host anew where the
 * pins stand.
 */
export class PostLayer implements ChartGroup, TappableThings {
  readonly name = "posts";
  private readonly owner: PostLayerHost;
  private host: ChartHost | null = null;
  private posts: readonly MapPost[] = [];
  private isShown = true;

  constructor(owner: PostLayerHost) {
    this.owner = owner;
  }

  addLayers(host: ChartHost): void {
    this.host = host;
    host.addSource(SOURCE);
    host.addLayer({
      id: POSTS_LAYER,
      type: "symbol",
      source: SOURCE,
      layout: {
        "icon-anchor": "bottom",
        "icon-allow-overlap": true,
        // It lies over the names, and takes none away.
        "icon-ignore-placement": true,
        "icon-padding": 0,
        "symbol-sort-key": ["get", "rank"],
      },
    });
    const { map } = host;
    // Pins are painted when the renderer misses their id. An id that postPinImage() does not know
    // is left alone. The ratio is kept between 1 and 3: a screen at 0.8 gets 1, one at 4 gets 3.
    map.on("styleimagemissing", ({ id }) => {
      if (map.hasImage(id)) return;
      const pixelRatio = Math.min(MOST_RATIO, Math.max(1, devicePixelRatio));
      const image = postPinImage(id, pixelRatio);
      if (image) map.addImage(id, image, { pixelRatio });
    });
    this.draw();
  }

  recolour({ theme }: ChartLook): void {
    const { map } = this.host ?? {};
    if (!map?.getLayer(POSTS_LAYER)) return;
    // The theme joins here and not in the features, so a change of theme needs no new source data.
    // "post-event-" + "night" + "-unread" makes "post-event-night-unread", which postPinImage()
    // takes apart again.
    map.setLayoutProperty(POSTS_LAYER, "icon-image", ["concat", ["get", "icon"], theme, ["get", "badge"]]);
  }

  show(posts: readonly MapPost[]): void {
    this.posts = posts;
    this.draw();
  }

  setShown(isShown: boolean): void {
    this.isShown = isShown;
    this.host?.setVis(POSTS_LAYER, isShown);
    this.stand();
  }

  private stand(): void {
    // The tip is on the place, so the middle of the body is 8 + 30 / 2 = 23 CSS pixels higher.
    const [halfPx, risePx] = [PIN_PX.width / 2, PIN_PX.pointer + PIN_PX.width / 2];
    const shown = this.isShown ? this.posts : [];
    this.host?.stand(
      this.name,
      shown.map(({ lon, lat }) => ({ lon, lat, halfPx, risePx })),
    );
  }

  hitsAt({ x, y }: ScreenPoint): readonly TapHit[] {
    const { host, posts } = this;
    if (!host?.map.getLayer(POSTS_LAYER)) return [];
    const found = host.map.queryRenderedFeatures(
      [
        [x - REACH_PX, y - REACH_PX],
        [x + REACH_PX, y + REACH_PX],
      ],
      { layers: [POSTS_LAYER] },
    );
    // A set, since a pin near a tile's edge may be found more than once.
    const ids = new Set(found.map(({ properties }) => properties.id));
    const awayPx = ({ lat, lon }: MapPost) => {
      const tip = project(host.map, lon, lat);
      // Measured to the middle of the body, 23 pixels above the tip, since y grows downwards.
      return Math.hypot(tip.x - x, tip.y - PIN_PX.pointer - PIN_PX.width / 2 - y);
    };
    return posts
      .filter(({ id }) => ids.has(id))
      .sort((a, b) => awayPx(a) - awayPx(b))
      .map(({ id, title, lat, lon }) => ({ key: id, label: title, lat, lon, select: () => this.owner.select(id) }));
  }

  private draw(): void {
    // The newest lie on top, and the user's own that wait over all.
    const sorted = [...this.posts].sort(
      (a, b) => Number(a.pending !== null) - Number(b.pending !== null) || a.createdAt - b.createdAt,
    );
    // Pins of one day share a rank, and within it the source's order decides: the sort above and
    // rankOf() must agree.
    const features = sorted.map((post) =>
      pointFeature(post, { id: post.id, icon: pinId(post.kind), badge: this.badgeOf(post), rank: rankOf(post) }),
    );
    this.host?.put(SOURCE, { type: "FeatureCollection", features });
    this.stand();
  }

  private badgeOf({ id, pending, seen }: MapPost): PostBadge {
    // Waiting goes before unread. A post that was seen becomes unread again when comments come.
    if (pending) return "-publishing";
    return seen && this.owner.unread(id) === 0 ? "" : "-unread";
  }
}

/** In few steps: the renderer draws each by itself, in every frame, and keeps the source's order within it. */
const rankOf = ({ pending, createdAt }: MapPost): number => (pending ? 1e6 : Math.floor(createdAt / DAY_MS));
