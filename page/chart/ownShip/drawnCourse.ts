// A boat's course as the chart shows it: a line to the view's edges, and the minutes at its ticks.
import type { Map as MapRenderer } from "maplibre-gl";
import type { LatLon } from "../../../src/geo.ts";
import { reworded } from "../../elements/view.ts";
import type { ChartHost } from "../map/chartHost.ts";
import { CourseLabels } from "./courseLabels.ts";
import { courseLineSegments } from "./courseLine.ts";
import type { CourseLineLayer } from "./courseLineLayer.ts";

export interface Course extends LatLon {
  /** Degrees true; null: not known, and nothing is drawn. */
  readonly cogDeg: number | null;
  readonly sogMps: number;
}

export class DrawnCourse {
  readonly line: CourseLineLayer;
  private readonly isOwn: boolean;
  private map: MapRenderer | null = null;
  private labels: CourseLabels | null = null;
  private course: Course | null = null;

  /** `isOwn`: its minutes stay when the chart's other markings are hidden. */
  constructor(line: CourseLineLayer, isOwn = false) {
    this.line = line;
    this.isOwn = isOwn;
  }

  addTo(host: ChartHost): void {
    const { map } = host;
    this.map = map;
    this.labels = new CourseLabels(map, this.isOwn);
    host.addLayer(this.line);
    const viewChanged = () => {
      if (this.course) this.draw();
    };
    map.on("move", viewChanged);
    map.on("resize", viewChanged);
    map.on("remove", reworded.add(viewChanged));
  }

  set(course: Course | null): void {
    this.course = course;
    this.draw();
  }

  hideMinutes(isHidden: boolean): void {
    this.labels?.setHidden(isHidden);
  }

  private draw(): void {
    const { map, labels, line } = this;
    if (!map || !labels) return;
    const { lat = 0, lon = 0, cogDeg = null, sogMps = 0 } = this.course ?? {};
    if (cogDeg !== null) labels.ensure();
    labels.clearTicks();
    line.set(cogDeg === null ? [] : courseLineSegments(map, lat, lon, cogDeg, sogMps, labels));
    labels.place();
  }
}
