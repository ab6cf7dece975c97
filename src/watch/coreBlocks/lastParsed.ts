// Parses a pair of documents once as long as they stand.

export class LastParsed<Value> {
  readonly #parse: (doc: unknown, other: unknown) => Value;
  #last: { readonly doc: unknown; readonly other: unknown; readonly value: Value | undefined } | undefined;

  constructor(parse: (doc: unknown, other: unknown) => Value) {
    this.#parse = parse;
  }

  /** Nothing when they do not parse. */
  of(doc: unknown, other?: unknown): Value | undefined {
    if (!this.#last || this.#last.doc !== doc || this.#last.other !== other) {
      this.#last = { doc, other, value: this.#try(doc, other) };
    }
    return this.#last.value;
  }

  #try(doc: unknown, other: unknown): Value | undefined {
    try {
      return this.#parse(doc, other);
    } catch {
      return undefined;
    }
  }
}
