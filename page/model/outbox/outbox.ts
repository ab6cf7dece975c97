// What the account writes for others to see, kept on the device until the backend has it.
import type { OutboxArgs, OutboxItem, OutboxKind, OutboxState } from "../../../src/account/outboxItem.ts";
import type { Release } from "../../../storage/listeners.ts";

export interface Outbox {
  /** Answers the item's id once the device keeps it; fails with the words to show. `id`: a new one unless it is given. */
  add<Kind extends OutboxKind>(rpc: Kind, args: OutboxArgs[Kind], id?: string): Promise<string>;
  /** Those that the backend does not have, in the order in which they were added. */
  items(): readonly OutboxItem[];
  items<Kind extends OutboxKind>(rpc: Kind): readonly OutboxItem<Kind>[];
  /** Null: the backend has it, or it was dropped. */
  state(id: string): OutboxState | null;
  /** Resolves when it was sent (null), was refused, or has to wait. */
  outcome(id: string): Promise<OutboxState | null>;
  /** Other arguments for one that is not sent yet, which is then sent again. Answers whether it was in time. */
  update<Kind extends OutboxKind>(rpc: Kind, id: string, args: OutboxArgs[Kind]): Promise<boolean>;
  /** Sends a refused one again. */
  retry(id: string): Promise<void>;
  /** Drops it, with the writes and photos that need it. Answers whether it was in time. */
  remove(id: string): Promise<boolean>;
  /** Hears of every item that comes, goes or changes its state. */
  onChange(hear: () => void): Release;
}
