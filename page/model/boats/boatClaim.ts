// This device's seat at the backend on the boat that it is aboard. Boats that it left are released first.
import { isFinalRefusal } from "../../../src/account/refusals.ts";
import { backoffMs } from "../../../src/backoff.ts";
import { asText, isRecord, listOf, parseJson, recordOf } from "../../../src/json.ts";
import type { KeptTexts } from "../../../src/settings/keptTexts.ts";
import type { CallBackend } from "../../backend/backendCall.ts";

const KEY = "quillomarn:boat-seats";
const CREW_KEY = "quillomarn:boat-crew";
const PROOFS_MAX = 8;
/** Names and captains change, and the backend may have lost the seat. */
const RENEW_MS = 600_000;
const REFUSED = { firstMs: 15_000, capMs: 600_000 } as const;

export interface BoatIdentity {
  readonly vesselId: string;
  readonly crewId: string;
  readonly name: string;
  /** Only who is of her crew can make it. */
  readonly proof: string;
  readonly captain: boolean;
}

/** A seat that this device took, or is to give back. */
interface BoatMembership {
  readonly user: string;
  readonly device: string;
  readonly vessel: string;
  readonly release: boolean;
  /** By which the backend gave the seat. */
  readonly proof?: string;
}

/** The proofs that this device saw its crew have, in their order, from the last one that the backend was told. */
interface CrewProofs {
  readonly crew: string;
  readonly proofs: readonly string[];
}

export interface ClaimHost {
  /** Who is signed in. */
  account(): string | null;
  /** This device's id in its crew; empty while that is not known. */
  deviceId(): string;
  /** The boat that it is aboard. */
  identity(): BoatIdentity | null;
  /** What this account sees of boats may be other now. */
  changed(): void;
  /** Nobody of this crew ever gets a seat on this boat again: her account was deleted, or somebody else has her id. */
  gone(vesselId: string): void;
  readonly call: CallBackend;
}

interface Owner {
  readonly user: string;
  readonly device: string;
}

interface Claimed {
  readonly identity: BoatIdentity;
  readonly atMs: number;
}

interface Refused {
  readonly key: string;
  readonly vessel: string;
  readonly times: number;
  readonly atMs: number;
}

export class BoatClaim {
  private readonly host: ClaimHost;
  private readonly texts: KeptTexts;
  private readonly monotonicMs: () => number;
  private seats: readonly BoatMembership[];
  private crew: CrewProofs;
  private held: Claimed | null = null;
  private refused: Refused | null = null;
  private running: Promise<void> | null = null;
  private isOwed = false;
  private isOn = false;
  private isLeaving = false;

  constructor(host: ClaimHost, texts: KeptTexts = localStorage, monotonicMs = () => performance.now()) {
    this.host = host;
    this.texts = texts;
    this.monotonicMs = monotonicMs;
    this.seats = listOf(parseJson(texts.getItem(KEY))).filter(isMembership);
    const { crew, proofs } = recordOf(parseJson(texts.getItem(CREW_KEY)));
    this.crew = { crew: asText(crew) ?? "", proofs: listOf(proofs).filter((proof) => typeof proof === "string") };
  }

  /** The boat on which the backend gave this device its seat. */
  get vessel(): string | null {
    return this.isLeaving ? null : (this.held?.identity.vesselId ?? null);
  }

  /** The backend knows her with a crew that this device is not of. */
  isRefused(vessel: string): boolean {
    return this.refused?.vessel === vessel && this.host.identity()?.vesselId === vessel;
  }

  /** The backend never gave this device a seat on the boat that it is aboard. */
  isNew(vessel: string): boolean {
    const owner = this.owner();
    const isKnown = (seat: BoatMembership) => owner !== null && isSeatOf(seat, owner) && seat.proof !== undefined;
    return (
      this.host.identity()?.vesselId === vessel && !this.seats.some((seat) => seat.vessel === vessel && isKnown(seat))
    );
  }

  /**
   * This device lost its seat on the boat that it is aboard. Who has just come may not be known yet, and who bought her may be
   * about to bring the crew's next key.
   */
  isOut(vessel: string): boolean {
    return this.isRefused(vessel) && !this.isNew(vessel) && (this.refused?.times ?? 0) > 1;
  }

  /** The backend does not know her as the account's: she may have been sold, or this device taken off. */
  doubt(vessel: string): void {
    if (this.held?.identity.vesselId === vessel) this.held = { ...this.held, atMs: Number.NEGATIVE_INFINITY };
  }

  start(): void {
    this.isOn = true;
    this.isLeaving = false;
  }

  stop(): void {
    this.isOn = false;
    this.held = null;
  }

  /** After each change of the crew, also while nobody is signed in. */
  noteCrew(): void {
    const { crewId = "", proof = "" } = this.host.identity() ?? {};
    const { crew, proofs } = this.crew;
    if (proof === "" || (crew === crewId && proofs.at(-1) === proof)) return;
    this.keepCrew({ crew: crewId, proofs: crew === crewId ? [...proofs, proof].slice(-PROOFS_MAX) : [proof] });
  }

  /** Other devices of the account leave the boat with this one. They may be switched off. */
  leaveWith(devices: readonly string[]): void {
    const user = this.host.account();
    const vessel = this.host.identity()?.vesselId;
    if (user === null || vessel === undefined) return;
    this.keep([...this.seats, ...devices.map((device) => ({ user, device, vessel, release: true }))]);
  }

  /** Answers when the present seat is claimed, as far as that succeeds now. */
  async sync(): Promise<void> {
    const owner = this.owner();
    this.noteCrew();
    if (!owner || this.isLeaving) return;
    const identity = this.host.identity();
    this.remember(owner, identity);
    if (this.held?.identity.vesselId !== identity?.vesselId) this.held = null;
    if (!this.isOn) return;
    if (this.running) {
      this.isOwed = true;
      await this.running;
      return;
    }
    await this.alone(() => this.claim(owner));
    if (!this.isOwed) return;
    this.isOwed = false;
    void this.sync();
  }

  /** Gives back everything that this account has from this device, before it is left. */
  async leaveAccount(): Promise<void> {
    const owner = this.owner();
    if (!owner) return;
    this.isLeaving = true;
    this.remember(owner, this.held?.identity ?? this.host.identity());
    this.remember(owner, null);
    this.held = null;
    await this.running;
    await this.alone(async () => void (await this.releaseLeft(owner)));
  }

  private owner(): Owner | null {
    const [user, device] = [this.host.account(), this.host.deviceId()];
    return user !== null && device !== "" ? { user, device } : null;
  }

  private async alone(work: () => Promise<void>): Promise<void> {
    this.running = work().catch((error) => console.warn("boats: seat not settled", error));
    await this.running;
    this.running = null;
  }

  private isStill({ user, device }: Owner): boolean {
    return this.isOn && !this.isLeaving && this.host.account() === user && this.host.deviceId() === device;
  }

  private leftBy({ user }: Owner): BoatMembership[] {
    return this.seats.filter((seat) => seat.release && seat.user === user);
  }

  private async claim(owner: Owner): Promise<void> {
    if (!(await this.releaseLeft(owner)) || !this.isStill(owner)) return;
    const identity = this.host.identity();
    if (!identity) return;
    this.remember(owner, identity);
    if (this.leftBy(owner).length > 0) {
      this.isOwed = true;
      return;
    }
    const { vesselId, name, proof, captain } = identity;
    const isIt = (seat: BoatMembership) => isSeatOf(seat, owner) && seat.vessel === vesselId;
    const before = this.seats.find(isIt)?.proof;
    const key = JSON.stringify([owner.user, owner.device, vesselId, name, proof, captain]);
    const now = this.monotonicMs();
    if (this.held && sameIdentity(this.held.identity, identity) && now - this.held.atMs < RENEW_MS) return;
    const refused = this.refused?.key === key ? this.refused : null;
    if (refused && now - refused.atMs < backoffMs(refused.times, REFUSED.firstMs, REFUSED.capMs)) return;
    const args = { p_vessel: vesselId, p_device: owner.device, p_name: name, p_captain: captain };
    let isGone = false;
    const ask = async (p_proof: string) => {
      const answer = await this.host.call("claim_boat", { ...args, p_proof });
      isGone ||= answer.data === "gone";
      if (answer.data === true) this.told(isIt, p_proof);
      return answer;
    };
    // Who was taken off the crew before this device had a seat has one by an earlier proof, and loses it to who follows that.
    for (const earlier of before === undefined ? this.crew.proofs.slice(0, -1) : []) {
      if ((await ask(earlier)).problem || !this.isStill(owner)) return;
    }
    let { data, problem } = await ask(proof);
    // A captain may bring a new proof. Who became it as her key changed is known as captain once the old one has said so.
    if (!problem && data !== true && captain && before !== undefined && before !== proof) {
      if ((await ask(before)).data === true) ({ data, problem } = await ask(proof));
    }
    if (problem || !this.isStill(owner)) return;
    if (this.host.identity()?.vesselId !== vesselId || this.leftBy(owner).length > 0) {
      this.isOwed = true;
      return;
    }
    if (data !== true) {
      this.held = null;
      this.refused = { key, vessel: vesselId, times: (refused?.times ?? 0) + 1, atMs: now };
      // The backend may know the crew by an earlier proof alone.
      if (isGone) this.host.gone(vesselId);
      if (!refused) this.host.changed();
      return;
    }
    this.refused = null;
    const isNew = this.held === null;
    this.held = { identity, atMs: now };
    if (isNew) this.host.changed();
  }

  /** The backend knows this device by that proof. */
  private told(isIt: (seat: BoatMembership) => boolean, proof: string): void {
    if (this.seats.some((seat) => isIt(seat) && seat.proof !== proof)) {
      this.keep(this.seats.map((seat) => (isIt(seat) ? { ...seat, proof } : seat)));
    }
    const at = this.crew.proofs.lastIndexOf(proof);
    if (at > 0) this.keepCrew({ ...this.crew, proofs: this.crew.proofs.slice(at) });
  }

  /** Answers whether none is left to release. */
  private async releaseLeft(owner: Owner): Promise<boolean> {
    for (const seat of this.leftBy(owner)) {
      if (this.host.account() !== owner.user) return false;
      const args = { p_vessel: seat.vessel, p_device: seat.device };
      const { problem } = await this.host.call("release_boat", args);
      // Whoever was taken off a boat has no seat to give back.
      if (problem && !isFinalRefusal(problem)) return false;
      this.keep(this.seats.filter((one) => one !== seat));
      if (this.held?.identity.vesselId === seat.vessel) this.held = null;
      this.host.changed();
    }
    return true;
  }

  /** Every other boat was left; null: all were. A seat on one that it is aboard again is not given back any more. */
  private remember(owner: Owner, identity: BoatIdentity | null): void {
    const isOwn = (seat: BoatMembership) => isSeatOf(seat, owner);
    const vessel = identity?.vesselId;
    const seats = this.seats.map((seat) => {
      const release = seat.vessel !== vessel;
      return isOwn(seat) && seat.release !== release ? { ...seat, release } : seat;
    });
    const isKnown = seats.some((seat) => isOwn(seat) && seat.vessel === vessel);
    if (vessel !== undefined && !isKnown) seats.push({ ...owner, vessel, release: false });
    if (seats.length !== this.seats.length || seats.some((seat, i) => seat !== this.seats[i])) this.keep(seats);
  }

  private keep(seats: readonly BoatMembership[]): void {
    this.seats = seats;
    this.store(KEY, seats);
  }

  private keepCrew(crew: CrewProofs): void {
    this.crew = crew;
    this.store(CREW_KEY, crew);
  }

  private store(key: string, value: unknown): void {
    try {
      this.texts.setItem(key, JSON.stringify(value));
    } catch {
      // A full store: what is in memory counts.
    }
  }
}

const isSeatOf = (seat: BoatMembership, { user, device }: Owner): boolean =>
  seat.user === user && seat.device === device;

const isMembership = (seat: unknown): seat is BoatMembership =>
  isRecord(seat) &&
  (seat.proof === undefined || typeof seat.proof === "string") &&
  [seat.user, seat.device, seat.vessel].every((text) => typeof text === "string") &&
  typeof seat.release === "boolean";

const sameIdentity = (a: BoatIdentity, b: BoatIdentity): boolean =>
  a.vesselId === b.vesselId && a.name === b.name && a.proof === b.proof && a.captain === b.captain;
