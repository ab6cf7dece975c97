// Asks the backend whose boat the crew's vessel is.
import { asText, parseJson } from "../../../json.ts";
import type { CrewStepContext } from "../../context.ts";
import type { CoreInput } from "../../input.ts";
import { RPC_RETRY_MS, RPC_TIMEOUT_MS, rpcRequest } from "../account/rpcRequest.ts";
import { sessionAccount } from "../account/session.ts";
import type { Transport } from "../transport/transport.ts";

/** "mine": this account's. */
export type Seat = "mine" | "other" | "none";

export interface SeatFacts {
  readonly crewId: string;
  readonly vesselId: string | null;
  readonly boatProof: string;
  readonly isAnchored: boolean;
  /** Whether this device hears one of her owner's, who is somebody else. Asked only where the seat is in doubt. */
  readonly hearsOwner: () => boolean;
}

const CHECK_EVERY_MS = 1_800_000;
/** How long a crew may be without its seat, from when it can be asked for or had one last, or the anchor was raised. */
const CLAIM_GRACE_MS = 1_800_000;
const SEATS: readonly unknown[] = ["mine", "other", "none"] satisfies readonly Seat[];

interface Call {
  readonly id: string;
  readonly askedM: number;
}

export class CrewSeatReader {
  private readonly selfId: string;
  private readonly transport: Pick<Transport, "server">;
  /** Crew, vessel, account and backend; empty when one of them is missing. */
  private scope = "";
  private vesselId: string | null = null;
  private calls = 0;
  private call: Call | null = null;
  private nextM = Number.NEGATIVE_INFINITY;
  private askedProof = "";
  /** Since when the seat could be asked for, and was not known to be there, with no anchor down and no owner heard. */
  private sinceM: number | null = null;
  private last: { readonly seat: Seat; readonly askedM: number } | null = null;
  private isUsable = false;

  constructor(selfId: string, transport: Pick<Transport, "server">) {
    this.selfId = selfId;
    this.transport = transport;
  }

  /** `crew`: null in none. Answers a seat in the step in which it was read. */
  step(c: CrewStepContext, crew: SeatFacts | null, fetched: CoreInput | null): Seat | null {
    const { session, backend, online } = this.transport.server;
    const account = sessionAccount(session);
    const vesselId = crew?.vesselId || null;
    const isWhole = crew !== null && account !== "" && backend !== null;
    this.enter(isWhole ? [crew.crewId, vesselId ?? "", account, backend.url].join("\n") : "");
    this.vesselId = vesselId;
    const seat = this.hear(c, fetched);
    this.isUsable = isWhole && session !== null && session.expiresAt > c.t && online === true;
    // Nobody could get a seat back meanwhile.
    if (!this.isUsable) this.sinceM = null;
    if (!this.isUsable || !isWhole || !session) return seat;
    // Nobody falls out of the crew in the moment of a Raise, when all hands are busy, nor because its key changed unheard. The
    // owner's device may have no internet to tell of the key that it gave this one.
    if (crew.isAnchored || this.last?.seat === "mine" || crew.hearsOwner()) this.sinceM = c.m;
    this.sinceM ??= c.m;
    // The backend hears at once that the crew goes on under another key, without who was taken off it.
    const isDue = c.m >= this.nextM || crew.boatProof !== this.askedProof;
    if (vesselId !== null && !this.call && seat === null && isDue) {
      this.calls += 1;
      this.askedProof = crew.boatProof;
      this.call = { id: `crew-seat-${this.calls}`, askedM: c.m };
      const args = { p_vessel: vesselId, p_device: this.selfId, p_proof: crew.boatProof };
      c.request(rpcRequest({ backend, token: session.accessToken }, this.call.id, "crew_device_seat", args));
    }
    return seat;
  }

  /** Nobody has held the seat for longer than is tolerated. */
  unclaimed(m: number): boolean {
    const { last } = this;
    const untilM = this.graceEndM;
    if (this.scope === "" || untilM === null) return false;
    if (this.vesselId === null) return this.isUsable && m >= untilM;
    return last !== null && last.seat !== "mine" && last.askedM >= untilM;
  }

  due(): number | null {
    if (this.scope === "") return null;
    if (this.vesselId === null) return this.isUsable ? this.graceEndM : null;
    return this.call ? this.call.askedM + RPC_TIMEOUT_MS : this.nextM;
  }

  private get graceEndM(): number | null {
    return this.sinceM === null ? null : this.sinceM + CLAIM_GRACE_MS;
  }

  private enter(scope: string): void {
    if (scope === this.scope) return;
    this.scope = scope;
    this.call = null;
    this.nextM = Number.NEGATIVE_INFINITY;
    this.sinceM = null;
    this.last = null;
  }

  private hear(c: CrewStepContext, fetched: CoreInput | null): Seat | null {
    const { call } = this;
    if (!call) return null;
    if (fetched?.id !== call.id) {
      if (c.m >= call.askedM + RPC_TIMEOUT_MS) this.failed(c);
      return null;
    }
    const seat = fetched.ok === true ? parseJson(asText(fetched.body)) : undefined;
    if (!isSeat(seat)) {
      this.failed(c);
      c.log("crew-seat-failed", {
        vessel: this.vesselId,
        status: fetched.status ?? null,
        error: fetched.error ?? null,
      });
      return null;
    }
    this.call = null;
    this.last = { seat, askedM: call.askedM };
    const graceEndM = this.graceEndM ?? c.m + CLAIM_GRACE_MS;
    // What is asked at the end of the grace decides.
    const isEarly = seat !== "mine" && call.askedM < graceEndM;
    this.nextM = isEarly ? graceEndM : c.m + CHECK_EVERY_MS;
    return seat;
  }

  private failed(c: CrewStepContext): void {
    this.call = null;
    this.nextM = c.m + RPC_RETRY_MS;
  }
}

const isSeat = (value: unknown): value is Seat => SEATS.includes(value);
