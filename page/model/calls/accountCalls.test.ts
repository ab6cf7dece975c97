// Two friends whose devices share no crew call each other: core, page and the stand-in backend.
import { beforeAll, beforeEach, expect, test, vi } from "vitest";
import { recordOf } from "../../../src/json.ts";
import type { CallsView } from "../../../src/watch/calls/callsView.ts";
import { ServerCalls } from "../../../src/watch/calls/serverCalls.ts";
import type { CrewStepContext } from "../../../src/watch/context.ts";
import type { CoreRequest } from "../../../src/watch/request.ts";
import type { WatchState } from "../../../src/watch/watchState.ts";
import { type MadeBackend, type MadePerson, madeBackend } from "../../../test/made/madeBackend.ts";
import { MadeConnection, madeVoice } from "../../../test/made/madeConnection.ts";
import { madeCrewView } from "../../../test/made/madeCrewView.ts";
import { BackendError } from "../../backend/backendError.ts";
import type { CoreHandle } from "../../core/coreHandle.ts";
import { AccountCalls } from "./accountCalls.ts";
import { CallController } from "./callController.ts";
import { CallWays } from "./callWays.ts";

let made: MadeBackend;
let devices: Device[];
/** The events that the backend told, of all calls. */
const told: string[] = [];

/** A page over a core that has only the calls between accounts. */
class Device {
  readonly person: MadePerson;
  readonly id: string;
  /**
   * The core's half of the calls. It can outlive the page: a page that is loaded anew takes it
   * over with the events it holds.
   */
  readonly server: ServerCalls;
  readonly controller: CallController;
  readonly accounts: AccountCalls;
  /** What the page last heard of its core. */
  heard: CallsView | null = null;
  /** The host rings. */
  rings = false;
  /**
   * Read when the controller asks for the microphone, so a test may change it after the device is
   * made.
   */
  hasMicrophone = true;

  /** `server`: of the page before this one. */
  constructor(person: MadePerson, id: string, server?: ServerCalls) {
    this.person = person;
    this.id = id;
    const backend = { url: made.backend.origin, anonKey: made.backend.accounts.key };
    const session = { accessToken: person.token, refreshToken: "r", expiresAt: Number.MAX_SAFE_INTEGER };
    const facts = { selfId: id, account: person.id, session, backend, online: true, linkBusy: false };
    this.server = server ?? new ServerCalls(() => facts);
    // The getter of watchState below has a `this` of its own, so it needs the device by name.
    const device = this;
    // The same id as in `facts`: a "taken" that names another device than this one ends the
    // ringing here.
    const crew = madeCrewView({ self: { ...madeCrewView().self, id } });
    const core: Pick<CoreHandle, "command" | "watchState"> = {
      command: (command) => device.command({ ...command }),
      get watchState() {
        return { crew, calls: device.heard } as unknown as WatchState;
      },
    };
    // The controller needs a way to send and AccountCalls needs the controller, so the ways are
    // made empty first and get their one entry at the end.
    const ways = new CallWays();
    this.controller = new CallController({
      ...{ selfId: () => id, selfName: () => person.email, nameOf: () => "", iceServers: async () => [] },
      microphone: async () => {
        if (!this.hasMicrophone) throw new Error("none");
        return madeVoice();
      },
      connect: () => new MadeConnection() as unknown as RTCPeerConnection,
      core: {
        ...{ start: () => false, answer: () => {}, decline: () => {}, hangup: () => {}, media: () => {} },
        mediaSeen: () => {},
      },
      audio: {
        ...{ speaker: null, held: false, start: () => {}, setSpeaker: () => {}, hold: () => {}, play: () => {} },
        ...{ drop: () => {}, stop: () => {} },
      },
      send: ways.send,
    });
    // A refusal comes back as `error` and is not thrown, which is how AccountCalls.send reads it:
    // 204 gives null, 403 a BackendError.
    const client = {
      async rpc(name: string, args?: object) {
        const { status, body } = await person.rpc(name, args);
        const error = status < 300 ? null : new BackendError("refused", status);
        return { data: body, error, status };
      },
    };
    this.accounts = new AccountCalls({ core, client, controller: this.controller });
    ways.add(this.accounts);
  }

  /**
   * Made anew for each input, with one reading of the clock for the whole step. Nothing is ever
   * found in the store, so a core that starts again knows only what the backend tells it. Requests
   * are not waited for: their answers come back as a step of their own.
   */
  private get context(): CrewStepContext {
    const now = Date.now();
    return {
      ...{ t: now, m: now, kvGet: () => null, kvPut: () => true, rand: (count) => new Uint8Array(count) },
      now: () => now,
      ...{ log: () => {}, crewFact: () => {}, crewNews: () => {}, request: (request) => void this.perform(request) },
    };
  }

  /**
   * What has no method of its own here, such as "calls.outgoing", "calls.seen" and "calls.ended",
   * goes to the core as an intent.
   */
  command(cmd: { readonly type: string; readonly id?: unknown; readonly answered?: unknown }): void {
    const { type, id } = cmd;
    if (type === "crew.call-answer") this.server.answer(this.context, id);
    else if (type === "crew.call-decline") this.server.decline(this.context, id);
    else if (type === "crew.call-hangup") this.server.hangup(this.context, id);
    else if (type === "crew.ring-seen") this.server.ringSeen(this.context, id, cmd.answered === true);
    else this.server.intent(this.context, cmd);
    this.step();
  }

  /**
   * Both are null where a core is only to be woken, without any news.
   */
  hear(event: string | null, payload: unknown): void {
    this.server.event(this.context, event, payload);
    this.step();
  }

  /**
   * The last part of the address names the backend's function. The answer carries the request's
   * id, by which the core can tell what it belongs to.
   */
  private async perform({ kind, id, url, body, call }: CoreRequest): Promise<void> {
    if (kind === "ring") this.rings = call !== null;
    if (kind !== "http") return;
    const answer = await this.person.rpc(String(url).split("/").at(-1) ?? "", JSON.parse(String(body)));
    const fetched = {
      kind: "fetched",
      id,
      ok: answer.status < 300,
      status: answer.status,
      body: JSON.stringify(answer.body),
    };
    this.server.step(this.context, fetched as never);
    this.step();
  }

  /** As the core does after each input: the page hears it a moment later. */
  private step(): void {
    // The view is taken now and handed over 5 ms later, so a command that the page gives while it
    // is in `sync` does not call `sync` again within itself.
    this.server.step(this.context, null);
    const view = this.server.view();
    setTimeout(() => {
      // Before `sync`, because AccountCalls also looks up the ring in watchState while it handles
      // the view.
      this.heard = view;
      this.accounts.sync(view);
    }, 5);
  }

  get phase(): string {
    return this.controller.current.phase;
  }
}

beforeAll(async () => {
  made = await madeBackend();
  const { backend, ann, ben } = made;
  const { token } = (await ann.rpc("create_friend_invite")).body;
  await ben.rpc("accept_friend_invite", { invite_token: token });
  // Takes the place of the realtime channel: an event reaches the listed devices of the account in
  // its topic, so both of Ben's ring at once.
  vi.spyOn(backend.realtime, "tell").mockImplementation((topic, event, payload) => {
    told.push(event);
    for (const device of devices) if (topic === `calls-${device.person.id}`) device.hear(event, recordOf(payload));
  });
});

let ann: Device;
let ben: Device;
let bensTablet: Device;

// New pages and cores for each test, but the backend and what was changed in it stay.
beforeEach(() => {
  ann = new Device(made.ann, "aaaaaaaaaaaa");
  ben = new Device(made.ben, "bbbbbbbbbbbb");
  bensTablet = new Device(made.ben, "bbbbbbbbbbbc");
  devices = [ann, ben, bensTablet];
});

const phases = () => devices.map(({ phase }) => phase);
/**
 * One phase for each device, in the order of `devices`: with three devices, two phases never
 * match. It polls, since changes arrive by timers and answers.
 */
const until = (...wanted: string[]) => expect.poll(phases).toEqual(wanted);

test("a friend is rung on all devices, one answers, and the others end without a word", async () => {
  void ann.accounts.place(made.ben.id);
  await until("calling", "ringing", "ringing");
  // The name comes with the ring, as `nameOf` knows nobody here.
  expect([ben.rings, ben.controller.current.participants[1]?.name]).toEqual([true, "Ann"]);
  await ben.controller.answer();
  await until("in-call", "in-call", "ended");
  // The tablet hears "taken" with the device bbbbbbbbbbbb, which is not its own bbbbbbbbbbbc, and
  // so ends without a hangup.
  expect([ben.rings, bensTablet.rings, bensTablet.controller.current.endedReason]).toEqual([false, false, "taken"]);
  ann.controller.hangup();
  await until("ended", "ended", "ended");
});

test("who rings somebody that talks gets through when that call ends, and else hears why nobody answered", async () => {
  // A second device of Ann's account, so Ben's friendship covers her too. The tablet is left out
  // of the list, or it would ring for her call and could take it.
  const eve = new Device(made.ann, "eeeeeeeeeeee");
  devices = [ann, ben, eve];
  void ann.accounts.place(made.ben.id);
  await until("calling", "ringing", "idle");
  await ben.controller.answer();
  await until("in-call", "in-call", "idle");
  void eve.accounts.place(made.ben.id);
  // Ben's core rings while his page stays in its call: the page holds the offer back and answers
  // it with "call-busy".
  await expect.poll(() => ben.rings && told.includes("call-busy")).toBe(true);
  const { callId } = eve.controller.current;
  // Stands for the ringing time running out. The note needs this reason as well as the
  // "call-busy", which Eve's page hears a moment after the backend told it.
  eve.controller.endQuietly(callId ?? "", "no-answer");
  await expect.poll(() => eve.accounts.endedNote(callId ?? "")).toMatch("is on another call");
  void eve.accounts.place(made.ben.id);
  await until("in-call", "in-call", "calling");
  ben.controller.hangup();
  // The ring that waited is shown once the first call is over. Its offer is not sent again, so Ben
  // can answer only because the page held it.
  await until("ended", "ringing", "calling");
  await ben.controller.answer();
  await until("ended", "in-call", "in-call");
});

test("who answered hears that the call ended, also from a core that started meanwhile", async () => {
  void ann.accounts.place(made.ben.id);
  await until("calling", "ringing", "ringing");
  await ben.controller.answer();
  await until("in-call", "in-call", "ended");
  const event = {
    n: 1,
    call_id: ben.controller.current.callId ?? "",
    from: made.ann.id,
    event: "hangup",
    payload: null,
  };
  // The number 1 is below what this page has seen, so it takes the core for a new one and counts
  // from 0. Without that the hangup would pass for old news and the call would stay.
  ben.accounts.sync({ ring: null, events: [event] });
  expect(ben.phase).toBe("ended");
});

test("a page that is loaded anew while it rings can still answer", async () => {
  void ann.accounts.place(made.ben.id);
  await until("calling", "ringing", "ringing");
  // The phase can be "ringing" before the offer is there, and without the offer there is nothing
  // to answer.
  await expect.poll(() => ben.heard?.events.some(({ event }) => event === "call-offer")).toBe(true);
  // Ten times the delay of a step: the old page has told the core by now what it has seen, and
  // that must not cover the events of a ring that still goes on.
  await new Promise((resolve) => setTimeout(resolve, 50));
  ben = new Device(made.ben, ben.id, ben.server);
  devices = [ann, ben, bensTablet];
  // The new page has had no step yet, so it is given the core's present view by hand, in the order
  // that `step` keeps.
  ben.heard = ben.server.view();
  ben.accounts.sync(ben.heard);
  await ben.controller.answer();
  await until("in-call", "in-call", "ended");
});

test("a browser's page that is loaded anew while it rings, and its core with it, can still answer", async () => {
  void ann.accounts.place(made.ben.id);
  await until("calling", "ringing", "ringing");
  await expect.poll(() => ben.heard?.events.some(({ event }) => event === "call-offer")).toBe(true);
  // No core is handed over, so the offer that the old one held is gone with it.
  ben = new Device(made.ben, ben.id);
  devices = [ann, ben, bensTablet];
  ben.hear(null, null);
  await until("calling", "ringing", "ringing");
  await ben.controller.answer();
  // Allows four seconds, where expect.poll gives one by default.
  await expect.poll(phases, { timeout: 4000 }).toEqual(["in-call", "in-call", "ended"]);
});

test("a call is declined, and one that is given up stops ringing", async () => {
  void ann.accounts.place(made.ben.id);
  await until("calling", "ringing", "ringing");
  ben.controller.decline();
  await until("ended", "ended", "ended");
  // A decline keeps its own name on the caller's side too.
  expect(ann.controller.current.endedReason).toBe("decline");
  void ann.accounts.place(made.ben.id);
  await until("calling", "ringing", "ringing");
  ann.controller.hangup();
  await until("ended", "ended", "ended");
  // Nobody had accepted, so the end that Ben hears of counts as a plain hangup and not as a
  // failure.
  expect([ben.rings, ben.controller.current.endedReason]).toEqual([false, "hangup"]);
});

test("who answers without a microphone ends a call that did not go through, not one that was hung up", async () => {
  ben.hasMicrophone = false;
  void ann.accounts.place(made.ben.id);
  await until("calling", "ringing", "ringing");
  await ben.controller.answer();
  await until("ended", "ended", "ended");
  // Ann first hears "accept" and then a hangup from Ben's account while her call has no start
  // time: that makes it "failed". After a start it would be "hangup".
  expect([ann, ben].map(({ controller }) => controller.current.endedReason)).toEqual(["failed", "no-microphone"]);
});

test("who may not call hears why from the server", async () => {
  // The block stays in the shared backend, so a test after this one could not have Ann call Ben.
  await made.ben.rpc("block_person", { p_user: made.ann.id });
  await ann.accounts.place(made.ben.id);
  await until("ended", "idle", "idle");
  // The server's refusal comes with the event "rung" and is kept under the call's id. Ben's
  // devices stay idle, as no ring reaches them.
  expect(ann.accounts.endedNote(ann.controller.current.callId ?? "")).toBe("They don't take calls from you.");
});
