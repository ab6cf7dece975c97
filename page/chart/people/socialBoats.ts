// Friends' boats, those of a flotilla, and boats that show themselves to everybody.
import type { Feature, Position } from "geojson";
import type { LatLon } from "../../../src/geo.ts";
import type { IconPart } from "../callout/symbolIcon.ts";
import { MovingLabels } from "../labels/movingLabels.ts";
import { type NameBox, TakenRoom } from "../labels/takenRoom.ts";
import { casedLine, recolourCasedLine } from "../map/casedLine.ts";
import type { ChartGroup, ChartHost, ChartLook, LinePalette, ScreenPoint } from "../map/chartHost.ts";
import { setPaint } from "../map/chartPalette.ts";
import { lineFeature, pointFeature, shapeIs } from "../map/features.ts";
import { project } from "../map/project.ts";
import { drawnImage } from "../overlays/drawnImage.ts";
import { CourseLineLayer } from "../ownShip/courseLineLayer.ts";
import { type Course, DrawnCourse } from "../ownShip/drawnCourse.ts";
import { type HullBoat, HullLayer } from "../ownShip/hullLayer.ts";
import { mapSize } from "../renderer/rendererInside.ts";
import { fadedWhenStale } from "./crewMarks.ts";
import "./socialBoats.css";

export interface SharedBoat extends LatLon {
  readonly id: string;
  readonly kind: string;
  /** Degrees true. */
  readonly heading: number | null;
  /** Her position is of now. */
  readonly live: boolean;
  /** Somebody put her there by hand. */
  readonly placed: boolean;
  readonly caption: string;
  readonly track: readonly Position[];
}

/** `words` and `look`: as the element has them. */
interface Caption {
  readonly element: HTMLElement;
  words: string;
  look: string;
  /** It would lie over another one. */
  isCrowded: boolean;
}

/**
 * `at` is null when the id that was hit is not among the current boats.
 */
interface SocialHit {
  readonly id: string;
  readonly at: LatLon | null;
  /** Her hull, where one is drawn. */
  readonly icon: IconPart | null;
}

const SOURCE = "social-src";
const PUBLIC_ICON = "social-public-icon";
const REACH_PX = 14;
const CAPTION_REACH_PX = 6;
const STALE_OPACITY = 0.5;
/** A caption begins beside its boat; long ones take a second line. */
const CAPTION = { leftPx: 12, mostPx: 192, letterPx: 7.5, stepPx: 18 } as const;
/** About the middle of the own boat. */
const OWN_BOAT_PX = 16;

/**
 * The flotilla's colours are used for hulls alone; dots, the track, the course line and the public
 * icon take the friend's in either theme.
 */
const PALETTES: Readonly<Record<"day" | "night", Readonly<Record<"friend" | "flotilla", LinePalette>>>> = {
  day: { friend: { core: "#0a5877", casing: "#ffffff" }, flotilla: { core: "#6a3d8f", casing: "#ffffff" } },
  night: { friend: { core: "#7fb0bf", casing: "#081019" }, flotilla: { core: "#b39ac9", casing: "#081019" } },
};

export class SocialBoats implements ChartGroup {
  readonly name = "friends' boats";
  private readonly hulls = new HullLayer("social-boat");
  private readonly course = new DrawnCourse(new CourseLineLayer("social-cog-line"));
  private host: ChartHost | null = null;
  private boats: readonly SharedBoat[] = [];
  private selected: string | null = null;
  private movingLabels: MovingLabels | null = null;
  /**
   * By boat id. An element lives as long as its boat stays in the list, and is reused when only
   * her position or words change.
   */
  private readonly captions = new Map<string, Caption>();
  private readonly ownBoat: () => LatLon | null;

  /** `ownBoat`: where she is drawn. */
  constructor(ownBoat: () => LatLon | null = () => null) {
    this.ownBoat = ownBoat;
  }

  addLayers(host: ChartHost): void {
    this.host = host;
    this.movingLabels = new MovingLabels(host.map);
    // Room between captions is measured in pixels, so a zoom can free some and crowd others
    // without new data.
    host.map.on("moveend", () => this.thinCaptions());
    // One source feeds the track, the dots and the public icons; each layer picks its features by
    // the properties that boatFeature and trackFeature write.
    host.addSource(SOURCE);
    const track = casedLine({
      id: "social-track",
      source: SOURCE,
      filter: ["==", ["get", "track"], true],
      layout: { "line-join": "round", "line-cap": "round" },
      casing: { "line-width": 4.4, "line-opacity": 0.6 },
      core: { "line-width": 2, "line-opacity": 0.85 },
    });
    for (const layer of [...track, this.hulls]) host.addLayer(layer);
    this.course.addTo(host);
    // For boats that are not public and have no heading. With a heading they carry `dir` and are
    // drawn as hulls instead.
    host.addLayer({
      id: "social-dot",
      type: "circle",
      source: SOURCE,
      filter: ["all", shapeIs("Point"), ["!=", ["get", "kind"], "public"], ["!", ["has", "dir"]]],
      paint: { "circle-radius": 5, "circle-stroke-width": 2, "circle-opacity": fadedWhenStale(1) },
    });
    // The image is made before the layer that names it, so that MapLibre finds it when the layer
    // is first drawn.
    this.drawPublicIcon(host.look);
    // `rot` is missing where the heading is unknown; the icon then falls back to 0 and points
    // north.
    host.addLayer({
      id: "social-public",
      type: "symbol",
      source: SOURCE,
      filter: ["==", ["get", "kind"], "public"],
      layout: {
        "icon-image": PUBLIC_ICON,
        "icon-rotate": ["coalesce", ["get", "rot"], 0],
        "icon-rotation-alignment": "map",
        "icon-allow-overlap": true,
      },
      paint: { "icon-opacity": fadedWhenStale(1) },
    });
  }

  recolour(look: ChartLook): void {
    const map = this.host?.map;
    if (!map) return;
    const { friend } = PALETTES[look.theme];
    this.course.line.setPalette(friend);
    recolourCasedLine(map, "social-track", friend.core, friend.casing);
    setPaint(map, "social-dot", { "circle-color": friend.core, "circle-stroke-color": friend.casing });
    this.drawPublicIcon(look);
    // Each hull carries its own palette, so a change of theme means handing over the boats again.
    this.drawHulls();
  }

  /**
   * The list is stored first because both drawing steps read it from the field.
   */
  setSocialBoats(boats: readonly SharedBoat[]): void {
    this.boats = boats;
    this.draw();
    this.drawCaptions();
  }

  /** The boat whose way shows. */
  setSocialSelected(id: string | null): void {
    if (id === this.selected) return;
    this.selected = id;
    this.draw();
  }

  setSocialCourse(course: Course | null): void {
    this.course.set(course);
  }

  private draw(): void {
    // The selected id may belong to no boat in the list, for instance before her data arrives.
    // Then no track is drawn, and it appears with the next list that holds her.
    const selected = this.boats.find(({ id }) => id === this.selected);
    const track = selected && selected.track.length > 1 ? [trackFeature(selected)] : [];
    this.host?.put(SOURCE, { type: "FeatureCollection", features: [...track, ...this.boats.map(boatFeature)] });
    this.drawHulls();
  }

  private drawHulls(): void {
    const palettes = PALETTES[this.host?.look.theme ?? "day"];
    this.hulls.setBoats(
      this.boats.flatMap(({ id, lon, lat, heading, kind, live }): HullBoat[] => {
        // These are shown by the map's own layers: public boats as icons, the others as dots.
        // Without this check a public boat would be drawn twice.
        if (heading === null || kind === "public") return [];
        const palette = kind === "flotilla" ? palettes.flotilla : palettes.friend;
        return [{ id, boat: { lon, lat, heading }, palette, alpha: live ? 1 : STALE_OPACITY }];
      }),
    );
  }

  private drawCaptions(): void {
    const { movingLabels, captions } = this;
    if (!movingLabels) return;
    // Captions of boats that left are removed first. Deleting the current entry while walking a
    // Map is allowed and skips none of the others.
    const given = new Set(this.boats.map(({ id }) => id));
    for (const [id, { element }] of captions) {
      if (given.has(id)) continue;
      movingLabels.remove(element);
      captions.delete(id);
    }
    // There may be a thousand, and most say what they said before: not even the elements are asked.
    const placed = this.boats.map((boat) => {
      let known = captions.get(boat.id);
      if (!known) {
        // Empty `words` and `look` match a fresh element, so the comparisons below write whatever
        // differs from that.
        known = { element: document.createElement("div"), words: "", look: "", isCrowded: false };
        captions.set(boat.id, known);
      }
      const { element } = known;
      // The remembered text and the element change in one statement, so they cannot drift apart.
      if (known.words !== boat.caption) element.textContent = known.words = boat.caption;
      const look = `qm-social-label ${boat.kind}${boat.live ? "" : " stale"}`;
      if (known.look !== look) element.className = known.look = look;
      return [element, boat] as const;
    });
    movingLabels.setAll(placed);
    // Comes last because new captions start out as not crowded and have to be hidden where they
    // find no room.
    this.thinCaptions();
  }

  /**
   * Hides captions by visibility and keeps the elements, so they can return at the next move. Runs
   * after new data and after each moveend.
   */
  private thinCaptions(): void {
    const { host, boats, captions } = this;
    if (!host) return;
    const placed = ({ lon, lat }: LatLon) => project(host.map, lon, lat);
    const free = captionsWithRoom(boats, placed, this.ownBoat());
    for (const { id } of boats) {
      const known = captions.get(id);
      const isCrowded = !free.has(id);
      // Touches the style only on a change, which matters with many boats and a call after every
      // move.
      if (!known || isCrowded === known.isCrowded) continue;
      known.isCrowded = isCrowded;
      known.element.style.visibility = isCrowded ? "hidden" : "";
    }
  }

  /** The boats whose mark or caption lies under a point. */
  socialBoatsAt(point: ScreenPoint): SocialHit[] {
    const { host } = this;
    if (!host) return [];
    const { x, y } = point;
    const hull = this.hulls.boatAt(point, REACH_PX);
    // Searches a square of 28 pixels a side about the point, for the marks that MapLibre draws
    // itself. Hulls are asked separately above.
    const marks = host.map.queryRenderedFeatures(
      [
        [x - REACH_PX, y - REACH_PX],
        [x + REACH_PX, y + REACH_PX],
      ],
      { layers: ["social-dot", "social-public"] },
    );
    // `point` counts from the map's corner, while element boxes count from the window's. With the
    // map starting at x 300, a tap at 50 is compared at 350.
    const box = host.map.getContainer().getBoundingClientRect();
    const captions = [...this.captions].filter(
      ([, { element, isCrowded }]) => !isCrowded && isUnder(element, x + box.x, y + box.y),
    );
    const ids = [hull, ...marks.map(({ properties }) => String(properties.id)), ...captions.map(([id]) => id)];
    // The Set drops repeats and keeps the first, so a hull comes before marks and marks before
    // captions. A boat hit by both mark and caption is answered once.
    return [...new Set(ids)].flatMap((id): SocialHit[] => {
      // boatAt may find no hull, which leaves a null at the head of the list.
      if (id === null) return [];
      const boat = this.boats.find((one) => one.id === id);
      return [{ id, at: boat ? { lon: boat.lon, lat: boat.lat } : null, icon: this.hulls.drawnAs(id) }];
    });
  }

  /** The boats in sight, and points along their captions: no other name lies on these. */
  obstacles(): readonly ScreenPoint[] {
    const { boats, captions, host } = this;
    if (!host) return [];
    const { width, height } = mapSize(host.map);
    return boats.flatMap(({ id, lon, lat, caption }): ScreenPoint[] => {
      const { x, y } = project(host.map, lon, lat);
      // Captions run to the right of and below their boat, so one that lies up to 192 pixels left
      // of the view or 18 above it can still reach in. Past the right or lower edge nothing can.
      if (x < -CAPTION.mostPx || x > width || y < -CAPTION.stepPx || y > height) return [];
      // A hidden caption takes no room, but the boat's own mark still does.
      if (captions.get(id)?.isCrowded) return [{ x, y }];
      // "Solveig" has 7 letters, so 52.5 pixels and 3 points, at 21, 39 and 57 pixels right of the
      // boat and 9 below her.
      const widePx = Math.min(CAPTION.mostPx, caption.length * CAPTION.letterPx);
      const along = Array.from({ length: Math.ceil(widePx / CAPTION.stepPx) }, (_, i) => ({
        x: x + CAPTION.leftPx + (i + 0.5) * CAPTION.stepPx,
        y: y + CAPTION.stepPx / 2,
      }));
      return [{ x, y }, ...along];
    });
  }

  /**
   * The selected id is kept: if that boat is listed again, her track shows again.
   */
  clear(): void {
    this.setSocialCourse(null);
    this.setSocialBoats([]);
  }

  /**
   * Filled with the casing colour and outlined with the core. The tip is at the top, so a rotation
   * of 0 points it north.
   */
  private drawPublicIcon({ theme }: ChartLook): void {
    if (!this.host) return;
    const { core, casing } = PALETTES[theme].friend;
    drawnImage(this.host.map, PUBLIC_ICON, 20, 24, (canvas) => {
      canvas.beginPath();
      canvas.moveTo(10, 3);
      canvas.lineTo(16, 20);
      canvas.lineTo(10, 16.5);
      canvas.lineTo(4, 20);
      canvas.closePath();
      canvas.lineWidth = 2;
      canvas.fillStyle = casing;
      canvas.fill();
      canvas.strokeStyle = core;
      canvas.stroke();
    });
  }
}

/**
 * Far out boats lie side by side: words over words say nothing, so the first keep their place, live boats before
 * others. None lies on the own boat.
 */
export function captionsWithRoom(
  boats: readonly Pick<SharedBoat, "id" | "lon" | "lat" | "live" | "caption">[],
  placed: (at: LatLon) => ScreenPoint,
  own: LatLon | null,
): ReadonlySet<string> {
  const taken = new TakenRoom();
  // Entered first, so no caption can claim this room, not even that of a live boat.
  if (own) taken.add(boxAbout(placed(own), OWN_BOAT_PX));
  const free = new Set<string>();
  // Two passes: live boats first, then the rest. Within a pass the order of the list decides, so
  // the same list, positions and own boat give the same captions.
  for (const isLive of [true, false]) {
    for (const boat of boats) {
      if (boat.live !== isLive) continue;
      const box = captionBox(placed(boat), boat.caption);
      // A caption that does not fit leaves its room untaken, so a later one may still use part of
      // it.
      if (taken.meets(box)) continue;
      taken.add(box);
      free.add(boat.id);
    }
  }
  return free;
}

const boxAbout = ({ x, y }: ScreenPoint, halfPx: number): NameBox => ({
  left: x - halfPx,
  top: y - halfPx,
  right: x + halfPx,
  bottom: y + halfPx,
});

/**
 * The width is estimated from the number of letters, without asking the page for a layout. Thirty
 * letters make 225 pixels: two lines, a box 192 wide and 36 high.
 */
function captionBox({ x, y }: ScreenPoint, caption: string): NameBox {
  const widePx = caption.length * CAPTION.letterPx;
  // An empty caption would come to 0 lines; it counts as one, with no width.
  const lines = Math.max(1, Math.ceil(widePx / CAPTION.mostPx));
  const left = x + CAPTION.leftPx;
  return { left, top: y, right: left + Math.min(CAPTION.mostPx, widePx), bottom: y + lines * CAPTION.stepPx };
}

function boatFeature({ id, kind, lon, lat, heading, live, placed }: SharedBoat): Feature {
  // `rot` turns the icon of a public boat, while `dir` just tells the dot layer to leave this boat
  // to the hulls. Without a heading neither is set.
  const direction = heading === null ? {} : kind === "public" ? { rot: heading } : { dir: true };
  return pointFeature({ lon, lat }, { id, kind, stale: !live, ...(placed && { placed }), ...direction });
}

/**
 * `track: true` is what the filter of the track layer looks for; boat features do not have it.
 */
const trackFeature = ({ id, kind, live, track }: SharedBoat): Feature =>
  lineFeature(track, { id, kind, stale: !live, track: true });

function isUnder(element: HTMLElement, clientX: number, clientY: number): boolean {
  const { left, right, top, bottom, width } = element.getBoundingClientRect();
  // An element without width shows no text, so its position means nothing. The style is read only
  // for those that have one.
  if (width === 0 || getComputedStyle(element).visibility === "hidden") return false;
  const reach = CAPTION_REACH_PX;
  // The caption can be hit up to 6 pixels outside its edges, with the limits included.
  return clientX >= left - reach && clientX <= right + reach && clientY >= top - reach && clientY <= bottom + reach;
}
