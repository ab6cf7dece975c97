// The own vessel on the chart, and this device where it is ashore. What would look the same is not redrawn: a chart that
// is left alone at anchor must leave the battery to the watch.
import type { FeatureCollection, Position } from "geojson";
import { DEG, distanceM, type LatLon, localDestination, signedDeg, wrap360 } from "../../../src/geo.ts";
import type { ChartGroup, ChartHost, ChartLook, ScreenPoint } from "../map/chartHost.ts";
import { setPaint } from "../map/chartPalette.ts";
import { lineFeature, pointFeature, polygonFeature } from "../map/features.ts";
import { EMPTY } from "../map/overlaySources.ts";
import { project } from "../map/project.ts";
import { mapSize } from "../renderer/rendererInside.ts";
import { CourseLineLayer } from "./courseLineLayer.ts";
import { type Course, DrawnCourse } from "./drawnCourse.ts";
import { HullLayer } from "./hullLayer.ts";
import { ASSUMED_HULL, type Hull, hullCorners, outlineDistance } from "./hullOutline.ts";
import { MAKES_WAY_MPS } from "./madeWay.ts";
import { OwnDotLayer } from "./ownDotLayer.ts";
import {
  addTrailLayers,
  CREW_TRAIL,
  OWN_TRACK_STYLE,
  OWN_TRAIL,
  OWN_TRAIL_TAIL,
  recolourTrail,
} from "./trailLayers.ts";
import { drawWindMark, WIND_MARK, WIND_MARK_REACH_PX, windMarkOffset } from "./windMark.ts";

/** Degrees true; null: not known. */
interface ShownVessel extends Course {
  readonly headingDeg: number | null;
  /** The apparent wind's angle to the bow. */
  readonly awaDeg: number | null;
}

/** How this device itself moves. */
export interface OwnMotion {
  readonly cogDeg: number;
  readonly sogMps: number;
}

const VESSEL = "vessel-src";
const BOAT = "boat-src";
/** Of a position that is old. */
const FADED = 0.45;
/** Angles count once something at their far end moves by this part of a pixel. */
const LEAST_PX = 0.25;
/** The course line shows where she will be in ten minutes. */
const AHEAD_S = 600;
const OUTLINE_DEG = 1;
/** Of a boat that makes no way: she turns with every gust, and her speed is that of her swing. */
const AT_REST = { turn: 2 * DEG, speedMps: 0.1 } as const;
/** Beyond the view, as a part of its size: there a whole boat is out of sight. */
const SIGHT_MARGIN = 0.1;
/** About her outline, for a finger. */
const REACH_PX = 8;

const turned = (a: number | null, b: number | null): number =>
  a === null || b === null ? (a === b ? 0 : Number.POSITIVE_INFINITY) : Math.abs(signedDeg(a - b)) * DEG;

export class OwnVessel implements ChartGroup {
  readonly name = "own vessel";
  private readonly course = new DrawnCourse(new CourseLineLayer(), true);
  private readonly phoneCourse = new DrawnCourse(new CourseLineLayer("phone-cog-line", [4, 4]), true);
  private readonly boat = new HullLayer();
  private readonly dot = new OwnDotLayer();
  private host: ChartHost | null = null;
  private hull = ASSUMED_HULL;
  private alpha = 1;
  private hasAnchorFocus = false;
  private windPlaced = "";
  private track: readonly (readonly Position[])[] = [];
  private drawn: { readonly vessel: ShownVessel; readonly hull: Hull; readonly zoom: number } | null = null;
  private phone: { readonly at: LatLon; readonly me: OwnMotion | null; readonly zoom: number } | null = null;
  private outline: (LatLon & { readonly heading: number; readonly loa: number }) | null = null;

  addLayers(host: ChartHost): void {
    this.host = host;
    addTrailLayers(host);
    for (const source of [VESSEL, BOAT]) host.addSource(source);
    drawWindMark(host.map, host.look.vessel);
    host.addLayer({
      id: "vessel-awa",
      type: "symbol",
      source: VESSEL,
      layout: {
        "icon-image": WIND_MARK,
        "icon-rotate": ["get", "awa"],
        "icon-rotation-alignment": "map",
        "icon-offset": windMarkOffset(ASSUMED_HULL.loa, 0),
        "icon-allow-overlap": true,
        "icon-ignore-placement": true,
      },
    });
    host.addLayer({ id: "boat-outline", type: "line", source: BOAT, paint: { "line-width": 1.5 } });
    for (const course of [this.course, this.phoneCourse]) course.addTo(host);
    for (const layer of [this.boat, this.dot]) host.addLayer(layer);
    host.onFocus((focus) => {
      // The anchor's circle and heat show where she lies: her dot and the minutes of her course would only hide it.
      this.hasAnchorFocus = focus !== null;
      this.dot.setOwnHidden(focus !== null);
      this.course.hideMinutes(focus !== null);
    });
  }

  recolour({ vessel }: ChartLook): void {
    for (const layer of [this.course.line, this.phoneCourse.line, this.boat, this.dot]) layer.setPalette(vessel);
    if (!this.host) return;
    drawWindMark(this.host.map, vessel);
    recolourTrail(this.host.map, vessel);
    setPaint(this.host.map, "boat-outline", { "line-color": vessel.core });
  }

  setVesselHull(hull: Hull): void {
    const { loa, beam, fromBow } = this.hull;
    if (loa !== hull.loa || beam !== hull.beam || fromBow !== hull.fromBow) this.hull = hull;
  }

  /** Answers whether it was redrawn. */
  setVessel(told: ShownVessel): boolean {
    const { host, hull, drawn } = this;
    if (!host) return false;
    // The line of her course may cross a view that she is far from, but leads nowhere while she lies there.
    const isLeading = told.sogMps >= MAKES_WAY_MPS || host.inView(SIGHT_MARGIN)(told.lon, told.lat);
    const vessel = isLeading ? told : { ...told, cogDeg: null };
    if (drawn && this.looksAs(host, drawn.vessel, vessel) && drawn.hull === hull && drawn.zoom === host.map.getZoom()) {
      return false;
    }
    this.drawn = { vessel, hull, zoom: host.map.getZoom() };
    this.drawBoat();
    const { headingDeg, awaDeg } = vessel;
    const marks =
      headingDeg === null || awaDeg === null
        ? []
        : [pointFeature(middleOf(vessel, headingDeg, hull), { awa: wrap360(headingDeg + awaDeg) })];
    host.put(VESSEL, { type: "FeatureCollection", features: marks });
    this.placeWindMark(host, vessel.lat);
    this.course.set(vessel);
    return true;
  }

  /** Anew for another boat, or where a degree is another distance. */
  private placeWindMark({ map }: ChartHost, lat: number): void {
    const { loa } = this.hull;
    const placed = `${loa} ${Math.round(lat)}`;
    if (placed === this.windPlaced || !map.getLayer("vessel-awa")) return;
    this.windPlaced = placed;
    map.setLayoutProperty("vessel-awa", "icon-offset", windMarkOffset(loa, lat));
  }

  private looksAs(host: ChartHost, a: ShownVessel, b: ShownVessel): boolean {
    const pixelM = host.metresPerPx(b.lat);
    const { width, height } = mapSize(host.map);
    const { loa, fromBow } = this.hull;
    const endPx = Math.max(fromBow, loa - fromBow) / pixelM;
    const isInView = host.inView(SIGHT_MARGIN);
    if (![a, b].some(({ lon, lat, cogDeg }) => cogDeg !== null || isInView(lon, lat))) return true;
    const least = a.sogMps < MAKES_WAY_MPS && b.sogMps < MAKES_WAY_MPS ? AT_REST : { turn: 0, speedMps: 0 };
    return (
      distanceM(a, b) < pixelM &&
      turned(a.cogDeg, b.cogDeg) < Math.max(least.turn, LEAST_PX / Math.hypot(width, height)) &&
      turned(a.headingDeg, b.headingDeg) < Math.max(least.turn, LEAST_PX / endPx) &&
      turned(a.awaDeg, b.awaDeg) < Math.max(least.turn, LEAST_PX / WIND_MARK_REACH_PX) &&
      Math.abs(a.sogMps - b.sogMps) < Math.max(least.speedMps, pixelM / AHEAD_S)
    );
  }

  private drawBoat(): void {
    const { drawn, alpha } = this;
    const { lon = 0, lat = 0, headingDeg: heading = null } = drawn?.vessel ?? {};
    this.boat.set(heading === null ? null : { lon, lat, heading, hull: drawn?.hull }, alpha);
    this.dot.setOwn(drawn && heading === null ? { lon, lat } : null);
  }

  /** Where this device is, while that is not the boat. Answers whether it was redrawn. */
  setPhoneDot(at: LatLon | null, me: OwnMotion | null = null): boolean {
    const { host, phone } = this;
    if (!host) return false;
    const zoom = host.map.getZoom();
    if (at === null ? phone === null : phone && phone.zoom === zoom && this.phoneLooksAs(host, phone, at, me)) {
      return false;
    }
    this.phone = at && { at, me, zoom };
    this.dot.setPhone(at);
    this.phoneCourse.set(at && me && { lon: at.lon, lat: at.lat, ...me });
    return true;
  }

  private phoneLooksAs(
    host: ChartHost,
    drawn: { readonly at: LatLon; readonly me: OwnMotion | null },
    at: LatLon,
    me: OwnMotion | null,
  ): boolean {
    const pixelM = host.metresPerPx(at.lat);
    const { width, height } = mapSize(host.map);
    return (
      distanceM(drawn.at, at) < pixelM &&
      turned(drawn.me?.cogDeg ?? null, me?.cogDeg ?? null) < LEAST_PX / Math.hypot(width, height) &&
      Math.abs((drawn.me?.sogMps ?? 0) - (me?.sogMps ?? 0)) * AHEAD_S < pixelM
    );
  }

  /** An old position still says where she was. */
  fadeVessel(isStale: boolean): void {
    const alpha = isStale ? FADED : 1;
    if (alpha === this.alpha || !this.host) return;
    this.alpha = alpha;
    this.drawBoat();
    this.dot.setOwnAlpha(alpha);
    const { core, casing } = OWN_TRACK_STYLE;
    for (const id of ["vessel-trail", "vessel-trail-tail"]) {
      setPaint(this.host.map, id, { "line-opacity": core["line-opacity"] * alpha });
      setPaint(this.host.map, `${id}-case`, { "line-opacity": casing["line-opacity"] * alpha });
    }
  }

  /** The simulated boat: she is drawn to size, her position at the stern. */
  setBoatOutline({ lon, lat }: LatLon, heading: number, loa: number): boolean {
    const { host, outline } = this;
    if (!host) return false;
    const isSame =
      outline?.loa === loa &&
      distanceM(outline, { lon, lat }) < host.metresPerPx(lat) &&
      turned(outline.heading, heading) < OUTLINE_DEG * DEG;
    if (isSame) return false;
    this.outline = { lon, lat, heading, loa };
    const middle = localDestination(lat, lon, loa / 2, heading);
    host.put(BOAT, polygonFeature(hullCorners(middle, heading, loa)));
    return true;
  }

  /** The way that she came, in stretches, and what was added to it since. What is the same object is not drawn anew. */
  setVesselTrack(track: readonly (readonly Position[])[], tail: readonly (readonly Position[])[] = []): void {
    if (track !== this.track) this.host?.put(OWN_TRAIL, linesOf(track));
    this.host?.put(OWN_TRAIL_TAIL, linesOf(tail));
    if (this.host) this.track = track;
  }

  clear(): void {
    const { host } = this;
    if (!host) return;
    this.drawn = null;
    this.outline = null;
    this.track = [];
    this.drawBoat();
    this.course.set(null);
    this.setPhoneDot(null);
    for (const source of [VESSEL, BOAT, OWN_TRAIL, OWN_TRAIL_TAIL, CREW_TRAIL]) host.put(source, EMPTY);
  }

  /** Where she and this device are on the screen. */
  obstacles(): readonly ScreenPoint[] {
    const { drawn, phone, host } = this;
    return [drawn?.vessel, phone?.at].flatMap((at) => (at && host ? [project(host.map, at.lon, at.lat)] : []));
  }

  /** Of who makes way: at anchor her course turns with every gust. */
  courseLines(): readonly (readonly [ScreenPoint, ScreenPoint])[] {
    const courses = [
      { line: this.course.line, sogMps: this.hasAnchorFocus ? 0 : (this.drawn?.vessel.sogMps ?? 0) },
      { line: this.phoneCourse.line, sogMps: this.phone?.me?.sogMps ?? 0 },
    ];
    return courses.flatMap(({ line, sogMps }) => {
      const [way] = sogMps < MAKES_WAY_MPS ? [] : line.projected();
      return way ? [[pointOf(way[0]), pointOf(way[1])] as const] : [];
    });
  }

  /** A tap here means the boat, whatever lies under her. */
  isAt(point: ScreenPoint): boolean {
    const { outline } = this.boat;
    return outline.length > 0 ? outlineDistance(outline, point.x, point.y) <= REACH_PX : this.dot.pointAt(point);
  }

  vesselRenderState() {
    const { line, ticks, msPerRender: lineMs } = this.course.line.screenState();
    const { ownDot, phoneDot, msPerRender: dotMs } = this.dot.screenState();
    const [bow, , starboard, port] = this.boat.outline;
    const middle = (a: number, b: number, c: number) => (a + (b + c) / 2) / 2;
    const boatCenter: ScreenPoint | null =
      bow && starboard && port
        ? { x: middle(bow[0], starboard[0], port[0]), y: middle(bow[1], starboard[1], port[1]) }
        : ownDot;
    const phoneLine = this.phoneCourse.line.screenState().line;
    return { line, ticks, phoneLine, boatCenter, ownDot, phoneDot, msPerRender: lineMs + dotMs };
  }
}

const pointOf = ([x, y]: readonly [x: number, y: number]): ScreenPoint => ({ x, y });

const linesOf = (stretches: readonly (readonly Position[])[]): FeatureCollection => ({
  type: "FeatureCollection",
  features: stretches.filter(({ length }) => length > 1).map((points) => lineFeature(points)),
});

/** The position is taken `fromBow` behind the bow. */
const middleOf = ({ lat, lon }: LatLon, headingDeg: number, { fromBow, loa }: Hull): LatLon =>
  localDestination(lat, lon, fromBow - loa / 2, headingDeg);
