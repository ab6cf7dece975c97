// A device of the crew to try out: the built background service with a folder and an account of its own, and the page's
// part for both. It can lose its power and come back.
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import type { LatLon } from "../src/geo.ts";
import { parseJson } from "../src/json.ts";
import type { AnchorSource } from "../src/watch/anchor/anchorSource.ts";
import { crewThread, directThread } from "../src/watch/chat/chatThreads.ts";
import { tokenAccount } from "../src/watch/crew/account/session.ts";
import type { CrewView } from "../src/watch/crew/crewView.ts";
import { crewViewText } from "../src/watch/crew/crewViewText.ts";
import type { CoreCommand, CoreInput } from "../src/watch/input.ts";
import type { WatchState } from "../src/watch/watchState.ts";
import type { BackendServer } from "../standin/backend/server.ts";
import { HERE } from "../standin/localServer.ts";
import { RunningService, until } from "../test/service/runningService.ts";

export interface CrewDeviceOptions {
  readonly name: string;
  /** The built background service. */
  readonly script: string;
  readonly folder: string;
  /** On the boat's network. */
  readonly address: string;
  readonly backend: BackendServer;
  /** Where she is now. */
  readonly boatAt: () => LatLon;
  /** It is connected to her instruments, at this port; without it the device has a GPS of its own. */
  readonly instrumentsPort?: number;
  /** Whenever its picture of the crew has changed. */
  readonly tell: (text: string) => void;
}

const START_MAX_MS = 60_000;
const GPS_EVERY_MS = 1000;
const SEAT_AGAIN_MS = 15_000;
const GPS_ACCURACY_M = 4;
/** As a phone tells it. */
const CLOCK = { clockUncertaintyMs: 100 };

const RELAYED = [
  ["position", "position"],
  ["depth", "depth"],
  ["apparentWind", "wind"],
] as const;

/** Answers what to print, if anything. */
type Effect = (device: CrewDevice, words: string) => unknown;

const COMMANDS: Readonly<Record<string, { readonly takes?: string; readonly does: string; readonly run: Effect }>> = {
  start: {
    ...{ takes: "BOAT", does: "a new crew of this device alone" },
    run: (device, name) => device.command({ type: "crew.start", vesselId: randomUUID(), name }),
  },
  invite: { does: "shows a code for one more device", run: (device) => device.command({ type: "crew.invite" }) },
  join: { takes: "CODE", does: "comes aboard", run: (device, code) => device.command({ type: "crew.join", code }) },
  drop: {
    ...{ takes: "METRES", does: "sets the anchor here with a circle of that radius" },
    run(device, metres) {
      const radius = Number(metres);
      if (!(radius > 0)) return "Type drop METRES";
      return device.command({ type: "anchor.drop", ...device.options.boatAt(), radius, source: device.gpsSource });
    },
  },
  alarm: {
    ...{ takes: "on|off", does: "this device's own alarm for the crew's anchor" },
    run: (device, word) => device.command({ type: "anchor.alarm", on: word === "on" }),
  },
  silence: { does: "silences the alarm everywhere", run: (device) => device.command({ type: "anchor.silence" }) },
  raise: {
    does: "raises the anchor, which ends every watch",
    run: (device) => device.command({ type: "anchor.raise" }),
  },
  say: {
    ...{ takes: "TEXT", does: "writes to the crew" },
    run(device, body) {
      const vessel = device.crew?.crew?.vessel;
      if (!vessel) return `${device.options.name} is in no crew`;
      return device.command({ type: "chat.send", thread: crewThread(vessel.id), body });
    },
  },
  tell: {
    ...{ takes: "NAME TEXT", does: "writes to one person aboard" },
    run(device, words) {
      const [, name = "", body = ""] = /^(\S+)\s+(.+)$/.exec(words) ?? [];
      const to = device.crew?.members.find((other) => other.name.toLowerCase() === name.toLowerCase())?.account;
      const { session } = device.crew ?? {};
      if (!to || !session) return "Type tell NAME TEXT, with the name of somebody aboard who is signed in";
      return device.command({ type: "chat.send", thread: directThread(tokenAccount(session.accessToken), to), body });
    },
  },
  call: {
    ...{ takes: "NAME", does: "rings somebody aboard" },
    run(device, name) {
      const member = device.crew?.members.find((other) => other.name.toLowerCase() === name.toLowerCase());
      if (!member) return `${device.options.name} knows nobody aboard of that name`;
      return device.command({ type: "crew.call-start", members: [member.id] });
    },
  },
  answer: {
    does: "answers the call that rings; nobody speaks, for it has no page",
    run: (device) => device.command({ type: "crew.call-answer", id: device.crew?.call?.id ?? "" }),
  },
  hangup: {
    does: "ends the call, or declines it",
    run: (device) => device.command({ type: "crew.call-hangup", id: device.crew?.call?.id ?? "" }),
  },
  leave: { does: "leaves the crew", run: (device) => device.command({ type: "crew.leave" }) },
  remove: {
    ...{ takes: "NAME", does: "takes somebody out of the crew" },
    run(device, name) {
      const member = device.crew?.members.find((other) => other.name.toLowerCase() === name.toLowerCase());
      if (!member) return `${device.options.name} knows nobody aboard of that name`;
      return device.command({ type: "crew.remove", id: member.id });
    },
  },
  end: { does: "ends the crew", run: (device) => device.command({ type: "crew.disband" }) },
  off: { does: "ends the device as a power cut does", run: (device) => device.crash() },
  on: { does: "and starts it again", run: (device) => device.start() },
  lan: {
    takes: "on|off",
    does: "its own way to the boat's network",
    run: (device, word) => device.turnLan(word === "on"),
  },
  view: { does: "the whole crew view", run: ({ crew }) => JSON.stringify(crew ?? null, null, 2) },
};

/** What may be typed after a device's name. */
export const TYPED_TO_DEVICE = [
  ...Object.entries(COMMANDS).map(([word, { takes = "", does }]) => `${`${word} ${takes}`.padEnd(18)}${does}`),
  `${'{"type":"…"}'.padEnd(18)}any command of the page`,
];

export class CrewDevice {
  readonly options: CrewDeviceOptions;
  private service: RunningService | undefined;
  private hasLan = true;
  private lastText = "";
  private lastMessage = 0;
  private readonly gps: NodeJS.Timeout | undefined;
  /** The seat that the backend was last told of. */
  private seat = "";

  constructor(options: CrewDeviceOptions) {
    this.options = options;
    if (!this.isBoats) this.gps = setInterval(() => this.sendFix(), GPS_EVERY_MS);
  }

  /** What the page lets it watch by. */
  get gpsSource(): AnchorSource {
    return { kind: this.isBoats ? "boat" : "self" };
  }

  get state(): WatchState | undefined {
    return this.service?.state;
  }

  get crew(): CrewView | undefined {
    return this.state?.crew;
  }

  /** What the service wrote: nothing, unless something went wrong. */
  get output(): string {
    return this.service?.output ?? "";
  }

  /** The first time it signs in to its account; later the service still knows. */
  async start(): Promise<void> {
    if (this.service) return;
    const { name, script, folder, backend, instrumentsPort: port } = this.options;
    const service = new RunningService(script, join(folder, name), this.addresses);
    this.service = service;
    service.onState = () => this.shown();
    const { origin: url, accounts } = backend;
    this.command({ type: "crew.backend", url, anonKey: accounts.key });
    await until(() => this.crew !== undefined, `the start of ${name}: ${service.output}`, START_MAX_MS);
    if (port !== undefined) await service.call("nmea.configure", { enabled: true, mode: "tcp", host: HERE, port });
  }

  async signIn(): Promise<void> {
    const { name, backend } = this.options;
    const { accounts, origin } = backend;
    const person = `${name.charAt(0).toUpperCase()}${name.slice(1)}`;
    const email = `${name}@crew.example`;
    await accounts.ensure(email, accounts.ownSecret(email), person);
    const answer = accounts.signInWithLink(accounts.writeMail("sign-in", email, origin)?.token ?? "");
    const { access_token: accessToken, refresh_token: refreshToken, expires_at } = answer;
    const session = { accessToken, refreshToken, expiresAt: expires_at * 1000 };
    this.command({ type: "crew.session", session, signedOut: false });
    this.command({ type: "crew.person-name", name: person });
    this.command({ type: "crew.device", kind: this.isBoats ? "laptop" : "Android phone" });
  }

  command(cmd: CoreCommand): void {
    this.input({ kind: "command", cmd });
  }

  /** Does what was typed after its name. Answers what to print. */
  async type(line: string): Promise<string> {
    if (line.startsWith("{")) {
      const command = parseJson(line) as CoreCommand | undefined;
      if (typeof command?.type !== "string") return "That is no command";
      this.command(command);
      return "";
    }
    const [word = "", ...rest] = line.split(/\s+/);
    if (word === "") return this.text;
    if (!Object.hasOwn(COMMANDS, word)) return TYPED_TO_DEVICE.join("\n");
    if (!this.service && word !== "on") return `${this.options.name} is off`;
    const answer = await COMMANDS[word]?.run(this, rest.join(" "));
    return typeof answer === "string" ? answer : "";
  }

  async crash(): Promise<void> {
    const { service } = this;
    this.service = undefined;
    await service?.crash();
  }

  turnLan(on: boolean): void {
    this.hasLan = on;
    this.service?.send({ type: "lan", lan: this.addresses });
  }

  async close(): Promise<void> {
    clearInterval(this.gps);
    await this.service?.quit();
  }

  /** The boat's instruments are connected to it. */
  private get isBoats(): boolean {
    return this.options.instrumentsPort !== undefined;
  }

  private get addresses(): readonly string[] {
    return this.hasLan ? [this.options.address] : [];
  }

  private input(input: CoreInput): void {
    this.service?.input(input);
  }

  private sendFix(): void {
    const now = Date.now();
    const at = { lat: this.options.boatAt().lat, lon: this.options.boatAt().lon };
    this.input({ kind: "fix", source: "gps", ...at, acc: GPS_ACCURACY_M, ...CLOCK, fixTime: now, gpsTime: now });
  }

  /** What this device knows of its crew, its watch and the boat, in a few lines. */
  get text(): string {
    const { crew, service } = this;
    if (!service?.shown || !crew) return "starting";
    const { state, alarm } = service.shown;
    return [crewViewText(crew), anchorLine(state), relayedLine(state), ...(alarm ? [`ALARM: ${alarm.title}`] : [])]
      .filter((line) => line !== "")
      .join("\n");
  }

  /** The page's part: what came is printed, and the core learns that it was taken. */
  private takeMessages(): void {
    const { batch = [] } = this.state?.chat ?? {};
    const news = batch.filter(({ n }) => n > this.lastMessage);
    const last = news.at(-1);
    if (!last) return;
    this.lastMessage = last.n;
    for (const { mine, sender, thread, body } of news) {
      if (mine) continue;
      const from = this.crew?.members.find(({ account }) => account === sender)?.name ?? "somebody";
      this.options.tell(`${thread.startsWith("d:") ? "to me alone, " : ""}${from}: ${body}`);
    }
    this.command({ type: "chat.seen", upTo: last.n });
  }

  private shown(): void {
    const { service } = this;
    this.takeMessages();
    // Told for the desktop's main process, which is not there.
    if (service) service.toMain.length = 0;
    void this.keepSeat();
    const { text } = this;
    if (!this.crew) return;
    if (text === this.lastText) return;
    this.lastText = text;
    this.options.tell(text);
  }

  /** Without a seat on the boat at the backend, a signed-in device is taken out of its crew after a while. */
  private async keepSeat(): Promise<void> {
    const { crew } = this;
    const vessel = crew?.crew?.vessel;
    if (!crew?.session || !vessel || !crew.crew) return;
    const { self, session } = crew;
    const seat = {
      ...{ p_vessel: vessel.id, p_device: self.id, p_name: vessel.name },
      ...{ p_proof: crew.crew.boatProof, p_captain: self.captain },
    };
    const key = JSON.stringify(seat);
    if (key === this.seat) return;
    this.seat = key;
    const { origin, accounts } = this.options.backend;
    const headers = {
      ...{ apikey: accounts.key, authorization: `Bearer ${session.accessToken}` },
      "content-type": "application/json",
    };
    const answer = await fetch(`${origin}/rest/v1/rpc/claim_boat`, { method: "POST", headers, body: key });
    const hasIt = answer.ok && (await answer.json()) === true;
    if (hasIt) return;
    this.options.tell(`the backend gives no seat aboard ${vessel.name}`);
    // It may not have heard of the crew's new key yet, and who is without a seat for long is taken out of the crew.
    setTimeout(() => {
      if (this.seat === key) this.seat = "";
    }, SEAT_AGAIN_MS).unref();
  }
}

function anchorLine({ drag, anchorAlarmOn }: WatchState): string {
  if (!drag?.anchor) return "";
  return anchorAlarmOn ? `this device's alarm is on, ${drag.radius} m` : "this device's alarm is off";
}

/** Of the boat's readings that others of the crew relay, those that one sails by. */
function relayedLine({ instrumentSources = {} }: WatchState): string {
  const relayed = RELAYED.flatMap(([key, words]) => {
    const source = instrumentSources[key];
    return source ? `${words} from ${source.name || "the crew"}` : [];
  });
  return relayed.length > 0 ? `the boat's ${relayed.join(", ")}` : "";
}
