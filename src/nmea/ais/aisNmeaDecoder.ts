// AIS messages out of VDM and VDO sentences: joins their fragments and dates what they report.
import { keepRecent } from "../../keepRecent.ts";
import type { AisMessage, AisRaw } from "../aisRecord.ts";
import type { Draft } from "../reading.ts";
import { splitSentence } from "../sentences/splitSentence.ts";
import { decodeAisPayload } from "./aisDecode.ts";
import { intField } from "./sixBit.ts";

/** How long an incomplete message waits after the fragment that opened it. */
const INCOMPLETE_MS = 10_000;
/** A report's own second may place it that long after its receipt, for the clocks of both ends differ. */
const AIS_CLOCK_LEAD_MS = 2000;
const AIS_STAMP_MAX_LAG_MS = 10_000;
/** Ten message ids on two channels leave room to spare. */
const INCOMPLETE_MAX = 128;

interface Incomplete {
  readonly firstAt: number;
  /** One for each fragment, empty until it is heard. */
  readonly payloads: string[];
  /** The fill bits of the last fragment. */
  fill: number;
}

interface Fragment {
  /** The message that it belongs to, among those of its kind and channel. */
  readonly id: string;
  readonly count: number;
  readonly number: number;
  readonly raw: AisRaw;
  readonly own: boolean;
}

export class AisNmeaDecoder {
  readonly #incomplete = new Map<string, Incomplete>();

  /** Takes one line, received at that GPS time. Answers the message that it completes, if the watch uses it. */
  accept(line: string, time: number): AisMessage | undefined {
    this.#expire(time);
    const fragment = fragmentOf(line);
    if (!fragment) return undefined;
    if (fragment.count === 1) return aisFromRaw(fragment.raw, fragment.own, time);
    const message = this.#join(fragment, time);
    return message && aisFromRaw(message.raw, fragment.own, message.firstAt);
  }

  /** Gives up the incomplete messages whose time is over. */
  #expire(time: number): void {
    for (const [key, { firstAt }] of this.#incomplete) {
      if (time - firstAt > INCOMPLETE_MS) this.#incomplete.delete(key);
    }
  }

  #join({ id, count, number, raw, own }: Fragment, time: number): { raw: AisRaw; firstAt: number } | undefined {
    const key = `${own},${id},${raw.channel},${count}`;
    const known = number === 1 ? undefined : this.#incomplete.get(key);
    const message = known ?? { firstAt: time, payloads: new Array<string>(count).fill(""), fill: 0 };
    if (!known) keepRecent(this.#incomplete, key, message, INCOMPLETE_MAX);
    message.payloads[number - 1] = raw.payload;
    if (number === count) message.fill = raw.fill;
    if (message.payloads.includes("")) return undefined;
    this.#incomplete.delete(key);
    return { raw: { ...raw, payload: message.payloads.join(""), fill: message.fill }, firstAt: message.firstAt };
  }
}

function fragmentOf(line: string): Fragment | undefined {
  const sentence = splitSentence(line);
  if ("reason" in sentence || (sentence.type !== "VDM" && sentence.type !== "VDO")) return undefined;
  const [countText, numberText, id = "", channel = "", payload = "", fillText] = sentence.fields;
  const count = intField(countText) ?? 0;
  const number = intField(numberText) ?? 0;
  const fill = intField(fillText) ?? 6;
  if (count < 1 || count > 9 || number < 1 || number > count || fill > 5 || payload === "") return undefined;
  return { id, count, number, raw: { payload, fill, channel }, own: sentence.type === "VDO" };
}

/** The message of a payload, with the payload itself and its times. */
export function aisFromRaw(raw: AisRaw, own: boolean, receivedAt: number): AisMessage | undefined {
  const message: Draft<AisMessage> | undefined = decodeAisPayload(raw.payload, raw.fill, own);
  if (!message) return undefined;
  message.raw = raw;
  message.receivedAt = receivedAt;
  message.observedAt = aisObservationTime(message, receivedAt);
  return message;
}

/** When the report was made, by the UTC second in it where that fits the receipt. */
export function aisObservationTime({ observedAt, utcSecond }: AisMessage, receivedAt: number): number {
  if (observedAt !== undefined) return observedAt;
  if (utcSecond === undefined || utcSecond >= 60) return receivedAt;
  let at = Math.floor(receivedAt / 60_000) * 60_000 + utcSecond * 1000;
  if (at > receivedAt + AIS_CLOCK_LEAD_MS) at -= 60_000;
  return at < receivedAt - AIS_STAMP_MAX_LAG_MS ? receivedAt : at;
}
