// How an action of the user ended.
/** A refusal carries the words to show for it, where there are any. */
export interface Outcome {
  readonly ok: boolean;
  readonly message?: string | undefined;
}
