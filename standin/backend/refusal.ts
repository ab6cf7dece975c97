// A request that is refused, in the form that every client of the backend reads.

export class Refusal extends Error {
  readonly status: number;
  readonly code: string;
  /** One short word, from which the page finds the words to show. */
  readonly hint: string | null;
  /** What the page needs beside the word, such as the place that is there already. */
  readonly details: unknown;

  constructor(status: number, code: string, message: string, hint: string | null = null, details: unknown = null) {
    super(message);
    this.status = status;
    this.code = code;
    this.hint = hint;
    this.details = details;
  }

  get body(): object {
    const { code, message, hint, details } = this;
    return { code, message, hint, details };
  }
}

/** Only this one makes a client take a new token and ask again. */
export const noValidToken = (): Refusal => new Refusal(401, "PGRST301", "JWT expired or missing");
export const badRequest = (message: string, code = "22023"): Refusal => new Refusal(400, code, message);
export const notThere = (what: string): Refusal => new Refusal(404, "42883", `${what} does not exist`);
export const notAllowed = (hint: string | null = null): Refusal => new Refusal(403, "42501", "permission denied", hint);
/** A rule of the product says no: `refused("may_exist", { id, name })`. */
export const refused = (hint: string, details?: unknown): Refusal =>
  new Refusal(400, "P0001", `Refused: ${hint}`, hint, details);
