// Follows one spot of the chart at a time, and tells how deep it is there as soon as that is known, and again when it is
// known better.
import type { LowConfidenceAnswer } from "../../../src/compute/anchoring/depthProbe.ts";
import { type OfficialArea, officialAt } from "../../../src/data/bathymetry/officialAreas.ts";
import { SURVEY_LABEL } from "../../../src/data/bathymetry/registryRow.ts";
import type { OfficialSpot } from "../../../src/data/charts/officialSpot.ts";
import { type LatLon, seesAt } from "../../../src/geo.ts";
import { type BoatParams, keelDraftM } from "../../../src/settings/boatParams.ts";
import { tideInfoOf } from "../../../src/tide/tideFacts.ts";
import type { TideInfo } from "../../../src/tide/tideModel.ts";
import { STAY_DEFAULT_H } from "../../../src/watch/tide/tideRecords.ts";
import type { SpotStatus } from "../../model/spot/spotStatus.ts";
import type { TideLookup } from "../../model/tide/tideLookup.ts";
import { tideStateOf } from "../compute/boatTide.ts";
import type { DepthProbes } from "../compute/depthProbes.ts";
import type { FieldDepth } from "../depth/depthLayer.ts";
import { frameSpotDepth, frameSurface, officialSpotDepth, type SpotWater, uncertainDepth } from "./spotDepth.ts";

export interface DepthAtSpotParts {
  readonly probes: Pick<DepthProbes, "askSurface" | "dropSurface">;
  /** Of the picture on the screen; null where it does not reach. */
  readonly depthAt: (spot: LatLon) => FieldDepth | null;
  /** A lookup of its own: two spots that took turns on one would cancel each other. */
  readonly tide: Pick<TideLookup, "at" | "release">;
  /** The time that depths are told for, ms since 1970. */
  readonly shownMs: () => number;
  readonly params: () => BoatParams;
  readonly officialAreas: () => readonly OfficialArea[];
  readonly readOfficial: (spot: LatLon, signal: AbortSignal) => Promise<OfficialSpot | null | "failed">;
  /** The waters in view have no chart at all. */
  readonly isUncharted: () => boolean;
  /** Something is known better now. */
  readonly changed: () => void;
}

interface Followed {
  readonly at: LatLon;
  readonly ended: AbortController;
  sample: FieldDepth | null;
  surface: LowConfidenceAnswer | null;
  official: OfficialSpot | null | "unread" | "reading" | "failed";
}

export class DepthAtSpot {
  private readonly parts: DepthAtSpotParts;
  private followed: Followed | null = null;

  constructor(parts: DepthAtSpotParts) {
    this.parts = parts;
  }

  /** The spot asked for last is the one that is followed. Null: its depth is still being read. */
  at(spot: LatLon): SpotStatus | null {
    const followed = this.follow(spot);
    const { depthAt, officialAreas, params } = this.parts;
    // A chart that was moved on shows the spot no more: what it showed still holds.
    followed.sample = depthAt(spot) ?? followed.sample;
    const water = { tide: this.tideAt(spot), correctionM: params().waterLevel };
    const onPicture = this.onPicture(followed, water);
    if (!officialAt(officialAreas(), spot.lon, spot.lat)) return onPicture;
    if (followed.official === "unread") void this.readOfficial(followed);
    const { official, sample } = followed;
    // The picture's depth does not wait for the chart's own words, nor for a chart that cannot be read.
    if (official === "reading") return onPicture?.kind === "depth" ? onPicture : null;
    if (official === "failed") return onPicture?.kind === "depth" ? onPicture : { kind: "not-loaded" };
    if (official === null || official === "unread") return { kind: "no-chart", isCharted: true };
    const surface = followed.surface?.surface ?? frameSurface(sample, water);
    return officialSpotDepth(official, water, { surface, isSurveyed: sample?.source === SURVEY_LABEL });
  }

  /** Of the time shown and the stay from then on; null where no tide is known. */
  tideInfoAt({ lon, lat }: LatLon): TideInfo | null {
    const { tide, shownMs } = this.parts;
    const source = tide.at(lon, lat);
    return source.state === "known" ? tideInfoOf(source.model, shownMs(), Date.now(), STAY_DEFAULT_H) : null;
  }

  tideAt({ lon, lat }: LatLon): SpotWater["tide"] {
    return tideStateOf(this.parts.tide.at(lon, lat), this.parts.shownMs());
  }

  /** Depths were read anew: how certain they are may have changed. The last answer stays until the next one. */
  depthsChanged(): void {
    if (!this.followed) return;
    if (this.followed.official === "failed") this.followed.official = "unread";
    this.askSurface(this.followed);
  }

  /** Only what is still to come can differ in the next picture. */
  pictureChanged(): void {
    const { sample } = this.followed ?? {};
    if (sample === null || (sample && (sample.pending > 0 || sample.failed))) this.parts.changed();
  }

  release(): void {
    this.followed?.ended.abort();
    this.followed = null;
    this.parts.probes.dropSurface(this);
    this.parts.tide.release();
  }

  private onPicture({ at, sample, surface }: Followed, water: SpotWater): SpotStatus | null {
    const { isUncharted, officialAreas, params } = this.parts;
    const status = frameSpotDepth(sample, water);
    if (status?.kind === "depth") {
      const uncertain = surface && uncertainDepth(surface, water.tide, keelDraftM(params()));
      return uncertain ? { ...status, uncertain } : status;
    }
    if (status?.kind !== "no-data") return status;
    const bounds = officialAreas().map((area) => area.bounds);
    if (seesAt(bounds, at.lon, at.lat)) return { kind: "no-chart", isCharted: true };
    return isUncharted() ? { kind: "no-chart", isCharted: false } : status;
  }

  private follow(at: LatLon): Followed {
    const { followed } = this;
    if (followed?.at.lat === at.lat && followed.at.lon === at.lon) return followed;
    followed?.ended.abort();
    const next: Followed = { at, ended: new AbortController(), sample: null, surface: null, official: "unread" };
    this.followed = next;
    this.askSurface(next);
    return next;
  }

  private askSurface(followed: Followed): void {
    this.parts.probes.askSurface(this, followed.at, (answer) => {
      if (followed !== this.followed) return;
      followed.surface = answer;
      this.parts.changed();
    });
  }

  private async readOfficial(followed: Followed): Promise<void> {
    followed.official = "reading";
    const official = await this.parts.readOfficial(followed.at, followed.ended.signal);
    if (followed !== this.followed) return;
    followed.official = official;
    this.parts.changed();
  }
}
