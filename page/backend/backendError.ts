// What the backend refused, or why there was no answer.
import { errorMessage } from "../../src/errorMessage.ts";
import { asText, recordOf } from "../../src/json.ts";

export class BackendError extends Error {
  override readonly name = "BackendError";
  /** 0 when no answer came. */
  readonly status: number;
  /** Empty when no answer of the backend's own came. */
  readonly code: string;
  /** The short word for what was refused, where there is one. */
  readonly hint: string | null;
  /** What the backend says beside that word, such as the place that is there already. */
  readonly details: unknown;

  constructor(message: string, status = 0, code = "", hint: string | null = null, details: unknown = null) {
    super(message);
    this.status = status;
    this.code = code;
    this.hint = hint;
    this.details = details;
  }

  static of(error: unknown): BackendError {
    if (error instanceof BackendError) return error;
    return new BackendError(errorMessage(error));
  }

  /** Of an answer that was no success; `body` is its JSON where it has any. */
  static ofAnswer(status: number, body: unknown): BackendError {
    const { code, error_code, message, msg, hint, details = null } = recordOf(body);
    const words = asText(message) ?? asText(msg) ?? "";
    return new BackendError(words, status, asText(code) ?? asText(error_code) ?? "", asText(hint), details);
  }

  /** The way there failed, not the request: the same may succeed a moment later. */
  get isTransport(): boolean {
    return this.status === 0 || this.status === 408 || (this.status >= 502 && this.status <= 504);
  }
}
