// The own vessel on the chart, and this device where it is ashore.
import type { FeatureCollection, Position } from "geojson";
import { DEG, distanceM, type LatLon, localDestination, signedDeg, wrap360 } from "../../../src/geo.ts";
import type { ChartGroup, ChartHost, ChartLook, ScreenPoint } from "../map/chartHost.ts";
import { setPaint } from "../map/chartPalette.ts";
import { lineFeature, pointFeature } from "../map/features.ts";
import { EMPTY } from "../map/overlaySources.ts";
import { project } from "../map/project.ts";
import { isInSight, isNearSeen, LEAST_SEEN } from "../map/seenChange.ts";
import { mapSize } from "../renderer/rendererInside.ts";
import { CourseLineLayer } from "./courseLineLayer.ts";
import { type Course, DrawnCourse } from "./drawnCourse.ts";
import { HullLayer } from "./hullLayer.ts";
import { ASSUMED_HULL, type Hull, outlineDistance } from "./hullOutline.ts";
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
/** Of a position that is old. */
const FADED = 0.45;
/** Angles count once something at their far end moves by this part of a pixel. */
const LEAST_PX = 0.25;
/** The course line shows where she will be in ten minutes. */
const AHEAD_S = 600;
/** Of a boat that makes no way, speed is that of her swing. */
const SWING_MPS = 0.1;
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
  private drawn: { readonly vessel: ShownVessel; readonly hull: Hull } | null = null;
  private phone: ShownVessel | null = null;

  addLayers(host: ChartHost): void {
    this.host = host;
    addTrailLayers(host);
    host.addSource(VESSEL);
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
  }

  setVesselHull(hull: Hull): void {
    const { loa, beam, fromBow } = this.hull;
    if (loa !== hull.loa || beam !== hull.beam || fromBow !== hull.fromBow) this.hull = hull;
  }

  /** Answers whether it was redrawn. */
  setVessel(vessel: ShownVessel): boolean {
    const { host, hull, drawn } = this;
    if (!host) return false;
    if (drawn && this.looksAs(host, drawn.vessel, vessel) && drawn.hull === hull) return false;
    this.drawn = { vessel, hull };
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
    if (![a, b].some((vessel) => isInSight(host, reachOf(host, vessel)))) return true;
    const pixelM = host.metresPerPx(b.lat);
    const { width, height } = mapSize(host.map);
    const { loa, fromBow } = this.hull;
    const endPx = Math.max(fromBow, loa - fromBow) / pixelM;
    const isAtRest = a.sogMps < MAKES_WAY_MPS && b.sogMps < MAKES_WAY_MPS;
    const keeps = (was: number | null, is: number | null, farPx: number) =>
      turned(was, is) < Math.max(isAtRest ? LEAST_SEEN.turnDeg * DEG : 0, LEAST_PX / farPx);
    return (
      isNearSeen(host, a, b) &&
      keeps(a.cogDeg, b.cogDeg, Math.hypot(width, height)) &&
      keeps(a.headingDeg, b.headingDeg, endPx) &&
      keeps(a.awaDeg, b.awaDeg, WIND_MARK_REACH_PX) &&
      Math.abs(a.sogMps - b.sogMps) < Math.max(isAtRest ? SWING_MPS : 0, pixelM / AHEAD_S)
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
    const { host, phone: before } = this;
    if (!host) return false;
    const { cogDeg = null, sogMps = 0 } = me ?? {};
    const phone = at && { lon: at.lon, lat: at.lat, cogDeg, sogMps, headingDeg: null, awaDeg: null };
    if (phone && before ? this.looksAs(host, before, phone) : phone === before) return false;
    this.phone = phone;
    this.dot.setPhone(phone);
    this.phoneCourse.set(phone);
    return true;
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
    this.track = [];
    this.drawBoat();
    this.course.set(null);
    this.setPhoneDot(null);
    for (const source of [VESSEL, OWN_TRAIL, OWN_TRAIL_TAIL, CREW_TRAIL]) host.put(source, EMPTY);
  }

  /** Where she and this device are on the screen. */
  obstacles(): readonly ScreenPoint[] {
    const { drawn, phone, host } = this;
    return [drawn?.vessel, phone].flatMap((at) => (at && host ? [project(host.map, at.lon, at.lat)] : []));
  }

  /** Of who makes way: at anchor her course turns with every gust. */
  courseLines(): readonly (readonly [ScreenPoint, ScreenPoint])[] {
    const courses = [
      { line: this.course.line, sogMps: this.hasAnchorFocus ? 0 : (this.drawn?.vessel.sogMps ?? 0) },
      { line: this.phoneCourse.line, sogMps: this.phone?.sogMps ?? 0 },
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
}

/** From the boat as far as the line of her course may reach into the view. */
function reachOf(host: ChartHost, { lon, lat, cogDeg }: ShownVessel): readonly Position[] {
  if (cogDeg === null) return [[lon, lat]];
  const [west, south, east, north] = host.viewBbox();
  const middle = { lat: (south + north) / 2, lon: (west + east) / 2 };
  const acrossM = distanceM({ lat: south, lon: west }, middle);
  const end = localDestination(lat, lon, distanceM({ lat, lon }, middle) + acrossM, cogDeg);
  return [
    [lon, lat],
    [end.lon, end.lat],
  ];
}

const pointOf = ([x, y]: readonly [x: number, y: number]): ScreenPoint => ({ x, y });

const linesOf = (stretches: readonly (readonly Position[])[]): FeatureCollection => ({
  type: "FeatureCollection",
  features: stretches.filter(({ length }) => length > 1).map((points) => lineFeature(points)),
});

/** The position is taken `fromBow` behind the bow. */
const middleOf = ({ lat, lon }: LatLon, headingDeg: number, { fromBow, loa }: Hull): LatLon =>
  localDestination(lat, lon, fromBow - loa / 2, headingDeg);
