// Sends the waiting writes, one after the other and from one tab at a time.
import { ID_IN_ARGS, type OutboxItem, type OutboxState } from "../../../src/account/outboxItem.ts";
import { nextWrite } from "../../../src/account/outboxOrder.ts";
import { isFinalRefusal } from "../../../src/account/refusals.ts";
import { backoffMs } from "../../../src/backoff.ts";
import { asText, recordOf } from "../../../src/json.ts";
import { type LabelledOutcome, labelledCall, notTaken } from "../../backend/backendCall.ts";
import type { BackendAnswer, BackendClient } from "../../backend/backendClient.ts";
import { BackendError } from "../../backend/backendError.ts";
import type { Alone } from "../../run/oneTab.ts";
import { withRevision } from "./editRevision.ts";
import type { KeptWrite, OutboxStore, WriteChanges } from "./outboxStore.ts";

const RETRY_MS = 5000;
const RETRY_MAX_MS = 600_000;
/** Another tab sends; when nothing was heard of it for so long, it may have been closed. */
const OTHER_TAB_MS = 60_000;

interface OutboxSenderParts {
  readonly client: Pick<BackendClient, "rpc">;
  readonly store: OutboxStore;
  readonly online: () => boolean;
  readonly alone: Alone;
  /** The store has changed. */
  readonly changed: () => Promise<void>;
}

export class OutboxSender {
  private readonly parts: OutboxSenderParts;
  private account: string | null = null;
  /** Gives up what is on its way when the account is left: it would go under the next one. */
  private leaving = new AbortController();
  private running: Promise<void> | null = null;
  private isAnotherDue = false;
  private failures = 0;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(parts: OutboxSenderParts) {
    this.parts = parts;
  }

  setAccount(account: string | null): void {
    this.leaving.abort();
    this.leaving = new AbortController();
    clearTimeout(this.timer);
    this.account = account;
    this.failures = 0;
  }

  /** When nothing is on its way. */
  get settled(): Promise<void> {
    return this.running ?? Promise.resolve();
  }

  /** Answers when everything that waits now was tried. */
  run(): Promise<void> {
    this.isAnotherDue = this.running !== null;
    this.running ??= this.runAll().finally(() => {
      this.running = null;
      // Asked for just as the last round had ended.
      if (this.isAnotherDue) void this.run();
    });
    return this.running;
  }

  private async runAll(): Promise<void> {
    do {
      this.isAnotherDue = false;
      await this.parts.alone(() => this.runOnce()).catch((error) => console.warn("outbox:", error));
    } while (this.isAnotherDue);
  }

  private async runOnce(): Promise<void> {
    const { account, leaving } = this;
    if (account === null) return;
    clearTimeout(this.timer);
    const { store, online, changed } = this.parts;
    // Only who sends says "sending": a tab that was closed meanwhile left it behind.
    let writes = await this.change(account, (all) => ({
      put: all.flatMap((write) => (write.state === "sending" ? [{ ...write, state: "waiting" } as const] : [])),
    }));
    const passed = new Set<string>();
    let hasWay = true;
    while (hasWay && online() && !leaving.signal.aborted) {
      const write = nextWrite(writes, passed);
      if (!write) break;
      passed.add(write.id);
      let isThere = false;
      await this.change(account, (all) => {
        const held = all.find(({ id }) => id === write.id);
        isThere = held !== undefined && sameArgs(held, write);
        return { put: isThere ? [{ ...write, state: "sending", tried: true }] : [] };
      });
      if (isThere) {
        await changed();
        const { result, problem } = await this.call(account, write, leaving.signal);
        if (leaving.signal.aborted) return;
        writes = await this.change(account, (all) => afterAnswer(all, write, result, problem));
        hasWay = problem?.status !== 0;
        // A full disk may keep what has gone: then it goes once more.
        if (!problem && !writes.some(({ id }) => id === write.id)) this.failures = 0;
      } else writes = await store.read(account);
      await changed();
    }
    if (leaving.signal.aborted || !writes.some(({ state }) => state !== "failed")) return;
    this.failures += 1;
    this.runIn(backoffMs(this.failures, RETRY_MS, RETRY_MAX_MS));
  }

  /** Another tab has changed something: it is at work. */
  leaveToOther(): void {
    this.runIn(OTHER_TAB_MS);
  }

  private runIn(ms: number): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.run(), ms);
  }

  private async call(account: string, write: KeptWrite, signal: AbortSignal): Promise<LabelledOutcome> {
    const { client } = this.parts;
    let args: object = ID_IN_ARGS.has(write.rpc) ? { ...write.args, p_id: write.id } : write.args;
    if (write.rpc === "place_edit" && write.args.seen) {
      const known = await withRevision(write.args, (name, asked) =>
        labelledCall(`outbox ${name}`, (given) => client.rpc(name, asked, given), { signal }),
      );
      if (known instanceof BackendError) return { result: null, problem: known };
      args = known;
      // Without an answer it goes again just so: the backend knows it by that, and what changed meanwhile may be its own doing.
      await this.change(account, (all) => ({
        put: all.flatMap((held) =>
          held.id === write.id ? [{ ...write, state: "sending", tried: true, args: known }] : [],
        ),
      }));
    }
    const ask = (given: AbortSignal) => client.rpc(write.rpc, args, given);
    return labelledCall(`outbox ${write.rpc}`, ask, { signal, problemOf: notTaken });
  }

  /** A device that can't keep the change goes on with what it has. */
  private async change(account: string, run: (writes: readonly KeptWrite[]) => WriteChanges) {
    const { store } = this.parts;
    return (await store.change(account, run)) ?? (await store.read(account));
  }
}

/** Of what was deleted on another device nothing is left to take back or to change. */
const NEEDS_IT: ReadonlySet<string> = new Set(["place_remove", "log_entry_edit"]);

const sameArgs = (a: KeptWrite, b: KeptWrite) => JSON.stringify(a.args) === JSON.stringify(b.args);

/** What becomes of the writes once the backend has answered one of them, or has not. */
function afterAnswer(
  writes: readonly KeptWrite[],
  sent: KeptWrite,
  result: BackendAnswer | null,
  problem: BackendError | null,
): WriteChanges {
  const write = writes.find(({ id }) => id === sent.id);
  if (!write) return {};
  const isDone = !problem || (problem.hint === "gone" && NEEDS_IT.has(write.rpc));
  if (isDone) return { drop: [write], put: withNewRevision(writes, write, result?.data) };
  // Without an answer, or with one of a server in trouble, nobody knows whether it was done.
  const tried = problem.status === 0 || problem.status >= 500;
  if (!isFinalRefusal(problem)) return { put: [{ ...write, state: "waiting", tried }] };
  return { put: [{ ...write, ...refusalOf(problem), tried: false }] };
}

export function refusalOf({ hint, message, details }: BackendError): OutboxState {
  const { id, name } = recordOf(details);
  const match = typeof id === "string" ? { id, name: asText(name) ?? "" } : null;
  return { state: "failed", message, refusal: hint, match };
}

/** Further changes of a place were made on the revision that this one has just replaced. */
function withNewRevision(writes: readonly KeptWrite[], done: OutboxItem, data: unknown): readonly KeptWrite[] {
  if (done.rpc !== "place_edit" || typeof data !== "number") return [];
  const { p_id, p_rev } = done.args;
  return writes.flatMap((write) => {
    if (write.id === done.id || write.rpc !== "place_edit") return [];
    const { args } = write;
    return args.p_id === p_id && args.p_rev === p_rev ? [{ ...write, args: { ...args, p_rev: data } }] : [];
  });
}
