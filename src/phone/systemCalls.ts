// Calls between the core and a phone's system call service: its screen, its audio routes and its notification.
import { t } from "../i18n/index.ts";
import { asText, isRecord } from "../json.ts";
import { SOUND_PRIORITY } from "../sound/alarmSounds.ts";
import { callerName } from "../watch/calls/callIdentity.ts";
import type { CallsView } from "../watch/calls/callsView.ts";
import type { CallView } from "../watch/crew/crewView.ts";
import { type CoreCommand, type CoreInput, type HostPower, hostPowerOf } from "../watch/input.ts";
import type { AlarmSound } from "../watch/present/alarmSound.ts";
import type { CoreRequest } from "../watch/request.ts";

type PlayedSound = Pick<AlarmSound, "priority">;
type ServerCalls = Pick<CallsView, "ring" | "active">;

/** A call that the system's call service should know. */
interface SystemCall {
  readonly id: string;
  readonly from: string;
  readonly name: string;
  readonly incoming: boolean;
}

interface AddedCall extends SystemCall {
  /** The system's number of the call. */
  readonly handle: number;
  /** The system said that it took the call. */
  readonly ready: boolean;
}

interface AudioEndpoint {
  readonly id: string;
  readonly type: string;
}

/** The crew's call, as far as a host follows it. */
type CoreCall = Pick<CallView, "id" | "phase">;

/** Everything that must survive a new script engine. It never enters the core's snapshot. */
export interface SystemCallsState {
  /** The incoming call that rings, as the core last asked. */
  ring: SystemCall | null;
  /** The call whose media the page runs. */
  media: SystemCall | null;
  /** The call answered on the system's screen, or seen answered by the core. */
  accepted: SystemCall | null;
  added: AddedCall | null;
  coreCall: CoreCall | null;
  /** The last handle given. */
  serial: number;
  activated: boolean;
  /** An answer or activation is asked and not confirmed. */
  activating: boolean;
  active: boolean;
  /** The server call in hand: the one that runs, else the one that rings. */
  serverCall: string | null;
  /** The last call that this host ended. */
  ended: string | null;
  /** The last call that failed or stopped; it is never added again. */
  failed: string | null;
  endpoints: readonly AudioEndpoint[];
  routed: string | null;
  routing: string | null;
  routeFailed: string | null;
  speaker: boolean;
  /** The priority of the sound that the page plays, -1 for none. */
  playbackPriority: number;
  silent: boolean;
  /** The call that the ongoing-call notification shows. */
  notification: string | null;
  /** `active` as the power record last told it. */
  held: boolean;
  /** A call whose screen is to be opened. */
  open: string | null;
  /** A call to report as hung up. */
  hangup: string | null;
  pending: CoreRequest[];
  power: HostPower | null;
  repower: boolean;
  /** The first output was seen. */
  cleared: boolean;
}

const START: SystemCallsState = {
  ring: null,
  media: null,
  accepted: null,
  added: null,
  coreCall: null,
  serial: 0,
  activated: false,
  activating: false,
  active: false,
  serverCall: null,
  ended: null,
  failed: null,
  endpoints: [],
  routed: null,
  routing: null,
  routeFailed: null,
  speaker: false,
  playbackPriority: -1,
  silent: false,
  notification: null,
  held: false,
  open: null,
  hangup: null,
  pending: [],
  power: null,
  repower: false,
  cleared: false,
};

const TELECOM = { callType: "audio", capabilities: [], app: ["baseline"] } as const;
const SPEAKER_FIRST = ["speaker", "earpiece"] as const;
const EAR_FIRST = ["bluetooth", "wired", "earpiece", "speaker"] as const;

/** What a "ring" request says of its call. */
function ringCall({ id, from, name }: Pick<SystemCall, "id" | "from" | "name">) {
  const button = (label: string, type: string) => ({ label, command: { type, id } });
  return {
    id,
    from,
    name,
    body: t("opsCore.call.body"),
    answer: button(t("opsCore.call.answer"), "crew.call-answer"),
    decline: button(t("opsCore.call.decline"), "crew.call-decline"),
  };
}

export class SystemCalls {
  private s: SystemCallsState = { ...START, pending: [] };

  save(): SystemCallsState {
    return { ...this.s, pending: [...this.s.pending] };
  }

  restore(state: SystemCallsState): void {
    this.s = { ...START, ...state, pending: [...state.pending] };
  }

  /** Looks at an input before the core does. Answers the input to step. */
  input(input: CoreInput): CoreInput {
    const { s } = this;
    if (input.kind === "power") {
      s.power = hostPowerOf(input);
      return { ...input, call: s.active };
    }
    const cmd = input.kind === "command" ? input.cmd : undefined;
    if (cmd === undefined) return input;
    switch (cmd.type) {
      case "call.power":
        return s.power === null ? input : this.powerInput(input, s.power);
      case "crew.call-decline":
        if (s.ring !== null && cmd.id === s.ring.id) {
          s.pending.push({ kind: "event", name: "call-decline", reason: s.ring.id });
        }
        return input;
      case "sound.playback":
        if (typeof cmd.priority === "number") s.playbackPriority = cmd.priority;
        return input;
      case "crew.call-hangup": {
        const { ongoing } = this;
        if (ongoing !== null && (cmd.id === undefined || cmd.id === ongoing.id)) this.end(ongoing.id);
        return input;
      }
      case "crew.ring-seen":
        if (cmd.id === s.serverCall && cmd.answered === true && s.added?.id === s.serverCall) this.accept();
        return input;
      case "call.page-destroyed":
        if (s.media !== null) this.end(s.media.id);
        return input;
      case "call.media":
        this.pageMedia(cmd);
        return input;
      case "call.event": {
        const answer = this.systemEvent(cmd);
        return answer === undefined ? input : { ...input, cmd: answer };
      }
      default:
        return input;
    }
  }

  /** The call is over on this host. */
  end(id: string): void {
    const { s } = this;
    s.failed = id;
    s.ended = id;
    if (s.media?.id !== id && s.accepted?.id !== id) return;
    if (s.media?.id === id) s.media = null;
    if (s.accepted?.id === id) s.accepted = null;
    s.hangup = id;
  }

  /**
   * Adds what the system's call service must do to a step's requests. The core's own calls are absent from an output in
   * which they did not change.
   */
  present(
    requests: readonly CoreRequest[],
    sound: PlayedSound | null,
    crewCall: CoreCall | null | undefined,
    serverCalls: ServerCalls | null | undefined,
  ): CoreRequest[] {
    const { s } = this;
    const out = [...requests];
    const rings = out.some((request) => request.kind === "ring");
    if (!s.cleared) {
      s.cleared = true;
      // What a process that died left on the screen goes.
      if (!rings) out.unshift({ kind: "call-notify", call: null });
    }
    out.push(...s.pending.splice(0));
    if (crewCall !== undefined) this.followCallView(crewCall);
    if (serverCalls !== undefined) this.followServerCalls(serverCalls);
    if (s.hangup !== null) out.push({ kind: "event", name: "call-hangup", reason: s.hangup });
    s.hangup = null;
    this.ring(out, rings, sound);
    this.addWanted(out);
    if (s.open !== null && s.open === s.added?.id && s.accepted !== null) out.push({ kind: "call-open", id: s.open });
    s.open = null;
    this.notifyOngoing(out, rings);
    if (s.held !== s.active) {
      s.held = s.active;
      s.repower = true;
    }
    if (s.added?.ready && s.media !== null) this.runMedia(out, s.added, s.media);
    return out;
  }

  /** Whether the core must hear the host's power record again, because a call began or ended. True once. */
  takeRepower(): boolean {
    const { s } = this;
    const taken = s.repower && s.power !== null;
    s.repower = false;
    return taken;
  }

  private get ongoing(): SystemCall | null {
    return this.s.media ?? this.s.accepted;
  }

  private powerInput({ t: wall, m }: CoreInput, power: HostPower): CoreInput {
    return {
      ...power,
      kind: "power",
      call: this.s.active,
      ...(wall !== undefined && { t: wall }),
      ...(m !== undefined && { m }),
    };
  }

  /** The call in the system's hands is answered. */
  private accept(): void {
    const { added } = this.s;
    if (added === null) return;
    const { id, from, name, incoming } = added;
    this.s.accepted = { id, from, name, incoming };
  }

  private pageMedia(cmd: CoreCommand): void {
    const { s } = this;
    const { op, id } = cmd;
    if (op === "start" && typeof id === "string" && id !== "") {
      if (id === s.ended || (id === s.coreCall?.id && s.coreCall.phase === "ended")) return;
      const name = callerName(cmd.name, { verbatim: true });
      s.media = { id, from: asText(cmd.from) ?? id, name, incoming: cmd.incoming === true };
      s.speaker = cmd.speaker === true;
      s.failed = null;
    } else if (op === "stop") {
      s.failed = this.ongoing?.id ?? s.failed;
      s.media = null;
      s.accepted = null;
    } else if (op === "speaker") {
      s.speaker = cmd.on === true;
      s.routeFailed = null;
    }
  }

  /** Takes an event of the system's call service. Answers the command that the core is given instead, if any. */
  private systemEvent(cmd: CoreCommand): CoreCommand | undefined {
    const { s } = this;
    const { event, id, handle } = cmd;
    const { added } = s;
    if (added === null || id !== added.id || handle !== added.handle) {
      if (event === "ready" && typeof id === "string" && typeof handle === "number") {
        s.pending.push({ kind: "call", op: "end", id, handle, cause: "remote" });
      }
      return undefined;
    }
    switch (event) {
      case "ready":
        s.added = { ...added, ready: true };
        return undefined;
      case "endpoints":
        if (Array.isArray(cmd.endpoints)) {
          s.endpoints = cmd.endpoints.flatMap(parseEndpoint);
          s.routeFailed = null;
        }
        return undefined;
      case "inactive":
        s.active = false;
        return undefined;
      case "active":
        this.nowActive();
        return undefined;
      case "answer":
        this.nowActive();
        this.accept();
        s.open = added.id;
        return { type: "crew.call-answer", id: added.id };
      case "result":
        return this.result(cmd, added);
      case "failed":
      case "disconnected":
        return this.lost(added, cmd.rejected === true, event === "disconnected");
      default:
        return undefined;
    }
  }

  private nowActive(): void {
    this.s.active = true;
    this.s.activated = true;
    this.s.activating = false;
  }

  private result({ op, ok, endpoint }: CoreCommand, { id }: AddedCall): CoreCommand | undefined {
    const { s } = this;
    if (op === "route" && s.routing !== null && endpoint === s.routing) {
      if (ok === true) s.routed = s.routing;
      else s.routeFailed = s.routing;
      s.routing = null;
    }
    if (op !== "answer" && op !== "active") return undefined;
    if (ok === true) {
      this.nowActive();
      return undefined;
    }
    s.activating = false;
    s.failed = id;
    s.hangup = id;
    s.media = null;
    s.accepted = null;
    return { type: "crew.call-hangup", id };
  }

  private lost({ id }: AddedCall, rejected: boolean, disconnected: boolean): CoreCommand | undefined {
    const { s } = this;
    const wasLive = s.active || s.media?.id === id;
    if (wasLive) s.hangup = id;
    s.failed = id;
    s.media = null;
    s.accepted = null;
    this.forgetAdded();
    if (!wasLive && !(disconnected && rejected)) return undefined;
    return { type: rejected ? "crew.call-decline" : "crew.call-hangup", id };
  }

  private forgetAdded(): void {
    const { s } = this;
    s.added = null;
    s.active = false;
    s.activated = false;
    s.activating = false;
    s.endpoints = [];
    s.routed = null;
    s.routing = null;
    s.routeFailed = null;
  }

  private followCallView(call: CoreCall | null): void {
    const { s } = this;
    const before = s.coreCall;
    if (before !== null && (call === null || call.id !== before.id || call.phase === "ended")) {
      if (s.media?.id === before.id) {
        s.media = null;
        s.hangup = before.id;
      }
      if (s.accepted?.id === before.id) s.accepted = null;
    }
    s.coreCall = call === null ? null : { id: call.id, phase: call.phase };
    if (call?.phase === "answered" && call.id === s.added?.id && call.id !== s.failed) this.accept();
  }

  private followServerCalls(calls: ServerCalls | null): void {
    const { s } = this;
    const ring = calls?.ring ?? null;
    const inHand = calls?.active ?? ring?.id ?? null;
    if (s.serverCall !== null && s.serverCall !== inHand) this.end(s.serverCall);
    s.serverCall = inHand;
    if (ring?.answered && ring.id === s.added?.id && ring.id !== s.failed && ring.id !== s.ended) this.accept();
  }

  /** Completes the step's "ring" requests, or repeats the last one when a louder sound came or went. */
  private ring(out: CoreRequest[], rings: boolean, sound: PlayedSound | null): void {
    const { s } = this;
    const silent = Math.max(sound?.priority ?? -1, s.playbackPriority) > SOUND_PRIORITY.ring;
    out.forEach((request, i) => {
      if (request.kind !== "ring") return;
      s.ring = parseRing(request.call);
      out[i] = { ...request, call: s.ring === null ? null : ringCall(s.ring), silent };
    });
    if (!rings && s.ring !== null && silent !== s.silent) out.push({ kind: "ring", call: ringCall(s.ring), silent });
    s.silent = silent;
  }

  /** Puts the wanted call into the system's hands, in place of the one that it has. */
  private addWanted(out: CoreRequest[]): void {
    const { s } = this;
    const wanted = this.ongoing ?? s.ring;
    if (wanted?.id === s.added?.id && (s.added === null || s.added.id !== s.failed)) return;
    if (s.added?.ready) {
      out.push({ kind: "call", op: "end", id: s.added.id, handle: s.added.handle, cause: "remote" });
    }
    this.forgetAdded();
    if (wanted === null || wanted.id === s.failed) return;
    s.serial += 1;
    s.added = { ...wanted, handle: s.serial, ready: false };
    const { incoming, ...caller } = wanted;
    const direction = incoming ? "incoming" : "outgoing";
    out.push({ kind: "call", op: "add", ...caller, direction, ...TELECOM, handle: s.serial });
  }

  private notifyOngoing(out: CoreRequest[], rings: boolean): void {
    const { s, ongoing } = this;
    if (ongoing !== null && (rings || s.notification !== ongoing.id)) {
      const { id, name } = ongoing;
      const hangup = { command: { type: "crew.call-hangup", id } };
      out.push({ kind: "call-notify", call: { id, name, body: t("opsCore.call.body"), silent: true, hangup } });
    } else if (ongoing === null && s.notification !== null && s.ring === null) {
      out.push({ kind: "call-notify", call: null });
    }
    s.notification = ongoing?.id ?? null;
  }

  /** The page runs the call's media: the system's call becomes active and takes the right audio endpoint. */
  private runMedia(out: CoreRequest[], { id, handle }: AddedCall, media: SystemCall): void {
    const { s } = this;
    if (!s.activated && !s.activating) {
      s.activating = true;
      out.push({ kind: "call", op: media.incoming ? "answer" : "active", id, handle, callType: TELECOM.callType });
    }
    const endpoint = this.bestEndpoint();
    if (endpoint === undefined || s.routing !== null || endpoint === s.routed || endpoint === s.routeFailed) return;
    s.routing = endpoint;
    out.push({ kind: "call", op: "route", id, handle, endpoint });
  }

  private bestEndpoint(): string | undefined {
    const { speaker, endpoints } = this.s;
    for (const type of speaker ? SPEAKER_FIRST : EAR_FIRST) {
      const offered = endpoints.find((endpoint) => endpoint.type === type);
      if (offered !== undefined) return offered.id;
    }
    return undefined;
  }
}

function parseEndpoint(endpoint: unknown): AudioEndpoint[] {
  if (!isRecord(endpoint)) return [];
  const { id, type } = endpoint;
  return typeof id === "string" && typeof type === "string" ? [{ id, type }] : [];
}

function parseRing(call: unknown): SystemCall | null {
  if (!isRecord(call)) return null;
  const id = asText(call.id) ?? "";
  return { id, from: asText(call.from) ?? "", name: callerName(call.name, { verbatim: true }), incoming: true };
}
