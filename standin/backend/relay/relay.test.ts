/*
 * Checks the relay's hub mostly without a network: made devices hand it bytes and gather what it
 * sends back, under simple rights and a clock that the tests move. This makes each step finish
 * before the next, so nothing has to be awaited. One test reads and forges boat tickets directly,
 * and the last goes over real WebSockets to see the relay switched off and on.
 */
import { expect, test } from "vitest";
import { WebSocket } from "ws";
import { fromUtf8, utf8 } from "../../../src/bytes.ts";
import {
  auth,
  type CredentialKind,
  data,
  fromBody,
  hello,
  join,
  KIND,
  leave,
  PING,
  presence,
  type ServerFrame,
  serverFrame,
} from "../../../src/watch/crew/transport/relayMessages.ts";
import { madeBackend } from "../../../test/made/madeBackend.ts";
import { boatTicket, readBoatTicket } from "./boatTickets.ts";
import { type RelayConnection, RelayHub, type RelayRights } from "./relayHub.ts";

/**
 * A whole second, as a ticket keeps its end in seconds; a remainder would be lost and the ticket
 * read back would differ.
 */
const T0 = 1_750_000_000_000;
const CREW = utf8("c".repeat(43));

/** Tokens are accounts, credentials are topics. */
const rights: RelayRights = {
  caller: (token) => (token === "bad" ? null : { account: token, untilMs: T0 + 3000 }),
  // A public credential lets anybody in, but just to listen; the other kinds need an account. A
  // ticket ends after 1 s and the rest after 9 s, so a test can outlive the one and not the other.
  admit: (kind, credential, account) =>
    kind === KIND.PUBLIC || account !== null
      ? {
          topic: fromUtf8(credential),
          maySpeak: kind !== KIND.PUBLIC,
          untilMs: kind === KIND.TICKET ? T0 + 1000 : T0 + 9000,
        }
      : null,
};

/**
 * One connection to the hub, which greets as soon as it is made. The messages of a test therefore
 * always come after a first greeting.
 */
class Device {
  readonly heard: (ServerFrame | null)[] = [];
  isCutOff = false;
  private readonly connection: RelayConnection;

  constructor(hub: RelayHub, token: string) {
    this.connection = hub.connect({
      send: (bytes) => this.heard.push(serverFrame(bytes)),
      // The hub's way of cutting a device off, as opposed to `breaks`, where the device itself is
      // lost.
      end: () => {
        this.isCutOff = true;
      },
    });
    this.say(hello(token));
  }

  say(bytes: Uint8Array): void {
    this.connection.receive(bytes);
  }

  breaks(): void {
    this.connection.closed();
  }

  /** Answers the topic's number. */
  join(topic: string, kind: CredentialKind = KIND.SECRET, watches = false): number {
    this.say(join(1, kind, utf8(topic), watches));
    // The hub answers within `say`, so the last "joined" is the answer to this very request. A
    // refused one carries a status other than 0 and gives -1.
    const answer = this.heard.findLast((frame) => frame?.type === "joined");
    return answer?.type === "joined" && answer.status === 0 ? answer.topic : -1;
  }

  get payloads(): readonly unknown[] {
    return this.heard.flatMap((frame) => (frame?.type === "data" ? [fromBody(frame.payload)] : []));
  }

  get shown(): readonly string[] {
    return this.heard.flatMap((frame) => (frame?.type === "pres" ? [fromUtf8(frame.blob)] : []));
  }
}

function madeHub() {
  const clock = { now: T0 };
  // The hub reads the clock through a function, so a test moves the time by changing `now`.
  return { clock, hub: new RelayHub(rights, () => clock.now) };
}

test("devices of one topic hear each other, nobody hears itself or another topic", () => {
  const { hub } = madeHub();
  const [ann, ben, eve] = [new Device(hub, "ann"), new Device(hub, "ben"), new Device(hub, "eve")];
  // Makes "crew" the second topic on her connection while it is the first on Ben's, so the hub has
  // to translate the number for each receiver.
  ann.join("elsewhere");
  const topic = ann.join("crew");
  const benTopic = ben.join("crew");
  eve.join("other");
  ann.say(data(topic, { a: 1 }));
  expect([ann, ben, eve].map(({ payloads }) => payloads)).toEqual([[], [{ a: 1 }], []]);
  ben.say(leave(benTopic));
  ann.say(data(topic, { a: 2 }));
  // Still the one from before he left.
  expect(ben.payloads).toHaveLength(1);
  ann.say(PING);
  expect(ann.heard.at(-1)).toEqual({ type: "pong" });
});

test("a ticket at its end opens nothing, and a new one keeps the topic's number", () => {
  const { clock, hub } = madeHub();
  const [ann, ben] = [new Device(hub, "ann"), new Device(hub, "ben")];
  const topic = ann.join("boat", KIND.TICKET);
  ben.join("boat");
  // Exactly the ticket's end, T0 + 1000, at which it no longer holds.
  clock.now += 1000;
  ann.say(data(topic, 1));
  expect(ben.payloads).toEqual([]);
  // Joined by a secret this time, which is good until T0 + 9000; the number stays, so the device
  // can go on using it.
  expect(ann.join("boat")).toBe(topic);
  ann.say(data(topic, 2));
  expect(ben.payloads).toEqual([2]);
});

test("who watches is told who is there, who comes and who is lost", () => {
  const { hub } = madeHub();
  const [ann, ben, eve] = [new Device(hub, "ann"), new Device(hub, "ben"), new Device(hub, "eve")];
  // Said before Ben watches, so he must be told of it when he joins.
  ann.say(presence(ann.join("boat"), '{"ann":1}'));
  eve.join("boat");
  ben.join("boat", KIND.SECRET, true);
  eve.say(presence(1, '{"eve":1}'));
  ann.breaks();
  // The empty text is Ann's loss. Eve joined without watching and is shown nothing, though she was
  // there all the while.
  expect(ben.shown).toEqual(['{"ann":1}', '{"eve":1}', ""]);
  expect(eve.shown).toEqual([]);
});

test("without a sign-in one only listens", () => {
  const { hub } = madeHub();
  const [ann, guest] = [new Device(hub, "ann"), new Device(hub, "")];
  expect(guest.join("crew")).toBe(-1);
  const topic = guest.join("link", KIND.PUBLIC);
  ann.say(data(ann.join("link"), "here"));
  // Her number is right and the topic is joined, but a public credential gives no right to speak.
  guest.say(data(topic, "no, there"));
  expect([guest.payloads, ann.payloads]).toEqual([["here"], []]);
});

// Each row gives the token of the greeting, the messages after it and whether the hub cuts the
// device off. In the second row the message is a further greeting, since the device has already
// sent one.
test.each([
  ["a bad token", "bad", [], true],
  ["no greeting first", "ann", [hello("ann")], true],
  ["another account's token", "ann", [auth("ben")], true],
  ["a message that ends early", "ann", [join(1, KIND.SECRET, CREW).subarray(0, 9)], true],
  ["an unknown message", "ann", [Uint8Array.of(99)], true],
  ["a new token", "ann", [auth("ann")], false],
])("%s: cut off or not", (_, token, messages, isCutOff) => {
  const device = new Device(madeHub().hub, token);
  for (const bytes of messages) device.say(bytes);
  expect(device.isCutOff).toBe(isCutOff);
});

test("a connection ends with its token", () => {
  const { clock, hub } = madeHub();
  const [ann, guest] = [new Device(hub, "ann"), new Device(hub, "")];
  clock.now += 3000;
  // At T0 + 3000 Ann's token is at its end. The guest has no account whose token could end, and
  // stays.
  hub.endExpired();
  expect([ann.isCutOff, guest.isCutOff]).toEqual([true, false]);
});

test("a boat's ticket is good for its boat and its account until it ends", () => {
  const ticket = { vessel: "v1", account: "ann", untilMs: T0 };
  const sealed = boatTicket(ticket, "secret");
  expect(readBoatTicket(sealed, "secret", T0 - 1)).toEqual(ticket);
  // Six bytes of head come first, then the text ["v1","ann"], so byte 9 is the "1" of the boat:
  // the forged ticket names "v2", and the seal no longer fits.
  const forged = sealed.map((byte, at) => (at === 9 ? byte + 1 : byte));
  // In turn: at its very end, sealed with another secret, changed in its content, and too short to
  // hold a seal.
  const bad = [
    readBoatTicket(sealed, "secret", T0),
    readBoatTicket(sealed, "other", T0 - 1),
    readBoatTicket(forged, "secret", T0 - 1),
    readBoatTicket(Uint8Array.of(1), "secret", T0 - 1),
  ];
  expect(bad).toEqual([null, null, null, null]);
});

test("the backend's relay lets accounts in, breaks and comes back", async () => {
  const { backend, ann, ben } = await madeBackend();
  const address = `${backend.origin.replace("http", "ws")}/v1`;
  const connect = async (token: string) => {
    const socket = new WebSocket(address);
    const heard: (ServerFrame | null)[] = [];
    socket.on("message", (bytes: Buffer) => heard.push(serverFrame(bytes)));
    // A connection that is refused gives an error, so this settles on either event and the race
    // below cannot hang.
    const closed = new Promise((resolve) => socket.on("close", resolve).on("error", resolve));
    const opened = new Promise((resolve) => socket.on("open", () => resolve(true)));
    if ((await Promise.race([opened, closed])) !== true) return null;
    socket.send(hello(token));
    // Sent without waiting for an answer to the greeting, as the relay takes the messages in
    // order.
    socket.send(join(1, KIND.SECRET, CREW));
    const hears = (type: string) => expect.poll(() => heard.map((frame) => frame?.type)).toContain(type);
    return { socket, closed, hears };
  };
  const [first, second] = [await connect(ann.token), await connect(ben.token)];
  await first?.hears("joined");
  await second?.hears("joined");
  first?.socket.send(data(1, "hello"));
  await second?.hears("data");
  // Cuts those who are connected, which `closed` waits for, and lets nobody new in until it is on
  // again.
  backend.command("relay off");
  await first?.closed;
  expect(await connect(ann.token)).toBeNull();
  backend.command("relay on");
  const again = await connect(ann.token);
  await again?.hears("joined");
  // The socket itself opens, and the relay closes it once it has read the greeting.
  const stranger = await connect("forged");
  await stranger?.closed;
});
