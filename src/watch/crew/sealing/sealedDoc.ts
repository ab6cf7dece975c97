// A JSON value sealed with a key that several share, for one topic alone.
import { b64url, fromB64url, fromUtf8, parseB64url, utf8 } from "../../../bytes.ts";
import { aesGcmOpen, aesGcmSeal, hkdf } from "../../../crypto.ts";
import { isRecord, parseSentJson } from "../../../json.ts";
import { CREW_KEY } from "./crewKeys.ts";
import { LABELS } from "./labels.ts";

/** `n`: the nonce, `x`: what is sealed, both as base64url. */
export interface SealedDoc {
  readonly v: 1;
  readonly n: string;
  readonly x: string;
}

const NONCE_BYTES = 12;
const SEALED_CHARS_MAX = 64_000;

export function sealCrewDoc(random: (count: number) => Uint8Array) {
  return {
    seal(key: string, topic: string, value: unknown): SealedDoc {
      const nonce = random(NONCE_BYTES);
      if (nonce.length !== NONCE_BYTES) throw new Error("crew doc crypto nonce must be 12 bytes");
      const sealed = aesGcmSeal(docKey(key), nonce, utf8(topic), utf8(JSON.stringify(value)));
      return { v: 1, n: b64url(nonce), x: b64url(sealed) };
    },
    /** Null for what was sealed with another key, for another topic, or changed on its way. */
    open(key: string, topic: string, sealed: unknown): unknown {
      if (!CREW_KEY.test(key) || !isRecord(sealed) || sealed.v !== 1) return null;
      const isShort = typeof sealed.x === "string" && sealed.x.length <= SEALED_CHARS_MAX;
      const nonce = parseB64url(sealed.n);
      const bytes = isShort && parseB64url(sealed.x);
      if (nonce?.length !== NONCE_BYTES || !bytes) return null;
      const plain = aesGcmOpen(docKey(key), nonce, utf8(topic), bytes);
      return (plain && parseSentJson(fromUtf8(plain))) ?? null;
    },
  };
}

const docKey = (key: string): Uint8Array => hkdf(fromB64url(key), LABELS.sealedDoc, 32);
