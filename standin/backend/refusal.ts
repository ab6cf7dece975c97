// A request that is refused, in the form that every client of the backend reads.

export class Refusal extends Error {
  readonly status: number;
  readonly code: string;
  /** One short word, from which the page finds the words to show. */
  readonly hint: string | null;

  constructor(status: number, code: string, message: string, hint: string | null = null) {
    super(message);
    this.status = status;
    this.code = code;
    this.hint = hint;
  }

  get body(): object {
    return { code: this.code, message: this.message, hint: this.hint, details: null };
  }
}

/** Only this one makes a client take a new token and ask again. */
export const noValidToken = (): Refusal => new Refusal(401, "PGRST301", "JWT expired or missing");
export const badRequest = (message: string, code = "22023"): Refusal => new Refusal(400, code, message);
export const notThere = (what: string): Refusal => new Refusal(404, "42883", `${what} does not exist`);
