// The own ship where her instruments say that she is.
import type { InstrumentSnapshot } from "../../../src/nmea/reading.ts";
import type { ChartGroup, ChartHost, ChartLook } from "../map/chartHost.ts";
import { CourseLabels } from "./courseLabels.ts";
import { courseLineSegments } from "./courseLine.ts";
import { CourseLineLayer } from "./courseLineLayer.ts";
import { HullLayer } from "./hullLayer.ts";
import { OwnDotLayer } from "./ownDotLayer.ts";

export class OwnShipMark implements ChartGroup {
  readonly name = "own ship";
  private readonly line = new CourseLineLayer();
  private readonly boat = new HullLayer();
  private readonly dot = new OwnDotLayer();
  private labels: CourseLabels | null = null;
  private host: ChartHost | null = null;

  addLayers(host: ChartHost): void {
    this.host = host;
    this.labels = new CourseLabels(host.map, undefined, true);
    for (const layer of [this.line, this.boat, this.dot]) host.addLayer(layer);
  }

  recolour({ vessel }: ChartLook): void {
    for (const layer of [this.line, this.boat, this.dot]) layer.setPalette(vessel);
  }

  /**
   * Needs addLayers first. Without a position it returns early, and what was drawn before stays.
   * With a heading the hull shows and the dot is cleared; without one it is the other way round,
   * so the two never show together.
   */
  show({ position, heading, motion }: InstrumentSnapshot): void {
    const { host, labels } = this;
    if (!host || !labels || !position) return;
    const headingDeg = heading?.trueDeg;
    const cog = motion?.cogTrueDeg;
    this.boat.set(headingDeg === undefined ? null : { lon: position.lon, lat: position.lat, heading: headingDeg });
    this.dot.setOwn(headingDeg === undefined ? position : null);
    labels.ensure();
    // The labels are handed to courseLineSegments below, so old ticks must go before that call and
    // placing waits until after it.
    labels.clearTicks();
    const { lat, lon } = position;
    // An unknown course gives an empty line; an unknown speed counts as 0.
    this.line.set(cog === undefined ? [] : courseLineSegments(host.map, lat, lon, cog, motion?.sogMps ?? 0, labels));
    labels.place();
  }
}
