// Devices whose chat is real, and whose crew link is a function: what one sends the others hear in their next step.
import { b64url, utf8 } from "../../src/bytes.ts";
import { isRecord, parseJson } from "../../src/json.ts";
import { ChatEngine } from "../../src/watch/chat/chatEngine.ts";
import type { ChatFacts, ChatMember, ChatPort } from "../../src/watch/chat/chatFacts.ts";
import type { ChatItem } from "../../src/watch/chat/chatItem.ts";
import type { ChatMessage, ChatStateView } from "../../src/watch/chat/chatStateView.ts";
import { MadeStep } from "./madeLink.ts";

/**
 * Each device starts aboard this vessel, so devices of one crew see each other as members until a
 * test changes `vessel`.
 */
export const VESSEL = "0b0a0000-0000-7000-8000-000000000001";

/** An account's id by a letter. */
export const account = (letter: string): string => `${letter.repeat(8)}-0000-4000-8000-000000000000`;

interface Asked {
  readonly id: string;
  readonly rpc: string;
  readonly args: { readonly [name: string]: unknown };
}

export class MadeChatDevice {
  /**
   * Clock, requests and store of this device. It outlives restart, which is how a new engine finds
   * what the last one kept.
   */
  readonly c: MadeStep;
  readonly id: string;
  readonly crew: MadeChatCrew;
  engine: ChatEngine;
  account: string;
  /**
   * False cuts the device off both ways: carry skips it as sender and as receiver, and factsNow
   * shows the pair as not heard on either side.
   */
  isHeard = true;
  online: boolean | null = null;
  joined = false;
  vessel: ChatFacts["vessel"] = { id: VESSEL, name: "Wild Duck" };
  /** What the page has taken. */
  readonly page: ChatMessage[] = [];
  /**
   * Filled by carry when others send, and emptied at the start of this device's next step.
   */
  readonly heard: { readonly from: string; readonly item: ChatItem }[] = [];
  private facts: ChatFacts | null = null;

  constructor(crew: MadeChatCrew, id: string, of: string, seed: number) {
    this.crew = crew;
    this.id = id;
    this.account = of;
    this.c = new MadeStep();
    this.c.rand(seed);
    // Comes last, because start hands `c` to the engine and the port it builds reads `crew` and
    // `account`.
    this.engine = this.start();
  }

  /** As after a kill: only the store is left. */
  restart(): void {
    this.heard.length = 0;
    this.engine = this.start();
  }

  get view(): ChatStateView {
    return this.engine.view(this.c);
  }

  /** The bodies that the page has, of one thread. */
  lines(thread: string): string[] {
    const own = this.page.filter((message) => message.thread === thread);
    return own.sort((a, b) => a.sentAt - b.sentAt).map(({ body }) => body);
  }

  /**
   * Steps right after the intent, so its effects can be checked as soon as this returns.
   */
  command(type: string, fields: object = {}): void {
    this.engine.intent(this.c, { type: `chat.${type}`, ...fields });
    this.step();
  }

  /**
   * Frames go in before the answer, and the page takes its batch only after both, so one step can
   * show messages from either source.
   */
  step(answer: { readonly id: string } | null = null): void {
    for (const { from, item } of this.heard.splice(0)) this.engine.frame(this.c, from, item);
    this.engine.step(this.c, answer && { kind: "fetched", ...answer });
    const { batch } = this.view;
    const last = batch.at(-1);
    // With nothing new for the page there is no "seen" to report, and no second step.
    if (!last) return;
    this.page.push(...batch);
    // Reports the number of the last message taken, after the whole batch is on the page; the step
    // after it lets the engine act on that.
    this.engine.intent(this.c, { type: "chat.seen", upTo: last.n });
    this.engine.step(this.c, null);
  }

  /** Requests to the server since the last time, oldest first. */
  asked(): Asked[] {
    // Takes every request off the list, also those that are not http, so notifications not yet
    // read by notified are gone after this. notified drops http requests in the same way.
    return this.c.requests.splice(0).flatMap((request) => {
      if (request.kind !== "http") return [];
      const args = parseJson(String(request.body));
      // The name is the last part of the path: a url ending in "/rpc/send" gives "send". A body
      // that is no JSON object gives empty args.
      return [
        { id: String(request.id), rpc: String(request.url).split("/").at(-1) ?? "", args: isRecord(args) ? args : {} },
      ];
    });
  }

  answer(id: string, body: unknown): void {
    this.step({ id, ok: true, status: 200, body: JSON.stringify(body) } as never);
  }

  fail(id: string, status: number, error = "failed"): void {
    this.step({ id, ok: false, status, error } as never);
  }

  /** Notifications since the last time, as one line each. */
  notified(): string[] {
    const notices = this.c.requests.filter(({ kind }) => kind === "notify" || kind === "notify-clear");
    this.c.requests.length = 0;
    return notices.map(({ kind, title, body }) => (kind === "notify" ? `${title} | ${body}` : "cleared"));
  }

  private start(): ChatEngine {
    const port: ChatPort = {
      facts: () => this.factsNow(),
      send: (_, items, to) => this.crew.carry(this, items, to),
    };
    return new ChatEngine(port, this.c);
  }

  private factsNow(): ChatFacts {
    // Members are the other devices with the same vessel id, looked up at each call, so a change
    // of `vessel` shows at once. Without a vessel there are none.
    const others = this.vessel
      ? this.crew.devices.filter((one) => one !== this && one.vessel?.id === this.vessel?.id)
      : [];
    const members = others.map(
      (one): ChatMember => ({
        ...{ id: one.id, name: one.id, account: one.account || null, chat: one.account !== "", key: true, since: 0 },
        heard: this.isHeard && one.isHeard,
      }),
    );
    // Compared by content, so that an unchanged crew keeps the very same array and a reader
    // comparing by identity sees no change. On the first call there are no earlier facts, and the
    // new list is used.
    const isSame = JSON.stringify(members) === JSON.stringify(this.facts?.members);
    // The token has the three dotted parts of a JWT, but only the middle one carries anything: the
    // account as `sub`.
    const claims = b64url(utf8(JSON.stringify({ sub: this.account })));
    // Expires an hour after the device's present time, and is made anew at each call, so it does
    // not run out as time passes. It is given only with an account and while `online` is true;
    // null counts as not online.
    const session = { accessToken: `a.${claims}.c`, refreshToken: "r", expiresAt: this.c.t + 3_600_000 };
    this.facts = {
      account: this.account,
      session: this.account && this.online ? session : null,
      backend: { url: "https://backend.example", anonKey: "key" },
      online: this.online,
      vessel: this.vessel,
      members: isSame && this.facts ? this.facts.members : members,
      since: 0,
      joined: this.joined,
    };
    return this.facts;
  }
}

export class MadeChatCrew {
  readonly devices: MadeChatDevice[] = [];

  /** `of`: the letter of its account. */
  device(id: string, of: string): MadeChatDevice {
    // The seed is the device's place in the crew, from 1, so it must be counted before the push.
    // The same order of calls gives the same seeds.
    const device = new MadeChatDevice(this, id, account(of), this.devices.length + 1);
    this.devices.push(device);
    return device;
  }

  /**
   * Without `to` the items go to every device but the sender. They only queue here; the receiver's
   * engine gets them in its own step.
   */
  carry(from: MadeChatDevice, items: readonly ChatItem[], to?: string): void {
    for (const device of this.devices) {
      if (device === from || (to !== undefined && device.id !== to) || !device.isHeard || !from.isHeard) continue;
      // A copy for each receiver, so that no two devices share an object that one of them could
      // change.
      for (const item of items) device.heard.push({ from: from.id, item: structuredClone(item) });
    }
  }

  /**
   * Time goes in whole steps: pass(250) makes three of 100 ms and ends 300 ms later.
   */
  pass(ms: number, stepMs = 100): void {
    for (let at = 0; at < ms; at += stepMs) {
      // All clocks move before any device steps, so none steps while another is still behind. What
      // a device sends reaches later devices in this same round, and earlier ones in the next.
      for (const device of this.devices) device.c.pass(stepMs);
      for (const device of this.devices) device.step();
    }
  }
}
