// A list that belongs to the signed-in account: a change shows at once, and is taken back when it is refused.
import { LatestRead, type ReadState } from "./latestRead.ts";

type Rows<Row> = readonly Row[];
type Change<Row> = (rows: Rows<Row>) => Rows<Row>;

export class AccountList<Row> {
  private readonly list: LatestRead<Rows<Row>>;
  private readonly ask: () => Promise<Rows<Row>>;
  private readonly changed: () => void;
  /** Shown over what was read until their answers come. */
  private readonly sending = new Set<Change<Row>>();
  private account: string | null = null;

  /** `ask` reads the whole list of the account that is signed in. */
  constructor(ask: () => Promise<Rows<Row>>, changed: () => void) {
    this.ask = ask;
    this.changed = changed;
    this.list = new LatestRead(changed);
  }

  get state(): ReadState {
    return this.list.state;
  }

  get failure(): unknown {
    return this.list.failure;
  }

  /** Empty until the first read came. */
  get rows(): Rows<Row> {
    let rows = this.list.value ?? [];
    for (const change of this.sending) rows = change(rows);
    return rows;
  }

  /** Whose list it is. For another account it is read afresh; for none it is empty. `kept` shows until it was read. */
  setAccount(account: string | null, kept: Rows<Row> = []): void {
    if (account === this.account) return;
    this.account = account;
    this.sending.clear();
    this.list.forget();
    if (kept.length > 0) this.list.set(kept);
    if (account !== null) void this.read();
  }

  /** Answers whether the list came and still counted. */
  async read(): Promise<boolean> {
    return this.account !== null && this.list.read(this.ask);
  }

  /**
   * Shows the change while `send` runs, and keeps it when that succeeds; otherwise the change alone is taken back and
   * the failure goes to the caller. `change` is applied again to whatever the list has become meanwhile.
   */
  async change<Answer>(change: Change<Row>, send: () => Promise<Answer>): Promise<Answer> {
    // Two changes by one function are still two.
    const own: Change<Row> = (rows) => change(rows);
    this.sending.add(own);
    this.changed();
    try {
      const answer = await send();
      if (this.sending.delete(own)) this.keep(own);
      return answer;
    } catch (error) {
      if (this.sending.delete(own)) this.changed();
      throw error;
    }
  }

  /** A read that is under way may have been answered before the change: it is asked again. */
  private keep(change: Change<Row>): void {
    const { value, busy } = this.list;
    if (value) this.list.set(change(value));
    if (busy || !value) void this.read();
  }
}
