// Carries the signals of calls between boats that sail together. Only who is in the flotilla can open them.
import { isRecord } from "../../../src/json.ts";
import { keepRecent } from "../../../src/keepRecent.ts";
import { callerName } from "../../../src/watch/calls/callIdentity.ts";
import { isUuid } from "../../../src/watch/chat/chatThreads.ts";
import { CREW_KEY } from "../../../src/watch/crew/sealing/crewKeys.ts";
import { sealCrewDoc } from "../../../src/watch/crew/sealing/sealedDoc.ts";
import type { LiveTopic, openLiveTopic } from "../../backend/liveTopics.ts";
import { type CallSignal, isCallSignal, isMemberId } from "./callSignal.ts";

/** By which a boat is rung, whichever of her devices takes it. */
const CALL_TOKEN = /^[\w-]{16,64}$/;
const EVENT = "call";
const HEARD_KEPT = 32;

export interface CalledFlotilla {
  readonly id: string;
  /** Shared by all that are in it; null: not known here. */
  readonly key: string | null;
}

export interface FlotillaCallOptions {
  readonly open: typeof openLiveTopic;
  /** This device's member id. */
  readonly selfId: () => string;
  /** The call tokens of the boats for which this device answers. */
  readonly ringTokens: () => readonly string[];
  readonly onMessage: (from: string, signal: CallSignal) => void;
}

interface Channel {
  readonly key: string;
  readonly topic: string;
  /** Null until it is there. */
  live: LiveTopic | null;
}

interface Envelope {
  readonly v: 1;
  readonly to: string;
  readonly from: string;
  /** Wall ms. */
  readonly sentAt: number;
  readonly msg: CallSignal;
}

const docs = sealCrewDoc((count) => crypto.getRandomValues(new Uint8Array(count)));

export const isCallToken = (value: string): boolean => CALL_TOKEN.test(value) && !isMemberId(value) && !isUuid(value);

export class FlotillaCallChannels {
  private readonly options: FlotillaCallOptions;
  private readonly channels = new Map<string, Channel>();
  /** Devices that spoke to this one, and who they said is calling. */
  private readonly heard = new Map<string, string>();

  constructor(options: FlotillaCallOptions) {
    this.options = options;
  }

  /** Some channel is open: a signal can be sent. */
  get isReady(): boolean {
    return this.ready.length > 0;
  }

  /** The device called here, or answered, and can be called the same way. */
  reaches(device: string): boolean {
    return this.isReady && this.heard.has(device);
  }

  /** As the device named itself; empty: it never did. */
  nameOf(device: string): string {
    return this.heard.get(device) ?? "";
  }

  private get ready(): readonly Channel[] {
    return [...this.channels.values()].filter(({ live }) => live?.isReady);
  }

  sync(flotillas: readonly CalledFlotilla[]): void {
    const keys = new Map(
      flotillas.flatMap(({ id, key }): [string, string][] =>
        isUuid(id) && key !== null && CREW_KEY.test(key) ? [[id, key]] : [],
      ),
    );
    for (const [id, channel] of this.channels) {
      if (keys.get(id) === channel.key) continue;
      this.channels.delete(id);
      channel.live?.close();
    }
    for (const [id, key] of keys) if (!this.channels.has(id)) void this.open(id, key);
  }

  stop(): void {
    this.sync([]);
  }

  /** Fails when no channel is open. One whom several flotillas join gets it on each. */
  async send(to: string, signal: CallSignal): Promise<void> {
    const from = this.options.selfId();
    const isMeant = isMemberId(to) || isCallToken(to);
    if (!isMemberId(from) || !isMeant || !isCallSignal({ ...signal, from })) return;
    const { ready } = this;
    if (ready.length === 0) throw new Error("no flotilla is reached");
    const envelope: Envelope = { v: 1, to, from, sentAt: Date.now(), msg: signal };
    for (const { key, topic, live } of ready) live?.send(EVENT, docs.seal(key, topic, envelope));
  }

  private async open(id: string, key: string): Promise<void> {
    const channel: Channel = { key, topic: `flotilla-${id}`, live: null };
    this.channels.set(id, channel);
    try {
      const live = await this.options.open(channel.topic, (event, payload) => {
        if (event === EVENT) this.receive(channel, payload);
      });
      // Left, or given another key, meanwhile.
      if (this.channels.get(id) === channel) channel.live = live;
      else live.close();
    } catch (error) {
      console.warn("Calls of a flotilla are not heard:", error);
      if (this.channels.get(id) === channel) this.channels.delete(id);
    }
  }

  private receive({ key, topic }: Channel, payload: unknown): void {
    const envelope = docs.open(key, topic, payload);
    if (!isRecord(envelope) || envelope.v !== 1) return;
    const { to, from, msg } = envelope;
    const { selfId, ringTokens, onMessage } = this.options;
    if (typeof to !== "string" || !isMemberId(from) || from === selfId() || !isRecord(msg)) return;
    if (to !== selfId() && !(isCallToken(to) && ringTokens().includes(to))) return;
    const signal: unknown = { ...msg, from };
    if (!isCallSignal(signal)) return;
    const name = signal.name ? callerName(signal.name) : this.nameOf(from);
    keepRecent(this.heard, from, name, HEARD_KEPT);
    onMessage(from, signal);
  }
}
