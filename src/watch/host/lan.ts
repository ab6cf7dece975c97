// The crew's line on the local network as a phone runs it: facts of the phone's program go in, its next actions come out.

import { b64url, parseB64url } from "../../bytes.ts";
import { asText } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";
import { CrewLanPolicy } from "../crew/lanRuntime/crewLanPolicy.ts";
import { LIMITS, POLICY } from "../crew/lanRuntime/lanRecord.ts";
import { LanSessions } from "../crew/lanRuntime/lanSessions.ts";
import type { CoreInput } from "../input.ts";

const SERVICE_TYPE = "_quillomarn._tcp";

/** `m` is the monotonic time of the fact. The fields that each `op` brings are unread. */
export interface LanFact {
  readonly op: string;
  readonly m: number;
  readonly [field: string]: unknown;
}

export type LanAction =
  /** Answered with "listening" or "listenFailed". */
  | { readonly op: "listen"; readonly readIdleMs: number }
  | { readonly op: "shutdown" }
  | { readonly op: "running"; readonly on: boolean }
  /** Answered with "registered" when the name was taken, and with "found" and "lost" for others of the type. */
  | { readonly op: "advertise"; readonly name: string; readonly type: string; readonly port: number }
  | { readonly op: "multicast"; readonly on: boolean }
  /** Answered with "connected". */
  | {
      /**
       * Comes back in "connected", which is how an answer finds its request.
       */
      readonly op: "connect";
      readonly job: number;
      readonly host: string;
      readonly port: number;
      readonly timeoutMs: number;
      readonly readIdleMs: number;
    }
  | { readonly op: "write"; readonly cid: string; readonly b64: string }
  | { readonly op: "close"; readonly cid: string }
  /** For the core. */
  | { readonly op: "input"; readonly input: CoreInput };

/**
 * The actions are to be carried out in their order: a stop, for instance, closes its connections
 * before the shutdown.
 */
export interface LanAnswer {
  readonly actions: readonly LanAction[];
  /** When a "wake" is due on the facts' clock. */
  readonly wakeAt: number | null;
}

/**
 * Each call makes a line with its own state, so one returned function has to receive all facts of
 * a phone, one after another.
 */
export function createLanPolicy(): (fact: LanFact) => LanAnswer {
  const line = new PhoneLine();
  return (fact) => line.answer(fact);
}

/**
 * Turns each fact into calls on the policy and the sessions. Both reply through callbacks that add
 * to the same list of actions while the fact is being taken, so the order of calls here is the
 * order of the phone's actions.
 */
class PhoneLine {
  private actions: LanAction[] = [];
  /**
   * Both clocks below read this, so time stands still within one fact.
   */
  private m = 0;
  /** Asked to listen, and not yet answered. */
  private starting = false;
  /**
   * The callbacks look up the current list when they run, which is why `answer` can replace it for
   * each fact.
   */
  private readonly sessions = new LanSessions({
    socket: {
      write: (cid, bytes) => this.act({ op: "write", cid, b64: b64url(bytes) }),
      close: (cid) => this.act({ op: "close", cid }),
    },
    sink: (line, from) => this.input({ event: "line", line, from }),
    now: () => this.m,
  });
  private readonly policy = new CrewLanPolicy({
    host: {
      connect: (job, host, port) =>
        this.act({
          op: "connect",
          job,
          host,
          port,
          timeoutMs: POLICY.connectTimeoutMs,
          readIdleMs: LIMITS.readIdleMs,
        }),
      advertise: (name, port) => this.act({ op: "advertise", name, type: SERVICE_TYPE, port }),
      multicast: (on) => this.act({ op: "multicast", on }),
      peers: (count, addresses) => this.input({ event: "peers", count, addresses }),
    },
    now: () => this.m,
    random: Math.random,
  });

  answer(fact: LanFact): LanAnswer {
    // A new array rather than an emptied one: the previous answer still holds the old one.
    this.actions = [];
    this.m = fact.m;
    this.take(fact);
    // Asked after the fact was taken, because the fact may have moved the next due time.
    return { actions: this.actions, wakeAt: this.policy.nextWake() ?? null };
  }

  private take(fact: LanFact): void {
    const { policy, sessions } = this;
    // A field that is missing or of the wrong type becomes "" or 0 instead of failing: "found"
    // without a port is passed on with port 0. An unknown `op` matches no case and yields no
    // actions, but still a wake time.
    const text = (field: string) => asText(fact[field]) ?? "";
    const number = (field: string) => (isFiniteNumber(fact[field]) ? fact[field] : 0);
    switch (fact.op) {
      case "start":
        this.start();
        break;
      case "stop":
        this.stop();
        break;
      case "listening":
        this.listening(number("port"));
        break;
      case "listenFailed":
        // Without this a later "start" would be taken for a repeated one and would not listen
        // again.
        this.starting = false;
        this.input({ event: "state", running: false, error: `Could not open a local socket: ${text("error")}` });
        break;
      case "send":
        policy.send(text("line"), addressesOf(fact.to));
        break;
      case "keep":
        policy.keep(text("from"));
        break;
      case "accepted":
        if (policy.running) sessions.admit(text("cid"), text("address"));
        else this.act({ op: "close", cid: text("cid") });
        break;
      case "connected": {
        // Read without the "" default, because null means that no socket came of the job. The
        // policy hears of that too, but there is nothing to close. A socket that the policy turns
        // down is closed here, or it would stay open without an owner.
        const cid = asText(fact.cid);
        if (!policy.connected(number("job"), cid) && cid !== null) this.act({ op: "close", cid });
        break;
      }
      case "bytes":
        this.bytes(text("cid"), text("b64"));
        break;
      case "closed":
        sessions.ended(text("cid"));
        break;
      case "found":
        policy.found(text("name"), text("host"), number("port"));
        break;
      case "lost":
        policy.lost(text("name"));
        break;
      case "registered":
        policy.registered(text("name"));
        break;
      case "network":
        policy.networkChanged();
        break;
      case "wake":
        policy.tick();
    }
  }

  private start(): void {
    // A repeated start is harmless: while running it just tells the state again, and while the
    // socket is still opening it does nothing, as the answer will report the state.
    if (this.policy.running) {
      this.input({ event: "state", running: true });
    } else if (!this.starting) {
      this.starting = true;
      this.act({ op: "listen", readIdleMs: LIMITS.readIdleMs });
    }
  }

  private stop(): void {
    if (!this.starting && !this.policy.running) return;
    // Tells `listening` that a socket which opens from now on is unwanted.
    this.starting = false;
    // Goes before the shutdown, so that closing connections and reporting zero peers come first in
    // the list.
    this.policy.stopped();
    this.act({ op: "shutdown" });
    this.act({ op: "running", on: false });
  }

  private listening(port: number): void {
    if (!this.starting) {
      // A stop came first.
      this.act({ op: "shutdown" });
      return;
    }
    this.starting = false;
    // The sessions are handed over here, and the advertising and multicast actions this causes
    // precede the report that the line runs.
    this.policy.started(port, this.sessions);
    this.act({ op: "running", on: true });
    this.input({ event: "state", running: true });
  }

  private bytes(cid: string, b64: string): void {
    // Text that cannot be parsed costs the peer its connection; the sessions see none of it.
    const bytes = parseB64url(b64);
    if (bytes) this.sessions.feed(cid, bytes);
    else this.act({ op: "close", cid });
  }

  private input(fields: object): void {
    this.act({ op: "input", input: { kind: "lan", ...fields } });
  }

  private act(action: LanAction): void {
    this.actions.push(action);
  }
}

/** Nothing when the core names no addresses: then the line is for everyone. */
function addressesOf(to: unknown): string[] | undefined {
  return Array.isArray(to) ? to.filter((address) => typeof address === "string") : undefined;
}
