// The core's store as one use sees it, and the count of its changes, shared by the parts of a `CoreBlocks`.

import { hex, utf8 } from "../../bytes.ts";
import { sha256 } from "../../crypto.ts";
import { parseJson } from "../../json.ts";
import type { IoContext } from "../context.ts";
import { type BlockStoreKeys, type BlockUse, blockStoreKeys } from "./blockUse.ts";

export type KeyValueStore = Pick<IoContext, "kvGet" | "kvPut">;

export class UseStore {
  readonly use: BlockUse;
  readonly keys: BlockStoreKeys;
  /** Nothing before the first step of a use that was given none. */
  kv: KeyValueStore | undefined;
  /** Grows when what a tile or a document reads may have changed. */
  version = 0;
  /** Grows when what is wanted changed otherwise. */
  plans = 0;

  constructor(use: BlockUse, kv?: KeyValueStore) {
    this.use = use;
    this.keys = blockStoreKeys(use.name);
    this.kv = kv;
  }

  /** A value that the store holds and cannot read counts as not stored: it can be fetched again. */
  text(key: string): string | undefined {
    try {
      return this.kv?.kvGet(key) ?? undefined;
    } catch {
      return undefined;
    }
  }

  json(key: string): unknown {
    return parseJson(this.text(key));
  }

  /** Whether the store kept it. */
  put(key: string, value: string): boolean {
    return this.kv?.kvPut(key, value) ?? false;
  }

  delete(key: string): void {
    this.kv?.kvPut(key);
  }
}

// Values that carry the hash of their own text, so that a damaged one is noticed

const HASH_CHARS = 64;

export const sealed = (hash: string, text: string): string => `${hash}\n${text}`;
export const sealText = (text: string): string => sealed(hex(sha256(utf8(text))), text);

export function openText(value: string | undefined): string | undefined {
  if (value?.[HASH_CHARS] !== "\n") return undefined;
  const text = value.slice(HASH_CHARS + 1);
  return value.startsWith(hex(sha256(utf8(text)))) ? text : undefined;
}
