// Publishes the boat's place while her track is on: of the devices aboard one at a time, by the server's lease.
import { nextWaitMs } from "../../../backoff.ts";
import { wrapLon } from "../../../geo.ts";
import { isRecord, listOf, parseJson } from "../../../json.ts";
import { earliest } from "../../../numbers.ts";
import { type BoatGpsFix, boatGpsFix } from "../../../position/boatGpsFix.ts";
import type { CrewStepContext } from "../../context.ts";
import type { BoatChannels } from "../../core/crewContracts.ts";
import type { BoatPublisherPart, PublisherFacts } from "../../core/partContracts.ts";
import { RPC_TIMEOUT_MS, rpcRequest } from "../../crew/account/rpcRequest.ts";
import { type Backend, type Session, sessionAccount } from "../../crew/account/session.ts";
import { type BoatBeat, BoatBeats, byeOf } from "../../crew/boatLive/boatBeats.ts";
import { publishableCrew } from "../../crew/boatLive/publishedCrew.ts";
import { ServiceControl } from "../../crew/boatLive/serviceControl.ts";
import type { CoreCommand, CoreInput } from "../../input.ts";
import { storedJson } from "../../storedJson.ts";
import { placeToSave, publishBody, restDueM, type SavedPlace, type SaveMeta } from "./liveSave.ts";
import {
  BOAT_GPS_FRESH_MS,
  type PublishPlan,
  type PublishSpec,
  parseSpec,
  parseTrack,
  publishPlan,
  type TrailPoint,
} from "./publishPlan.ts";

/**
 * Kept over a restart, so that the wish and the boat whose lease may still be held are known
 * again.
 */
const SPEC_KEY = "boat.publish";

const BEAT_MS = { viewed: 3000, publishing: 15_000, listening: 25_000 } as const;
const BEAT_RETRY_MS = 5000;
/** The page says again and again that it shows the boat. */
const VIEWED_FRESH_MS = 60_000;
/**
 * Serves failed saves and failed releases alike, each with its own running wait.
 */
const SAVE_RETRY = { firstMs: 10_000, capMs: 60_000 } as const;

type Published = Extract<PublishPlan, { readonly act: "publish" }>;

/** One call at a time. */
interface Call {
  readonly id: string;
  readonly what: "save" | "release" | "read";
  /**
   * Not always the boat of the moment: a release can concern the one before.
   */
  readonly vessel: string;
  /**
   * From then on the call is given up, so a lost answer cannot block the slot for good.
   */
  readonly untilM: number;
  readonly save?: SentSave;
}

interface SentSave {
  /** The trail that went along; null: none did. */
  readonly track: readonly TrailPoint[] | null;
  /** 0: without a place. */
  readonly tier: 0 | 1 | 2;
  /** Null unless this device publishes for all. */
  readonly meta: string | null;
  /**
   * Consent, own start and opt-outs as sent, to be compared with the current ones once the server
   * took them.
   */
  readonly report: string;
  readonly place: SavedPlace | null;
}

/** What is known of publishing one boat: with another boat, account or device all of it begins anew. */
interface Duty {
  call: Call | null;
  /** What the server last answered; null before it did. */
  holding: boolean | null;
  /** It said no: the next save asks to take over, and brings no trail. */
  refused: boolean;
  saved: SavedPlace | null;
  /**
   * The meta the server last took from this device as publisher. Empty makes the current one count
   * as changed.
   */
  savedMeta: string;
  reported: string;
  /** No save before this. */
  nextSaveM: number | null;
  retryMs: number | undefined;
  beatKey: string;
  /**
   * Null: the next beat is due at once.
   */
  nextBeatM: number | null;
  /** Wall ms at which the boat's track began. */
  trackStart: number | null;
  /** In the last step. */
  tracking: boolean | null;
  boatGps: { readonly fix: BoatGpsFix; readonly untilM: number } | null;
}

const newDuty = (): Duty => ({
  ...{ call: null, holding: null, refused: false, saved: null, savedMeta: "", reported: "" },
  ...{ nextSaveM: null, retryMs: undefined, beatKey: "", nextBeatM: null, trackStart: null, tracking: null },
  boatGps: null,
});

/** All that a call needs. */
interface Signed {
  readonly backend: Backend;
  readonly session: Session;
  readonly vessel: string;
  readonly device: string;
}

/**
 * Each step takes in the answer to the last call, settles for which boat, account and device it
 * works, hears the other devices' beats and then sends. The devices elect one among themselves by
 * beats, and that one saves the place. The server's answer decides whether it holds the lease;
 * after a refusal the next save asks to take over. Release, save and read share one call slot, in
 * that order.
 */
export class BoatPublisher implements BoatPublisherPart {
  readonly control = new ServiceControl();
  private readonly beats = new BoatBeats();
  private duty = newDuty();
  private spec: PublishSpec | null = null;
  private specAtM: number | null = null;
  private isLoaded = false;
  /** The boat whose lease this device may have, also from before a restart. */
  private leaseVessel: string | null = null;
  /**
   * Apart from the duty, because the lease to give back may belong to a boat whose duty is already
   * over.
   */
  private release = { nextM: null as number | null, retryMs: undefined as number | undefined };
  private track: readonly TrailPoint[] | null = null;
  private isTrackSent = true;
  /**
   * Boat, device, account and backend in one text; empty while one of them is missing.
   */
  private scope = "";
  private server = "";
  private isOnline = false;
  private calls = 0;

  command(c: CrewStepContext, command: CoreCommand): void {
    this.load(c);
    const spec = parseSpec(command.spec);
    // The page repeats its wish, so only a changed one is stored and lifts the wait before the
    // next save.
    if (JSON.stringify(spec) !== JSON.stringify(this.spec)) {
      // A refusal concerned the former boat, so it must not make a save for another one ask to
      // take over.
      if (this.spec && spec?.vessel !== this.spec.vessel) this.duty.refused = false;
      this.duty.nextSaveM = null;
      this.keepSpec(c, spec);
    }
    this.specAtM = c.m;
    const track = parseTrack(command.track);
    // A command without a usable track leaves the one known before in place.
    if (!track) return;
    this.track = track;
    this.isTrackSent = false;
  }

  step(c: CrewStepContext, channels: BoatChannels, facts: PublisherFacts, fetched: CoreInput | null): void {
    this.load(c);
    const { session, backend, device, control } = facts;
    const account = sessionAccount(session);
    // A wish without a crew can name the boat itself when the control facts name none.
    const vessel = control.vessel || (this.spec?.crewId === null ? this.spec.vessel : "");
    this.enter(c, channels, facts, account, vessel);
    const { call } = this.duty;
    // An answer is taken even if it comes in the very step in which the call would expire. One
    // with another id belongs to a call already given up.
    if (fetched && call && fetched.id === call.id) this.answered(c, call, fetched);
    else if (call && c.m >= call.untilM) this.duty.call = null;
    const spec = this.specFor(account, vessel, control.crewId);
    this.followTrack(c, facts.tracking, spec);

    const isOnline = session !== null && session.expiresAt > c.t && facts.online !== false;
    // Waits from before the gap are void once the device is back online: it saves and beats at
    // once.
    if (isOnline && !this.isOnline) {
      this.duty.nextSaveM = null;
      this.duty.nextBeatM = null;
    }
    this.isOnline = isOnline;
    const isLive = this.scope !== "" && isOnline;
    channels.boatWant(c, isLive ? vessel : null);
    // Heard before the election in publish, which would otherwise judge by the beats of the last
    // step.
    for (const beat of facts.beats) this.beats.receive(beat, c.m, device ?? "");
    // Set ahead of the return below, so that pages read the right state while the device is
    // offline too.
    this.control.publishes = this.duty.holding === true;
    this.control.recording = this.duty.trackStart !== null || this.beats.earliestStart(c.m) !== null;
    if (!isLive || !device || !session || !backend) return;
    this.publish(c, channels, facts, spec, { backend, session, vessel, device });
  }

  due(): number | null {
    if (this.scope === "") return null;
    const { call, nextBeatM, nextSaveM, saved } = this.duty;
    // The earliest of all waits, including the moment a boat at rest is due again.
    return earliest(call?.untilM, nextBeatM, nextSaveM, this.release.nextM, saved && restDueM(saved)) ?? null;
  }

  // ---- for whom

  private load(c: CrewStepContext): void {
    if (this.isLoaded) return;
    this.isLoaded = true;
    this.spec = parseSpec(storedJson(c, SPEC_KEY));
    // Whether the lease was really held is not stored, so after a restart it is assumed and can be
    // given back.
    this.leaseVessel = this.spec?.vessel ?? null;
  }

  private keepSpec(c: CrewStepContext, spec: PublishSpec | null): void {
    this.spec = spec;
    c.kvPut(SPEC_KEY, spec && JSON.stringify(spec));
  }

  /** The page's wish, as far as it holds for this boat, account and crew. */
  private specFor(account: string, vessel: string, crewId: string | null): PublishSpec | null {
    const { spec } = this;
    if (spec?.vessel !== vessel || spec.account !== account) return null;
    // A wish without a crew holds with any crew; one with a crew ends when that changes.
    return spec.crewId === null || spec.crewId === crewId ? spec : null;
  }

  private enter(
    c: CrewStepContext,
    channels: BoatChannels,
    { device, backend, control }: PublisherFacts,
    account: string,
    vessel: string,
  ): void {
    const server = [account, backend?.url, backend?.anonKey].join("\n");
    if (server !== this.server) {
      // That lease cannot be reached any more.
      if (this.server !== "") this.leaseVessel = null;
      this.server = server;
    }
    const isWhole = account !== "" && vessel !== "" && device && backend;
    const scope = isWhole ? [vessel, device, server].join("\n") : "";
    if (scope !== this.scope) {
      // On first entry there is nothing to leave, so a track the page told before the first step
      // survives.
      if (this.scope !== "") {
        this.track = null;
        this.isTrackSent = true;
        if (device) channels.boatSend(c, byeOf(device));
      }
      this.scope = scope;
      // This also forgets a call on its way; its answer will match no id.
      this.duty = newDuty();
      this.beats.clear();
      // A sign-out counts as another account here and erases the stored wish. A start without a
      // session does not get here, as the scope stays empty.
      if (this.spec && this.spec.account !== account) {
        this.leaseVessel = null;
        this.keepSpec(c, null);
      }
    }
    const crew = control.crewId ?? "";
    // The crew is not part of the scope text above. A new crew thus renews what was reported, but
    // keeps the lease and the start of the track.
    if (this.control.scope({ account, vessel, device: device ?? "", backend: backend?.url ?? "", crew })) {
      Object.assign(this.duty, { call: null, nextSaveM: null, savedMeta: "", reported: "" });
      this.beats.clear();
    }
  }

  private followTrack(c: CrewStepContext, tracking: boolean, spec: PublishSpec | null): void {
    const { duty } = this;
    if (tracking) {
      // The start is now only if the step before saw the track off. After a restart with the track
      // already on, `tracking` is null and the start stays unknown unless the wish holds it.
      duty.trackStart = spec?.start ?? duty.trackStart ?? (duty.tracking === false ? c.t : null);
    } else {
      duty.trackStart = null;
      // The first save of the next track empties the trail, unless the page has a new one by then.
      this.track = [];
      this.isTrackSent = false;
    }
    duty.tracking = tracking;
    // Stored with the wish, so that the start outlives a restart; when the track ends, null is
    // stored.
    if (spec && spec.start !== duty.trackStart) this.keepSpec(c, { ...spec, start: duty.trackStart });
  }

  // ---- what goes out

  private publish(
    c: CrewStepContext,
    channels: BoatChannels,
    facts: PublisherFacts,
    spec: PublishSpec | null,
    signed: Signed,
  ): void {
    const { duty } = this;
    const plan = publishPlan({ ...facts, boatGps: this.boatGps(c, facts) }, spec, c.t);
    // Ahead of the save, so that a lease to give back gets the call slot first.
    this.letGo(c, signed, plan);
    const { control, aboard, alone } = facts;
    // A device without a GPS knows by the boat's instruments that it is aboard, and says so itself.
    const told = this.beats.live(c.m).flatMap((beat) => (beat.aboard ? [beat.d] : []));
    const crew = control.devices ? publishableCrew(control.devices, [...aboard, ...told]) : null;
    // Either the server's word or the page's own, which counts for 60 seconds after it was last
    // told.
    const isViewed =
      this.control.view(c.m).viewed ||
      (spec?.viewed === true && this.specAtM !== null && c.m - this.specAtM < VIEWED_FRESH_MS);
    // Who comes to the boat's channel sees that this device takes requests to join.
    const presence = { u: this.control.account, o: this.control.data?.owner ?? null };
    channels.boatPresence(c, control.crewId === null ? null : presence);

    const beat: BoatBeat = {
      ...{ v: 1, k: "beat", d: signed.device, tier: plan.act === "publish" ? plan.tier : 0 },
      ...{ hold: duty.holding === true, start: duty.trackStart, fix: beatFix(plan) },
      aboard: crew?.find(({ device }) => device === signed.device)?.aboard ?? false,
    };
    // A device with tier 0 has no place to offer and is never elected. The beat is built first
    // because the election weighs it against those heard.
    const isElected = beat.tier > 0 && this.beats.elect(beat, c.m) === signed.device;
    const links = isElected && isViewed ? listOf(this.control.data?.links) : [];
    channels.liveWant(
      c,
      links.filter((hash) => typeof hash === "string"),
    );
    // With nobody to hear it no beat goes out, and null makes the first one leave as soon as that
    // changes.
    if (alone && !isViewed) duty.nextBeatM = null;
    else this.beat(c, channels, beat, isViewed, isElected);

    const meta: SaveMeta = {
      ...{ crew, consent: control.consent, opted_out: control.optedOut },
      start: isElected ? (earliest(duty.trackStart, this.beats.earliestStart(c.m)) ?? null) : duty.trackStart,
    };
    this.save(c, signed, isElected && plan.act === "publish" ? plan : null, meta);
    // Last in line: a release or save sent just above already fills the slot.
    if (!duty.call && this.control.readDue(c.m)) {
      this.send(c, signed, "read", signed.vessel, "boat_projection", {});
    }
  }

  /** Kept between two hearings: who can publish would change with each of them, and the boat be passed to and fro. */
  private boatGps({ t, m }: CrewStepContext, { instruments }: PublisherFacts): BoatGpsFix | null {
    const { duty } = this;
    const fix = boatGpsFix(instruments, t, BOAT_GPS_FRESH_MS);
    // Moves on with every step that still yields a fix, so the last one is kept for
    // BOAT_GPS_FRESH_MS after the instruments stop giving it.
    if (fix) duty.boatGps = { fix, untilM: m + BOAT_GPS_FRESH_MS };
    else if (duty.boatGps && m >= duty.boatGps.untilM) duty.boatGps = null;
    return duty.boatGps?.fix ?? null;
  }

  private letGo(c: CrewStepContext, signed: Signed, plan: PublishPlan): void {
    const { leaseVessel, release } = this;
    // The lease is kept while it is for the current boat and the plan does not say release. For a
    // former boat it goes back whatever the plan.
    if (leaseVessel === null || (leaseVessel === signed.vessel && plan.act !== "release")) {
      release.nextM = null;
      return;
    }
    if (this.duty.call || (release.nextM !== null && c.m < release.nextM)) return;
    this.send(c, signed, "release", leaseVessel, "release_boat_lease", {});
  }

  private beat(
    c: CrewStepContext,
    channels: BoatChannels,
    beat: BoatBeat,
    isViewed: boolean,
    isElected: boolean,
  ): void {
    const { duty } = this;
    const pace = beat.tier === 0 ? "listening" : isViewed ? "viewed" : "publishing";
    const nextM = c.m + BEAT_MS[pace];
    // A faster pace pulls the next beat forward. Sent at 0 while publishing it is due at 15000; if
    // a viewer comes at 4000, it is due at 7000. Null stays null, as Math.min would turn it into
    // 0.
    duty.nextBeatM = duty.nextBeatM === null ? null : Math.min(duty.nextBeatM, nextM);
    // The fix is not part of the key, so movement alone waits for the pace, while a change of role
    // goes out at once.
    const key = [beat.tier, beat.hold, beat.aboard, beat.start].join();
    if (key === duty.beatKey && duty.nextBeatM !== null && c.m < duty.nextBeatM) return;
    // After a failed send beatKey stays as it was, so the news in the beat still counts as untold.
    if (!channels.boatSend(c, beat)) {
      duty.nextBeatM = c.m + BEAT_RETRY_MS;
      return;
    }
    duty.beatKey = key;
    duty.nextBeatM = nextM;
    if (isElected && isViewed && beat.fix) channels.liveSend(c, { v: 1, fix: beat.fix });
  }

  /** `published`: null unless this device publishes for all. It tells its own consent and start all the same. */
  private save(c: CrewStepContext, signed: Signed, published: Published | null, meta: SaveMeta): void {
    const { duty } = this;
    // Without the election the last place is void, and a later turn at publishing starts afresh.
    if (published === null) duty.saved = null;
    const report = JSON.stringify([meta.consent, duty.trackStart, meta.opted_out]);
    const metaText = published && JSON.stringify(meta);
    // The publisher compares the whole meta, the others just their own report, so news about the
    // crew makes only the publisher save.
    const isChanged = metaText === null ? report !== duty.reported : metaText !== duty.savedMeta;
    const place = published && placeToSave(published.fix, duty.saved, c.m);
    if ((!isChanged && !place) || duty.call || (duty.nextSaveM !== null && c.m < duty.nextSaveM)) return;
    // A save made for the meta alone repeats whether the boat was last saved as at rest.
    const settled = place?.settled ?? duty.saved?.settled ?? false;
    // Until the lease is confirmed the trail goes along each time, except with a request to take
    // over.
    const isTrailDue = published !== null && !duty.refused && (!this.isTrackSent || duty.holding !== true);
    const track = isTrailDue ? this.track : null;
    // Noted before the answer: the server may grant the lease and the answer get lost, and it must
    // still be given back.
    if (published) this.leaseVessel = signed.vessel;
    const args = {
      p_publish: published && publishBody({ ...published, track, settled, takeover: duty.refused }),
      p_meta: meta,
    };
    this.send(c, signed, "save", signed.vessel, "boat_live_save", args, {
      ...{ track, tier: published?.tier ?? 0, meta: metaText, report },
      place: published && { lat: published.fix.lat, lon: published.fix.lon, settled, atM: c.m },
    });
  }

  private send(
    c: CrewStepContext,
    { backend, session, device }: Signed,
    what: Call["what"],
    vessel: string,
    procedure: string,
    args: object,
    save?: SentSave,
  ): void {
    // The count keeps ids apart, so a late answer cannot pass for that of a newer call.
    this.calls += 1;
    const id = `boat-publish-${this.calls}`;
    this.duty.call = { id, what, vessel, untilM: c.m + RPC_TIMEOUT_MS, ...(save && { save }) };
    // The boat is the one passed in, which for a release can differ from the signed one.
    const all = { p_vessel: vessel, p_device: device, ...args };
    c.request({
      ...rpcRequest({ backend, token: session.accessToken }, id, procedure, all),
      timeoutMs: RPC_TIMEOUT_MS,
    });
  }

  // ---- what comes back

  private answered(c: CrewStepContext, call: Call, { ok, status, body }: CoreInput): void {
    const { duty } = this;
    // Freed first, so that the next call can leave in this same step.
    duty.call = null;
    if (ok !== true) {
      c.log("boat-publish", { action: `${call.what}-failed`, status: status ?? null });
      if (call.what === "read") this.control.readFailed(c.m);
      else if (call.what === "save") this.saveLater(c);
      else {
        this.release.retryMs = nextWaitMs(this.release.retryMs, SAVE_RETRY);
        this.release.nextM = c.m + this.release.retryMs;
      }
      return;
    }
    if (call.what === "release") {
      if (duty.holding !== false) c.log("boat-publish", { action: "released" });
      // The cleared beat time makes the next beat tell the others that the lease is free.
      Object.assign(duty, { holding: false, refused: false, saved: null, nextBeatM: null });
      this.leaseVessel = null;
      this.release = { nextM: null, retryMs: undefined };
      return;
    }
    // A body that is no text becomes null: a read then counts as failed, and a save is handled as
    // one without an ok status.
    const answer = typeof body === "string" ? parseJson(body) : null;
    if (call.what === "read") {
      if (!this.control.accept(answer, c.m)) this.control.readFailed(c.m);
    } else if (call.save) this.saved(c, call.vessel, call.save, isRecord(answer) ? answer : {});
  }

  private saveLater(c: CrewStepContext): void {
    const { duty } = this;
    duty.retryMs = nextWaitMs(duty.retryMs, SAVE_RETRY);
    duty.nextSaveM = c.m + duty.retryMs;
  }

  private saved(
    c: CrewStepContext,
    vessel: string,
    sent: SentSave,
    answer: { readonly status?: unknown; readonly held?: unknown; readonly projection?: unknown },
  ): void {
    const { duty } = this;
    if (answer.status !== "ok") {
      // The meta counts as changed again, so it is sent anew after the wait: the last retry wait,
      // or 10 seconds if there was none.
      duty.savedMeta = "";
      if (answer.status === "refused") this.control.clear();
      duty.nextSaveM = c.m + (duty.retryMs ?? SAVE_RETRY.firstMs);
      return;
    }
    if (sent.meta !== null) duty.savedMeta = sent.meta;
    // Set from what was sent, not from the present state, so a change made during the call still
    // shows as a difference.
    duty.reported = sent.report;
    duty.nextSaveM = null;
    this.control.accept(answer.projection, c.m);
    // A save without a place did not ask for the lease, so its answer says nothing about it.
    if (!sent.place) return;
    const isHeld = answer.held === true;
    // Worked out before `holding` is overwritten below.
    const isTaken = isHeld && duty.holding !== true;
    if (isHeld !== duty.holding) {
      c.log("boat-publish", { action: isHeld ? "holding" : "refused", tier: sent.tier });
      duty.nextBeatM = null;
    }
    duty.holding = isHeld;
    duty.refused = !isHeld;
    duty.saved = isHeld ? sent.place : null;
    this.leaseVessel = isHeld ? vessel : null;
    if (isHeld) duty.retryMs = undefined;
    else this.saveLater(c);
    // Compared by identity: a track told during the call is another array and stays unsent. After
    // a takeover `sent.track` is null, so the branch below makes the trail due.
    if (isHeld && sent.track !== null && sent.track === this.track) this.isTrackSent = true;
    else if (isTaken && this.track !== null) {
      // The server wants the trail from whoever publishes now.
      this.isTrackSent = false;
      // Without a last place the next save counts as a first one, so the trail need not wait until
      // the boat moves.
      duty.saved = null;
    }
  }
}

function beatFix(plan: PublishPlan): BoatBeat["fix"] {
  if (plan.act !== "publish") return null;
  const { lon, lat, heading, speed, time } = plan.fix;
  // The order is fixed, longitude before latitude, and the longitude is wrapped before it goes to
  // other devices.
  return [wrapLon(lon), lat, heading, speed, time];
}
