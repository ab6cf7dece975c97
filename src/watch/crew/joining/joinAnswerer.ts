// Answers requests to join that came through the backend, with an invite.
import { readJoinRequests, requestToAnswer, sealJoinAnswer } from "../../../crew/joinRequest.ts";
import { asText } from "../../../json.ts";
import type { CrewStepContext } from "../../context.ts";
import type { CoreInput } from "../../input.ts";
import { RPC_TIMEOUT_MS, rpcRequest } from "../account/rpcRequest.ts";
import { type Backend, type Session, sessionAccount } from "../account/session.ts";
import type { PairingView } from "../crewView.ts";
import { sinceOf } from "../document/cell.ts";
import type { CrewDoc } from "../document/crewDoc.ts";
import { activeMembers, crewVessel } from "../document/crewRoles.ts";
import type { Replica } from "../document/replica.ts";
import type { Transport } from "../transport/transport.ts";
import type { Pairing } from "./pairing.ts";

/** The invite made for one request. */
interface Answer {
  /**
   * The pairing's attempt number for this invite; a different one in the view means that another
   * attempt has taken its place.
   */
  readonly attempt: number;
  readonly vessel: string;
  /** Who asked to join. */
  readonly device: string;
  readonly request: string;
  /** The call that hands it to the backend, while it is under way. */
  call: { readonly id: string; readonly untilM: number } | null;
}

/**
 * What the last evaluation looked at. It is compared by reference, so a new list or a new members
 * object counts as a change even if its content is equal.
 */
interface Seen {
  readonly requests: readonly unknown[];
  readonly members: CrewDoc["members"];
  readonly phase: PairingView["phase"];
}

/** What it takes to answer. */
interface Listening {
  readonly crew: Replica;
  readonly vessel: string;
  readonly session: Session;
  readonly backend: Backend;
}

/**
 * Holds at most one answer at a time. A step first checks whether it can listen, then follows the
 * answer in hand, and then looks for a request to answer.
 */
export class JoinAnswerer {
  private readonly selfId: string;
  private readonly pairing: Pairing;
  private readonly transport: Pick<Transport, "server">;
  /** Crew, vessel, account and backend: with others everything begins anew. */
  private scope = "";
  /**
   * The facts of the last listening log, so that a line is written when one of them changes and
   * not at each step.
   */
  private logged = "";
  private calls = 0;
  /** Requests that are done with, by their ids. */
  private answered = new Set<string>();
  private answer: Answer | null = null;
  private evaluated: Seen | null = null;

  constructor(selfId: string, pairing: Pairing, transport: Pick<Transport, "server">) {
    this.selfId = selfId;
    this.pairing = pairing;
    this.transport = transport;
  }

  /** `requests`: the boat's pending ones, unread, in the step in which the backend sent them. */
  step(c: CrewStepContext, crew: Replica | null, fetched: CoreInput | null, requests: readonly unknown[] | null): void {
    // `listen` goes first because a change of scope drops the old answer before a reply could be
    // matched to it. `follow` runs even when nothing can be answered now, so a call still ends by
    // its reply or deadline while offline. The evaluation comes last and sees the pairing as
    // `follow` left it.
    const listening = this.listen(c, crew);
    this.follow(c, fetched);
    if (!listening) {
      this.evaluated = null;
      return;
    }
    if (requests) this.evaluate(c, listening, requests);
  }

  /**
   * Just the deadline of a call under way needs a wake-up; without a call there is none.
   */
  due(): number | null {
    return this.answer?.call?.untilM ?? null;
  }

  private listen(c: CrewStepContext, crew: Replica | null): Listening | null {
    const { session, backend, online } = this.transport.server;
    const account = sessionAccount(session);
    const vessel = (crew && crewVessel(crew.doc)?.edit.id) || null;
    const isLive = session !== null && session.expiresAt > c.t;
    // The first that holds is the logged reason, so the order matters: without a crew there is no
    // vessel either, and the reason is then "no-crew". An `online` of null is not taken for
    // offline.
    const lacks: readonly (readonly [reason: string, isSo: boolean])[] = [
      ["no-crew", crew === null],
      ["no-vessel", vessel === null],
      ["no-account", account === ""],
      ["no-backend", backend === null],
      ["expired-session", !isLive],
      ["offline", online === false],
    ];
    const reason = lacks.find(([, isSo]) => isSo)?.[0] ?? "ready";
    const [crewId, address, expiresAt] = [crew?.crewId ?? null, backend?.url ?? null, session?.expiresAt ?? null];
    const facts = [reason, crewId, vessel, account, address, expiresAt, online].join("\n");
    if (facts !== this.logged) {
      this.logged = facts;
      const told = { reason, device: this.selfId, crewId, vessel, account: account || null, backend: address };
      c.log("crew-join-listen", { ...told, expiresAt, internetOnline: online });
    }
    // An expired session or a lost connection is not part of this, so neither takes back an invite
    // that is on show. Losing the crew, vessel, account or backend does, as the scope then becomes
    // empty. The access token is left out too: a renewed one starts nothing anew.
    const isWhole = crew && vessel !== null && account !== "" && backend;
    const scope = isWhole ? [crewId, vessel, account, address, backend.anonKey].join("\n") : "";
    if (scope !== this.scope) {
      this.scope = scope;
      this.retire();
      this.answered.clear();
    }
    return isWhole && session && reason === "ready" ? { crew, vessel, session, backend } : null;
  }

  /** The answer in hand: its invite may be used or gone by now, and the backend may say that nobody waits for it. */
  private follow(c: CrewStepContext, fetched: CoreInput | null): void {
    const { answer } = this;
    if (!answer) return;
    const { attempt, phase, joined } = this.pairing.view;
    // A join leaves the phase at "inviting", so `retire` then cancels the invite and nobody else
    // can use it. The request is remembered first, because it may still be in the next list.
    if (attempt !== answer.attempt || phase !== "inviting" || joined === answer.device) {
      if (joined === answer.device) this.answered.add(answer.request);
      this.retire();
      return;
    }
    // The backend has been told, or the call has failed. Either way the invite stays until it is
    // used or ends.
    if (!answer.call) return;
    if (fetched?.id === answer.call.id) {
      // Cleared before the reply is judged, so the deadline no longer applies. "false" takes the
      // invite back, "true" leaves it, and anything else, such as a status of 503, is logged and
      // leaves it too.
      answer.call = null;
      const said = fetched.ok === true ? asText(fetched.body)?.trim() : undefined;
      if (said === "false") {
        this.answered.add(answer.request);
        this.retire();
      } else if (said !== "true") this.failed(c, answer, fetched.status);
    } else if (c.m >= answer.call.untilM) {
      // With the call cleared, a reply that comes after the deadline matches nothing and is
      // ignored.
      answer.call = null;
      this.failed(c, answer);
    }
  }

  private evaluate(c: CrewStepContext, listening: Listening, rows: readonly unknown[]): void {
    const { crew, session } = listening;
    const { members } = crew.doc;
    const pairing = this.pairing.view;
    const before = this.evaluated;
    // The phase is compared too, so that a request passed over during another pairing is looked at
    // again once that is over.
    if (before?.requests === rows && before.members === members && before.phase === pairing.phase) return;
    this.evaluated = { requests: rows, members, phase: pairing.phase };
    const requests = readJoinRequests(rows);
    // Keeps just the ids that are still listed, so the set cannot grow beyond the current
    // requests.
    this.answered = new Set(requests.map(({ id }) => id).filter((id) => this.answered.has(id)));
    const request = requestToAnswer(
      requests.filter(({ id }) => !this.answered.has(id)),
      {
        ...{ me: sessionAccount(session), selfId: this.selfId, now: c.t, pairing },
        members: new Map(activeMembers(crew.doc).map(({ id, status }) => [id, sinceOf(status)])),
      },
    );
    if (!request) return;
    // The invite has to exist before anything can be sealed, since its code is what the box
    // contains.
    this.pairing.createInvite(c);
    const { attempt, code } = this.pairing.view;
    const { vessel } = listening;
    const answer: Answer = { attempt, vessel, device: request.deviceId, request: request.id, call: null };
    // Set before the sealing, because `retire` cancels an invite only if it belongs to the answer
    // in hand.
    this.answer = answer;
    const box = code && sealJoinAnswer((count) => c.rand(count), request.key, code);
    if (!box) {
      this.failed(c, answer);
      // Remembered, so that the same unusable key does not make and cancel an invite with each new
      // list.
      this.answered.add(request.id);
      this.retire();
      return;
    }
    this.send(c, listening, answer, {
      ...{ p_vessel: vessel, p_device: this.selfId, p_for: request.deviceId },
      ...{ p_from: request.userId, p_answer: box },
    });
  }

  private send(c: CrewStepContext, { backend, session }: Listening, answer: Answer, args: object): void {
    // The count gives each call its own id, so a reply to an earlier call is not taken for this
    // one's.
    this.calls += 1;
    const id = `crew-join-${this.calls}`;
    answer.call = { id, untilM: c.m + RPC_TIMEOUT_MS };
    c.request(rpcRequest({ backend, token: session.accessToken }, id, "answer_crew_join", args));
  }

  /** An invite that was made for a request is good for nobody else. */
  private retire(): void {
    // Compares the attempt, so an invite made since then, for example by the user, is left alone.
    // Forgetting the evaluation lets the same list be judged again.
    const { attempt, phase } = this.pairing.view;
    if (this.answer?.attempt === attempt && phase === "inviting") this.pairing.cancel();
    this.answer = null;
    this.evaluated = null;
  }

  /**
   * `status` stays null when no reply is involved: a call past its deadline, or a box that could
   * not be made.
   */
  private failed(c: CrewStepContext, { vessel, device: forDevice }: Answer, status: unknown = null): void {
    const account = sessionAccount(this.transport.server.session);
    const facts = { phase: "answer_crew_join", vessel, device: this.selfId, account };
    c.log("crew-join-failed", { ...facts, forDevice, status });
  }
}
