// Performs what the core and its loop ask of the phone: over this computer's network, or as a word of what a phone would do.

import { CrewLan } from "../../node/crewLan.ts";
import { CrewLineOfCore } from "../../node/crewLineOfCore.ts";
import { NodeStreams } from "../../node/nodeStreams.ts";
import { nodeHttpClient, nodeSocketOpener } from "../../node/nodeWebClients.ts";
import { WebRequestPerformer } from "../../src/coreHost/webRequestPerformer.ts";
import { asText, type JsonRecord } from "../../src/json.ts";
import type { StreamEvent, StreamRequest } from "../../src/streams/streamMessages.ts";
import type { HostTimers } from "../../src/watch/host/shell/hostClock.ts";
import type { CoreRequest } from "../../src/watch/request.ts";
import { PhoneDevices } from "./phoneDevices.ts";
import { PhoneVoice } from "./phoneVoice.ts";

export interface PhoneRequestOptions {
  readonly timers: HostTimers;
  /** The phone's addresses on the boat's network; without it this computer's. */
  readonly addresses?: (() => readonly string[]) | undefined;
  /** What adapters on its cable and its Bluetooth say in this second. */
  readonly sentences?: (() => readonly string[]) | undefined;
  /** What came of it. */
  readonly receive: (raw: object) => void;
  /** What the phone would show, say or ring. */
  readonly say: (words: string) => void;
  /** How the instruments' stream stands. */
  readonly instruments: (state: JsonRecord) => void;
  readonly location: (request: JsonRecord) => void;
  /** The core needs the internet, or no longer does. */
  readonly internet: (isNeeded: boolean) => void;
}

const OVER_THE_NETWORK: ReadonlySet<unknown> = new Set(["http", "socket", "barometer", "lan", "lan-send", "lan-keep"]);
/** The page performs them, or the log has told them already. */
const NOT_THE_PHONES: ReadonlySet<unknown> = new Set([
  "instrument-line",
  "camera-share",
  "camera-stream",
  "crew-fix",
  "crew-raise",
  "crew-silence",
  "notify-clear",
]);
const TOLD: ReadonlySet<unknown> = new Set(["notify", "notice", "ring", "call-notify"]);

export class PhoneRequests {
  private readonly options: PhoneRequestOptions;
  private readonly web: WebRequestPerformer;
  private readonly streams: NodeStreams;
  private readonly devices: PhoneDevices;
  private readonly crewLine: CrewLineOfCore;
  private readonly voice: PhoneVoice;

  constructor(options: PhoneRequestOptions) {
    this.options = options;
    const { timers, receive, say, addresses } = options;
    this.crewLine = new CrewLineOfCore({
      make: (events) => new CrewLan({ events, ...(addresses && { interfaces: addresses }) }),
      beforeListen: (why) => say(`listens on the network for ${why}`),
      input: receive,
    });
    this.web = new WebRequestPerformer({
      ...{ http: nodeHttpClient, openSocket: nodeSocketOpener, timers, warn: say },
      crewLine: this.crewLine,
    });
    this.voice = new PhoneVoice({ timers, say, receive });
    const emit = (event: StreamEvent) => receive({ kind: "stream", ...event });
    this.streams = new NodeStreams(emit, () => false);
    this.devices = new PhoneDevices({ timers, emit, sentences: options.sentences ?? (() => []) });
  }

  /** Null: done or under way. "?": this phone knows no such request. */
  perform(request: JsonRecord): string | null {
    const { kind } = request;
    const { receive, location, internet } = this.options;
    if (OVER_THE_NETWORK.has(kind)) this.web.perform([request as unknown as CoreRequest], receive);
    else if (kind === "stream") this.stream(request as unknown as StreamRequest);
    else if (kind === "speak") this.voice.perform(request);
    else if (kind === "location") location(request);
    else if (kind === "internet") internet(request.needed === true);
    else if (kind === "instrument-state") this.tellInstruments(request);
    else if (TOLD.has(kind)) this.tell(request);
    else if (!NOT_THE_PHONES.has(kind)) return "?";
    return null;
  }

  networkChanged(): void {
    this.crewLine.networkChanged();
  }

  close(): void {
    this.streams.closeAll();
    this.devices.closeAll();
    this.crewLine.close();
    this.voice.end();
  }

  private stream(request: StreamRequest): void {
    if (!this.devices.perform(request)) this.streams.perform(request);
  }

  private tellInstruments(state: JsonRecord): void {
    this.options.say(`instruments: ${asText(state.comment) ?? asText(state.state)}`);
    this.options.instruments(state);
  }

  private tell({ kind, title, body, text, words }: JsonRecord): void {
    const said = [title, body, text, words].filter((part) => typeof part === "string" && part !== "");
    if (said.length > 0) this.options.say(`${kind}: ${said.join(" · ")}`);
  }
}
