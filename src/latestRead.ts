// Something read from elsewhere, as a screen shows it: one read counts at a time, and what was read stays.

/** "failed" only while nothing was read yet: a value once read stays when a later read fails. */
export type ReadState = "reading" | "ready" | "failed";

export class LatestRead<Value> {
  private run = 0;
  private held: { readonly value: Value } | null = null;
  private failed = false;
  private readonly changed: () => void;
  /** What the last read threw; nothing since one succeeded. */
  failure: unknown;
  /** A read is under way, also while an older value shows. */
  busy = false;

  constructor(changed: () => void) {
    this.changed = changed;
  }

  get state(): ReadState {
    if (this.held) return "ready";
    return this.failed ? "failed" : "reading";
  }

  get value(): Value | undefined {
    return this.held?.value;
  }

  /** Answers whether this read's value came and still counted: a newer read, `set` or `forget` takes its place. */
  async read(ask: () => Promise<Value>): Promise<boolean> {
    const run = ++this.run;
    this.busy = true;
    if (this.failed) {
      this.failed = false;
      this.changed();
    }
    let answer: { readonly value: Value } | null = null;
    let failure: unknown;
    try {
      answer = { value: await ask() };
    } catch (error) {
      failure = error;
    }
    if (run !== this.run) return false;
    this.busy = false;
    this.held = answer ?? this.held;
    this.failed = answer === null;
    this.failure = failure;
    this.changed();
    return answer !== null;
  }

  /** A value known without a read. One under way began before it and is dropped. */
  set(value: Value): void {
    this.drop();
    this.held = { value };
    this.changed();
  }

  /** As new: the account changed, or the screen was left. */
  forget(): void {
    this.drop();
    this.held = null;
    this.changed();
  }

  private drop(): void {
    this.run++;
    this.busy = false;
    this.failed = false;
    this.failure = undefined;
  }
}
