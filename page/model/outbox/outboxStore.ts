// The waiting writes of every account on this device, the same for all tabs.
import { type OutboxItem, type OutboxState, TAKES_BACK } from "../../../src/account/outboxItem.ts";
import { isOutboxKind } from "../../../src/account/outboxOrder.ts";
import { asText, isRecord } from "../../../src/json.ts";
import type { KvStore } from "../../../storage/database.ts";
import { Listeners, type Release } from "../../../storage/listeners.ts";
import type { Alone } from "../../run/oneTab.ts";

export type KeptWrite = OutboxItem &
  OutboxState & {
    readonly key: string;
    /** It was on its way once, and nobody knows whether it arrived. */
    readonly tried: boolean;
  };

export interface WriteChanges {
  readonly put?: readonly KeptWrite[];
  readonly drop?: readonly KeptWrite[];
}

export interface OutboxStoreParts {
  readonly kv: KvStore;
  /** Changes of all tabs go one after the other. */
  readonly alone: Alone;
  /** Tells the other tabs. */
  readonly channel: Pick<BroadcastChannel, "postMessage" | "addEventListener"> | null;
}

export class OutboxStore {
  private readonly parts: OutboxStoreParts;
  private readonly others = new Listeners<void>();

  constructor(parts: OutboxStoreParts) {
    this.parts = parts;
    parts.channel?.addEventListener("message", () => this.others.tell());
  }

  /** Hears of changes that another tab made. */
  onOtherTab(hear: () => void): Release {
    return this.others.add(hear);
  }

  /** In the order in which they were added. */
  async read(account: string): Promise<readonly KeptWrite[]> {
    const entries = await this.parts.kv.entries();
    const own = entries.filter(([key]) => key.startsWith(`${account} `)).sort(([a], [b]) => (a < b ? -1 : 1));
    return own.flatMap(([key, value]) => parseWrite(key, value) ?? []);
  }

  /** Nobody changes them between the reading and the writing. Answers what stands then; null: it could not be kept. */
  change(account: string, run: (writes: readonly KeptWrite[]) => WriteChanges): Promise<readonly KeptWrite[] | null> {
    const { kv, alone, channel } = this.parts;
    return alone(async () => {
      const writes = await this.read(account);
      const { put = [], drop = [] } = run(writes);
      if (put.length + drop.length === 0) return writes;
      const isKept = put.length === 0 || (await kv.putAll(put.map(({ key, ...write }) => [key, write])));
      const isDropped = isKept && (drop.length === 0 || (await kv.delete(...drop.map(({ key }) => key))));
      channel?.postMessage(null);
      return isKept && isDropped ? this.read(account) : null;
    });
  }

  /** The account leaves this device, with all but what it takes back. */
  async leave(account: string): Promise<void> {
    await this.change(account, (writes) => ({ drop: writes.filter(({ rpc }) => !TAKES_BACK.has(rpc)) }));
  }
}

/** Later than all of them, whatever the clock says. */
export function nextKey(account: string, writes: readonly KeptWrite[], nowMs: number): string {
  const lastMs = Number(writes.at(-1)?.key.split(" ")[1] ?? 0);
  return `${account} ${String(Math.max(nowMs, lastMs + 1)).padStart(15, "0")}`;
}

/** Nothing for a write that this build does not know. */
function parseWrite(key: string, value: unknown): KeptWrite | null {
  if (!isRecord(value)) return null;
  const { id, rpc, args, state, message, refusal, match, tried } = value;
  if (typeof id !== "string" || !isOutboxKind(rpc) || !isRecord(args)) return null;
  const write = {
    ...{ key, id, rpc, args },
    state: state === "sending" || state === "failed" ? state : "waiting",
    message: asText(message) ?? "",
    refusal: asText(refusal),
    match: isRecord(match) && typeof match.id === "string" ? { id: match.id, name: asText(match.name) ?? "" } : null,
    tried: tried === true,
  };
  // The arguments are as this page wrote them.
  return write as KeptWrite;
}
