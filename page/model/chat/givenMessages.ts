// What was written here, until the core has told of it: one that hangs or ends takes it along, and so does the page's end.
import { asText, parseJson, recordsOf } from "../../../src/json.ts";
import type { ChatCommand } from "../../../src/watch/chat/chatCommand.ts";
import type { ChatStateView } from "../../../src/watch/chat/chatStateView.ts";
import type { ChatDb } from "./chatDb.ts";

const GIVEN_MAX = 20;

export type SendCommand = Extract<ChatCommand, { readonly type: "chat.send" }>;

/** Who writes, and the core that gets it; undefined: none is known since the page started. */
export interface GivenTo {
  readonly account: string | null;
  readonly startId: string | undefined;
}

interface GivenMessage extends GivenTo {
  readonly command: SendCommand;
  /** The core before had it too. */
  readonly isAgain: boolean;
}

export interface GivenMessagesParts {
  readonly open: ChatDb;
  readonly command: (command: SendCommand) => void;
  /** Nothing else is read or wiped meanwhile. */
  readonly inTurn: (run: () => Promise<void>) => Promise<void>;
  /** What was kept is here again: a core may get it. */
  readonly restored: () => void;
}

export class GivenMessages {
  private readonly parts: GivenMessagesParts;
  private given: readonly GivenMessage[] = [];
  private readonly reading: Promise<void>;
  /** Those that two cores took along, or one could not keep. */
  private lost: readonly GivenMessage[] = [];

  constructor(parts: GivenMessagesParts) {
    this.parts = parts;
    this.reading = parts.inTurn(() => this.read());
  }

  /** Answers once the device keeps it. */
  give(command: SendCommand, to: GivenTo): Promise<void> {
    const kept = this.set([...this.given, { command, ...to, isAgain: false }].slice(-GIVEN_MAX));
    this.parts.command(command);
    return kept;
  }

  /** What the core has is in its hands. What it could not keep goes back to who wrote it. */
  heard({ batch, refusedSend }: ChatStateView, refusalsBefore: number): void {
    if (this.given.length === 0) return;
    const told = new Set(batch.map(({ id }) => id));
    const open = this.given.filter(({ command: { id = "" } }) => !told.has(id));
    const { n = 0, thread } = refusedSend ?? {};
    const refusals = n - refusalsBefore;
    // A core that lost its record counts from one again.
    const refused = open.filter(({ command }) => command.thread === thread).slice(0, refusals < 0 ? n : refusals);
    void this.set(open.filter((one) => !refused.includes(one)));
    this.lose(refused);
  }

  /** Once to another core: it may have been the end of the one before. Answers whether there was anything to give. */
  giveAgain({ account, startId }: GivenTo): boolean {
    const gone = this.given.filter((one) => one.account === account && one.startId !== startId);
    if (gone.length === 0) return false;
    const again = gone.filter(({ isAgain }) => !isAgain).map((one) => ({ ...one, startId, isAgain: true }));
    void this.set([...again, ...this.given.filter((one) => !gone.includes(one))]);
    for (const { command } of again) this.parts.command(command);
    this.lose(gone.filter(({ isAgain }) => isAgain));
    return true;
  }

  /** The bodies of messages that no core kept, oldest first. Whoever asks tells the user. */
  takeLost(thread: string, account: string | null): readonly string[] {
    const isMeant = (one: GivenMessage) => one.command.thread === thread && one.account === account;
    const taken = this.lost.filter(isMeant);
    if (taken.length > 0) this.lost = this.lost.filter((one) => !isMeant(one));
    return taken.map(({ command }) => command.body);
  }

  forget(): void {
    this.given = [];
    this.lost = [];
  }

  private lose(messages: readonly GivenMessage[]): void {
    this.lost = [...this.lost, ...messages].slice(-GIVEN_MAX);
  }

  private async set(given: readonly GivenMessage[]): Promise<void> {
    if (given.length === 0 && this.given.length === 0) return;
    this.given = given;
    await this.keep().catch((error) => console.warn("messages on their way not kept:", error));
  }

  private async keep(): Promise<void> {
    await this.reading;
    const transaction = (await this.parts.open()).transaction("facts", "readwrite");
    const rows = this.given.map(({ account, command: { thread, body, id } }) => ({ account, thread, body, id }));
    const written = transaction.store.put(JSON.stringify(rows), "given");
    // It stands without this page, which may end now.
    transaction.commit();
    await Promise.all([written, transaction.done]);
  }

  private async read(): Promise<void> {
    const rows = recordsOf(parseJson(await (await this.parts.open()).get("facts", "given")));
    const given = rows.map(({ account, thread, body, id }): GivenMessage => {
      const command = { type: "chat.send", thread: String(thread), body: String(body), id: String(id) } as const;
      return { command, account: asText(account), startId: undefined, isAgain: false };
    });
    this.given = [...given, ...this.given];
    this.parts.restored();
  }
}
