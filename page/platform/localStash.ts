// One pending text, such as a link opened before signing in, kept on the device for the account that takes it.
import { asText, isRecord, parseJson } from "../../src/json.ts";
import { isFiniteNumber } from "../../src/numbers.ts";
import { type DeviceTexts, deviceTexts } from "./deviceTexts.ts";

export interface LocalStash {
  /** `account`: null while nobody has taken it. */
  stash(text: string, account: string | null): void;
  /** With an account: only what is its own, or nobody's. */
  pending(account?: string): string | null;
  /** Ties what nobody has taken to an account, if it is still this text. */
  claim(text: string, account: string): void;
  /** With a text: only if that is what is kept. */
  clear(text?: string): void;
}

interface Kept {
  readonly v: string;
  /** Wall ms. */
  readonly at: number;
  readonly account: string | null;
}

export function localStash(key: string, maxAgeMs: number, texts: DeviceTexts = deviceTexts): LocalStash {
  const keep = (kept: Kept) => texts.setItem(key, JSON.stringify(kept));
  const read = (): Kept | null => {
    const text = texts.getItem(key);
    if (text === null) return null;
    const kept = parseJson(text);
    if (isRecord(kept) && isFiniteNumber(kept.at) && Date.now() - kept.at <= maxAgeMs) {
      const v = asText(kept.v);
      if (v) return { v, at: kept.at, account: asText(kept.account) };
    }
    texts.removeItem(key);
    return null;
  };
  return {
    stash: (v, account) => keep({ v, at: Date.now(), account }),
    pending: (account) => {
      const kept = read();
      const isTheirs = account === undefined || kept?.account === null || kept?.account === account;
      return kept && isTheirs ? kept.v : null;
    },
    claim: (text, account) => {
      const kept = read();
      if (kept?.v === text && kept.account === null) keep({ ...kept, account });
    },
    clear: (text) => {
      if (text === undefined || read()?.v === text) texts.removeItem(key);
    },
  };
}
