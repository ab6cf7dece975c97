// The account's boats on this page: the one that it is aboard, and those that others share with it, with their ways.
import { wrapLon } from "../../../src/geo.ts";
import { asText, type JsonRecord, recordsOf } from "../../../src/json.ts";
import { type LiveBoat, parseLiveBoatRow, placedByHand, timeOf } from "../../../src/social/liveBoat.ts";
import type { PublishSpec } from "../../../src/watch/social/boatPublisher/publishPlan.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import { callBackend, labelledCall } from "../../backend/backendCall.ts";
import { backendClient } from "../../backend/backendClient.ts";
import { BackendError } from "../../backend/backendError.ts";
import { BoatClaim, type BoatIdentity } from "./boatClaim.ts";
import { BoatPublishing, type PublishingHost } from "./boatPublishing.ts";
import type { BoatStanding } from "./boatSharingState.ts";
import type { SocialCache } from "./socialCache.ts";

const TICK_MS = 3000;

export interface BoatsHost extends PublishingHost {
  account(): string | null;
  deviceId(): string;
  identity(): BoatIdentity | null;
  crewId(): string | null;
  /** When the boat's track began, wall ms. */
  trackStart(): number | null;
}

export type PlacedAnswer = "placed" | "live" | "not_allowed";

interface KnownTrack {
  readonly at: number | null;
  readonly track: unknown;
}

export class BoatRegistry {
  private readonly host: BoatsHost;
  private readonly social: SocialCache;
  private readonly claim: BoatClaim;
  private readonly publishing: BoatPublishing;
  private readonly listeners = new Listeners<readonly LiveBoat[]>();
  /** Hears that the boat which this device is aboard needs another id: hers went with an account that was deleted. */
  readonly gone = new Listeners<string>();
  private readonly tracks = new Map<string, KnownTrack>();
  private boats: readonly LiveBoat[] = [];
  private timer: ReturnType<typeof setInterval> | undefined;
  private releaseSocial: Release | null = null;
  /** Of the starts: what was asked before a stop counts no more. */
  private run = 0;
  private isReading = false;
  private isTicking = false;
  private isViewed = false;

  constructor(host: BoatsHost, social: SocialCache) {
    this.host = host;
    this.social = social;
    this.claim = new BoatClaim({
      account: () => host.account(),
      deviceId: () => host.deviceId(),
      identity: () => host.identity(),
      changed: () => social.invalidate(),
      gone: (vesselId) => this.gone.tell(vesselId),
      call: callBackend,
    });
    this.publishing = new BoatPublishing(host);
  }

  start(): void {
    if (this.releaseSocial || this.host.account() === null) return;
    this.claim.start();
    this.releaseSocial = this.social.subscribe(() => void this.takeSocial());
    this.timer = setInterval(() => void this.tick(), TICK_MS);
    void this.takeSocial();
    void this.tick();
  }

  stop(): void {
    this.releaseSocial?.();
    this.releaseSocial = null;
    clearInterval(this.timer);
    this.run += 1;
    this.isReading = false;
    this.claim.stop();
    this.publishing.forgetTrail();
    this.publishing.tell(null);
    this.tracks.clear();
    this.boats = [];
    this.listeners.tell(this.boats);
  }

  get list(): readonly LiveBoat[] {
    return this.boats;
  }

  /** The boat that this device is aboard, where she is known. */
  get own(): LiveBoat | null {
    return this.boats.find(({ id, mine }) => mine && id === this.vesselId) ?? null;
  }

  get vesselId(): string | null {
    return this.host.identity()?.vesselId ?? null;
  }

  /** The account's, or the one that this device is aboard. */
  isOwn(vessel: string): boolean {
    return vessel === this.vesselId || this.boats.some(({ id, mine }) => mine && id === vessel);
  }

  /** Of "otherCrew" this device is aboard, but the backend knows her with another one: she is not this device's to show. */
  standingOf(vessel: string): BoatStanding {
    if (this.claim.isRefused(vessel)) return "otherCrew";
    return this.claim.isNew(vessel) ? "new" : "known";
  }

  /** This device was aboard, and is no more: she was sold, or it was taken off. */
  isOut(vessel: string): boolean {
    return this.claim.isOut(vessel);
  }

  /** Her seat is asked for again. */
  doubt(vessel: string): void {
    this.claim.doubt(vessel);
  }

  /** Somebody of another account who is aboard, by name; null: nobody, as far as is known. */
  personOn(vessel: string): string | null {
    return this.boats.find(({ id }) => id === vessel)?.crew[0] ?? null;
  }

  /** Rings to these are for this device: it publishes those boats. */
  ringTokens(): string[] {
    return this.boats.flatMap(({ mine, lease, callToken }) =>
      mine && lease.mine && callToken !== null ? [callToken] : [],
    );
  }

  /** Hears the present list at once. */
  subscribe(hear: (boats: readonly LiveBoat[]) => void): Release {
    const release = this.listeners.add(hear);
    hear(this.boats);
    return release;
  }

  /** The own boat is shown to somebody now. */
  setViewed(isViewed: boolean): void {
    this.isViewed = isViewed;
  }

  /** Also while nobody is signed in. */
  noteCrew(): void {
    this.claim.noteCrew();
  }

  /** The crew, its boat or the connection changed. */
  sync(): Promise<void> {
    return this.claim.sync();
  }

  /** Before this device leaves its boat, and others of the account with it. */
  leaveWith(devices: readonly string[]): void {
    this.claim.leaveWith(devices);
  }

  /** Before a vessel is deleted: what this device left is given back now. */
  async releaseNow(): Promise<void> {
    await this.claim.sync();
    await this.claim.sync();
  }

  /** Before somebody is blocked: the backend goes by the crew in which the account was aboard last, and that is this one. */
  async renewSeat(): Promise<void> {
    if (this.vesselId !== null) this.doubt(this.vesselId);
    await this.releaseNow();
  }

  async releaseForAccountExit(): Promise<void> {
    const left = this.claim.leaveAccount();
    this.publishing.forgetTrail();
    this.publishing.tell(null);
    await left;
  }

  /** The account stays after all. */
  accountKept(): void {
    this.claim.start();
    void this.tick();
  }

  /** When the track of the boat that this device is aboard began, wall ms. */
  get trackStart(): number | null {
    return this.host.trackStart();
  }

  async refresh(): Promise<void> {
    this.social.invalidate();
    await this.social.tick(document.visibilityState === "visible");
  }

  /** `said`: null where no answer came that is known. */
  async placeByHand(
    id: string,
    lon: number,
    lat: number,
  ): Promise<{ readonly said: PlacedAnswer | null; readonly problem: BackendError | null }> {
    const args = { p_vessel: id, p_lon: wrapLon(lon), p_lat: lat };
    const { data, problem } = await callBackend("place_boat", args);
    const said = data === "placed" || data === "live" || data === "not_allowed" ? data : null;
    if (said === "placed") {
      this.boats = this.boats.map((boat) => (boat.id === id ? placedByHand(boat, lon, lat, Date.now()) : boat));
      this.listeners.tell(this.boats);
      this.social.invalidate();
    }
    return { said, problem };
  }

  private async tick(): Promise<void> {
    if (!this.releaseSocial || this.isTicking) return;
    this.isTicking = true;
    void this.social.tick(document.visibilityState === "visible");
    await this.claim.sync();
    this.isTicking = false;
    this.publishing.tell(this.spec());
  }

  private spec(): PublishSpec | null {
    const { vessel } = this.claim;
    const account = this.host.account();
    if (!this.releaseSocial || vessel === null || account === null) return null;
    return {
      ...{ vessel, account, viewed: this.isViewed },
      crewId: this.host.crewId(),
      start: this.host.trackStart(),
    };
  }

  private async takeSocial(): Promise<void> {
    this.apply();
    const rows = this.social.select("shared");
    const ids = new Set(rows.map(({ vessel_id: id }) => id));
    for (const id of this.tracks.keys()) if (!ids.has(id)) this.tracks.delete(id);
    const aboard = this.vesselId;
    const wanted = rows.flatMap(({ vessel_id: id, track_at: at }) => {
      // Where this device itself went is known here; under way all of it would come back twice a minute.
      if (typeof id !== "string" || id === aboard) return [];
      const known = this.tracks.get(id);
      return known && known.at === timeOf(at) ? [] : [id];
    });
    if (wanted.length === 0 || this.isReading) return;
    const { run } = this;
    this.isReading = true;
    const tracks = await readTracks(wanted);
    if (run !== this.run) return;
    this.isReading = false;
    if (!tracks) return;
    for (const id of wanted) {
      const row = tracks.find(({ vessel_id: vessel }) => vessel === id);
      this.tracks.set(id, { at: timeOf(row?.updated_at), track: row?.track ?? [] });
    }
    this.apply();
  }

  /** Lists the boats as they were read last; one without a name is called by a word of the language. */
  apply(): void {
    const now = Date.now();
    this.boats = this.social
      .select("shared")
      .flatMap((row) => parseLiveBoatRow(row, now, this.tracks.get(asText(row.vessel_id) ?? "")?.track) ?? []);
    this.listeners.tell(this.boats);
  }
}

/** Null: they did not come. */
async function readTracks(vessels: readonly string[]): Promise<readonly JsonRecord[] | null> {
  const selection = { columns: ["vessel_id", "track", "updated_at"], where: [["vessel_id", "in", vessels]] as const };
  const { result, problem } = await labelledCall(
    "boats.refresh tracks",
    (signal) => backendClient.select("boat_tracks", selection, signal),
    {
      problemOf: ({ data, status }) =>
        Array.isArray(data) ? null : new BackendError("boat_tracks returned no list", status),
    },
  );
  return problem ? null : recordsOf(result?.data);
}
