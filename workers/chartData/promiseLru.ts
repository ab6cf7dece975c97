// A few results, running or finished, by key. Those not used for longest go first; one that failed is tried again.
import { keepRecent } from "../../src/keepRecent.ts";

export class PromiseLru<Value> {
  private readonly limit: number;
  private readonly keep: (value: Value) => boolean;
  private readonly held = new Map<string, Promise<Value>>();

  constructor(limit: number, keep: (value: Value) => boolean = () => true) {
    this.limit = limit;
    this.keep = keep;
  }

  get(key: string, make: () => Promise<Value>): Promise<Value> {
    const value = this.held.get(key) ?? this.start(key, make);
    keepRecent(this.held, key, value, this.limit);
    return value;
  }

  has(key: string): boolean {
    return this.held.has(key);
  }

  clear(): void {
    this.held.clear();
  }

  private start(key: string, make: () => Promise<Value>): Promise<Value> {
    const value = make();
    const drop = () => {
      if (this.held.get(key) === value) this.held.delete(key);
    };
    value.then((result) => this.keep(result) || drop(), drop);
    return value;
  }
}
