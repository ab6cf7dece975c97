// What other boats tell of themselves: one read of each at a time, and the last answer kept.
import type { Bbox, LatLon } from "../../../src/geo.ts";
import { type BoatProfile, parseBoatProfile } from "../../../src/social/boatProfile.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { type CallBackend, callBackend } from "../../backend/backendCall.ts";
import { blocksChanged } from "../account/blockedPeople.ts";
import { onOtherAccount } from "../account/otherAccount.ts";
import { photoStore } from "../photos/photoStore.ts";

export interface BoatProfilesParts {
  readonly call: CallBackend;
  /** Small photos that will be looked at soon. */
  readonly fetchPhotos: (ids: readonly string[]) => void;
}

export class BoatProfiles {
  private readonly parts: BoatProfilesParts;
  private readonly listeners = new Listeners<string>();
  /** Whose read is no longer in here was overtaken: its answer is dropped. */
  private readonly reads = new Map<string, Promise<BoatProfile | null>>();
  /** Null: the boat shows the user nothing. */
  private readonly kept = new Map<string, BoatProfile | null>();
  private readonly failed = new Set<string>();

  constructor(parts: BoatProfilesParts) {
    this.parts = parts;
  }

  /** As last read. */
  profile(vessel: string): BoatProfile | null {
    return this.kept.get(vessel) ?? null;
  }

  /** What was read once stays when a later read fails. */
  state(vessel: string): "reading" | "failed" | "ok" {
    if (this.kept.has(vessel)) return "ok";
    return this.failed.has(vessel) ? "failed" : "reading";
  }

  /** Null: she shows the user nothing, or no answer came that still counts. */
  read(vessel: string): Promise<BoatProfile | null> {
    const reading = this.reads.get(vessel);
    if (reading) return reading;
    const read = this.ask(vessel, () => this.reads.get(vessel) === read);
    this.reads.set(vessel, read);
    if (this.failed.delete(vessel)) this.listeners.tell(vessel);
    return read;
  }

  /** Hears whose profile came, or could not be read. */
  onChange(hear: (vessel: string) => void): Release {
    return this.listeners.add(hear);
  }

  /** Her profile was changed here: what was asked before doesn't know of it. */
  async changed(vessel: string): Promise<void> {
    this.reads.delete(vessel);
    await this.read(vessel);
  }

  /** Another account, or none, or somebody was blocked: everybody shows something else. */
  forget(): void {
    this.reads.clear();
    this.kept.clear();
    this.failed.clear();
  }

  private async ask(vessel: string, counts: () => boolean): Promise<BoatProfile | null> {
    const photosRead = photoStore.reading((target) => target.kind === "boat" && target.vessel === vessel);
    const { data, problem } = await this.parts.call("boat_profile", { p_vessel: vessel });
    if (!counts()) return null;
    this.reads.delete(vessel);
    const profile = problem ? null : parseBoatProfile(data);
    if (problem) this.failed.add(vessel);
    else this.kept.set(vessel, profile);
    if (profile) {
      photosRead();
      const { photos, people } = profile;
      this.parts.fetchPhotos([...photos.slice(0, 1), ...people.flatMap(({ photo }) => photo ?? [])]);
    }
    this.listeners.tell(vessel);
    return profile;
  }
}

const fetchPhotos = (ids: readonly string[]): void => {
  for (const id of new Set(ids)) void photoStore.photo(id, "t");
};

export const boatProfiles = new BoatProfiles({ call: callBackend, fetchPhotos });

onOtherAccount(() => boatProfiles.forget());
blocksChanged.add(() => boatProfiles.forget());

/** Whose photos are fetched ahead. */
const AHEAD_BOATS = 12;

export interface PhotographedBoat extends LatLon {
  readonly photos: readonly (string | null)[];
}

/** The boats in a view that lie nearest its middle: one of them is tapped next. */
export function boatsNearestMiddle<Boat extends LatLon>(
  [west, south, east, north]: Bbox,
  boats: readonly Boat[],
): readonly Boat[] {
  // Across the date line east is less than west.
  const width = (east - west + 360) % 360 || 360;
  const middle = (south + north) / 2;
  const scale = Math.cos((middle * Math.PI) / 180);
  return boats
    .flatMap((boat) => {
      const fromWest = (((boat.lon - west) % 360) + 360) % 360;
      if (fromWest > width || boat.lat < south || boat.lat > north) return [];
      return [{ boat, distance: Math.hypot((fromWest - width / 2) * scale, boat.lat - middle) }];
    })
    .sort((a, b) => a.distance - b.distance)
    .slice(0, AHEAD_BOATS)
    .map(({ boat }) => boat);
}

export function prefetchBoatsInView(view: Bbox, boats: readonly PhotographedBoat[]): void {
  fetchPhotos(boatsNearestMiddle(view, boats).flatMap(({ photos }) => photos.flatMap((photo) => photo || [])));
}
