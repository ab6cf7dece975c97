// The sealed messages between two devices that share an invite code.
import { b64url, fromUtf8, parseB64url, utf8 } from "../../../bytes.ts";
import { aesGcmOpen, aesGcmSeal } from "../../../crypto.ts";
import { isRecord, type JsonRecord, parseJson } from "../../../json.ts";
import { isFiniteNumber } from "../../../numbers.ts";
import type { CrewStepContext } from "../../context.ts";
import { type Hlc, parseHlc } from "../document/hlc.ts";
import { pairingKeys } from "../sealing/crewKeys.ts";
import { DEVICE_ID } from "../sealing/deviceKeys.ts";
import { isSealedBox, type SealedBox } from "../sealing/sealedBox.ts";
import { Seen } from "../seen.ts";
import type { TopicKey } from "../transport/routes.ts";

export interface PairingMessage {
  readonly v: 3;
  /** The nonce, base64url. */
  readonly n: string;
  /** The sealed envelope, base64url. */
  readonly x: string;
}

/** What is in one. Keys are base64url. */
export type PairingBody =
  /** `epk`: of this attempt alone; `dpk`: the device's own. `clock`: older builds tell none. */
  | { readonly k: "join"; readonly epk: string; readonly dpk: string; readonly name: string; readonly clock?: Hlc }
  /** The crew, sealed to the joiner's `epk`. */
  | { readonly k: "crew"; readonly box: SealedBox }
  /** `mac` proves that the holder of the code's key says so, and of this join. */
  | { readonly k: "used" | "refused"; readonly pk: string; readonly mac: string }
  | { readonly k: "joined" };

export type PairingEnvelope = PairingBody & {
  /** Of the join; an answer bears that of its join. */
  readonly sid: string;
  /** The sender's member id. */
  readonly from: string;
  /** The sender's wall ms. */
  readonly ts: number;
};

const VERSION = 3;
const NONCE_BYTES = 12;
const NONCE_CHARS = 16;
const SEALED_CHARS_MAX = 100_000;
const SID_MAX = 64;
const KEY_CHARS_MAX = 128;
const MAC_CHARS_MAX = 64;
const NAME_MAX = 60;
const REMEMBERED = 512;

export class PairingChannel {
  readonly topic: TopicKey;
  private readonly sealKey: Uint8Array;
  private readonly seen = new Seen(REMEMBERED);

  /** `secret`: the one in the code. */
  constructor(secret: string) {
    const { sealKey, channel, token } = pairingKeys(secret);
    this.sealKey = sealKey;
    this.topic = { channel, token };
  }

  seal({ rand }: Pick<CrewStepContext, "rand">, envelope: PairingEnvelope): PairingMessage {
    const nonce = rand(NONCE_BYTES);
    const sealed = aesGcmSeal(this.sealKey, nonce, utf8(this.topic.channel), utf8(JSON.stringify(envelope)));
    return { v: VERSION, n: b64url(nonce), x: b64url(sealed) };
  }

  /** Null for what is none, comes from this device, or was taken before. */
  open(message: unknown, selfId: string): PairingEnvelope | null {
    if (!isRecord(message) || message.v !== VERSION || !isText(message.n, NONCE_CHARS)) return null;
    const nonce = parseB64url(message.n);
    const sealed = isText(message.x, SEALED_CHARS_MAX) ? parseB64url(message.x) : undefined;
    if (nonce?.length !== NONCE_BYTES || !sealed) return null;
    const plain = aesGcmOpen(this.sealKey, nonce, utf8(this.topic.channel), sealed);
    const envelope = plain && parseEnvelope(parseJson(fromUtf8(plain)));
    if (!envelope || envelope.from === selfId) return null;
    return this.seen.fresh([envelope.k, envelope.sid, envelope.ts].join(":")) ? envelope : null;
  }
}

const isText = (value: unknown, max: number): value is string => typeof value === "string" && value.length <= max;

function parseEnvelope(value: unknown): PairingEnvelope | null {
  if (!isRecord(value)) return null;
  const { sid, from, ts } = value;
  if (!isText(sid, SID_MAX) || typeof from !== "string" || !DEVICE_ID.test(from) || !isFiniteNumber(ts)) return null;
  const body = parseBody(value);
  return body && { ...body, sid, from, ts };
}

function parseBody({ k, epk, dpk, name = "", clock: told, box, pk, mac }: JsonRecord): PairingBody | null {
  switch (k) {
    case "join": {
      const isJoin = isText(epk, KEY_CHARS_MAX) && isText(dpk, KEY_CHARS_MAX) && isText(name, NAME_MAX);
      const clock = parseHlc(told);
      return isJoin ? { k, epk, dpk, name, ...(clock && { clock }) } : null;
    }
    case "crew":
      return isSealedBox(box) ? { k, box } : null;
    case "used":
    case "refused":
      return isText(pk, KEY_CHARS_MAX) && isText(mac, MAC_CHARS_MAX) ? { k, pk, mac } : null;
    case "joined":
      return { k };
    default:
      return null;
  }
}
