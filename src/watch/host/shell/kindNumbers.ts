// Numbers by input kind, as the host tells them to the core with every input.

/** Kinds may come from outside, so only so many are told apart. */
const KINDS_MAX = 256;

export class KindNumbers {
  private numbers = new Map<string, number>();
  private shown: Readonly<Record<string, number>> | undefined;

  constructor(from: Readonly<Record<string, number>> = {}) {
    for (const [kind, value] of Object.entries(from)) this.numbers.set(kind, value);
  }

  add(kind: string): void {
    const slot = this.slot(kind);
    this.put(slot, (this.numbers.get(slot) ?? 0) + 1);
  }

  raise(kind: string, value: number): void {
    const slot = this.slot(kind);
    if (value > (this.numbers.get(slot) ?? -1)) this.put(slot, value);
  }

  /** The same object until a number changes. */
  record(): Readonly<Record<string, number>> {
    this.shown ??= Object.fromEntries(this.numbers);
    return this.shown;
  }

  private slot(kind: string): string {
    return this.numbers.has(kind) || this.numbers.size < KINDS_MAX ? kind : "other";
  }

  private put(slot: string, value: number): void {
    this.numbers.set(slot, value);
    this.shown = undefined;
  }
}
