// The error of a data document or file that cannot be used.

/**
 * "invalid": a malformed document. "update": a newer form than this build reads. "corrupt": bytes that do not verify or
 * decode. The others tell why a transfer gave nothing.
 */
export type FailReason = "invalid" | "update" | "corrupt" | "timeout" | "network" | "http" | "missing" | "truncated";

/** Trying again gives the same. */
const LASTING: ReadonlySet<FailReason> = new Set(["missing", "update", "invalid"]);

export const isLasting = (reason: FailReason): boolean => LASTING.has(reason);

export class FetchFailed extends Error {
  override readonly name = "FetchFailed";
  readonly reason: FailReason;

  constructor(reason: FailReason, message: string) {
    super(message);
    this.reason = reason;
  }
}
