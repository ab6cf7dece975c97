// The place whose tide the user looks at: the curve there, and what sailors call it.
import { distanceM, type LatLon } from "../../../src/geo.ts";
import { t } from "../../../src/i18n/index.ts";
import { positionTexts } from "../../../src/positionText.ts";
import type { TideModel } from "../../../src/tide/tideModel.ts";
import { M_PER_NM } from "../../../src/units.ts";
import type { NearestName } from "../search/namesNear.ts";
import { tideCurveAt } from "./tideCurve.ts";
import { TideLookup, type TideLookupOptions } from "./tideLookup.ts";
import { cardWindow, type TimelineData } from "./timelineData.ts";

/** A spot may have a name already, such as that of a waypoint. */
export type TideTarget = "boat" | (LatLon & { readonly name?: string });

export interface TideAtPlaceParts {
  /** Null while she is not heard. */
  readonly boat: () => LatLon | null;
  readonly now: () => number;
  readonly model: TideLookupOptions["model"];
  readonly nearest: (lon: number, lat: number) => Promise<NearestName>;
  readonly changed: () => void;
}

const RETRY_MS = 15_000;
/** So near a named place one is there. */
const AT_PLACE_M = M_PER_NM;

export class TideAtPlace {
  data: TimelineData = { kind: "loading" };
  name = "";
  /** Null while no tide is known. */
  model: TideModel | null = null;
  private readonly parts: TideAtPlaceParts;
  private readonly lookup: TideLookup;
  private place: TideTarget | null = null;
  /** What the curve was made for. */
  private drawn: { readonly model: TideModel | null; readonly from: number } | null = null;
  private namedAt: LatLon | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(parts: TideAtPlaceParts) {
    this.parts = parts;
    const { model } = parts;
    this.lookup = new TideLookup({ model, retryMs: () => RETRY_MS, settled: () => this.refresh() });
  }

  get at(): LatLon | null {
    return this.place === "boat" ? this.parts.boat() : this.place;
  }

  get isOpen(): boolean {
    return this.place !== null;
  }

  open(place: TideTarget): void {
    this.close();
    this.place = place;
    this.data = { kind: "loading" };
    this.model = null;
    this.name = place === "boat" ? t("chart.tide.atBoat") : (place.name ?? positionTexts(place).join(" "));
    this.refresh();
    this.parts.changed();
  }

  close(): void {
    this.place = null;
    this.drawn = null;
    this.namedAt = null;
    clearTimeout(this.timer);
    this.lookup.release();
  }

  /** Time has gone on, the boat has moved, or another answer can be had. */
  refresh(): void {
    const { at } = this;
    if (!at) return;
    this.readCurve(at);
    // She has left the waters that were named.
    if (!this.namedAt || distanceM(this.namedAt, at) > AT_PLACE_M) void this.readName(at);
  }

  private readCurve(at: LatLon): void {
    const { changed, now } = this.parts;
    const source = this.lookup.at(at.lon, at.lat);
    if (source.state === "unknown") {
      if (source.why === "pending") return;
      this.drawn = null;
      this.model = null;
      this.data = { kind: "failed" };
    } else {
      const model = source.state === "known" ? source.model : null;
      const { from } = cardWindow(now());
      if (this.drawn?.model === model && this.drawn.from === from) return;
      this.drawn = { model, from };
      this.model = model;
      this.data = tideCurveAt(model, at, now());
    }
    changed();
  }

  private async readName(at: LatLon): Promise<void> {
    this.namedAt = at;
    clearTimeout(this.timer);
    const { place, parts } = this;
    if (!place || (place !== "boat" && place.name !== undefined)) return;
    const { near, partial } = await parts.nearest(at.lon, at.lat).catch(() => ({ near: null, partial: true }));
    if (this.namedAt !== at) return;
    if (near) {
      const name = near.m <= AT_PLACE_M ? near.name : t("chart.tide.nearPlace", { name: near.name });
      this.name = place === "boat" ? t("chart.tide.atBoatNamed", { name }) : name;
      parts.changed();
    }
    if (partial) this.timer = setTimeout(() => void this.readName(at), RETRY_MS);
  }
}
