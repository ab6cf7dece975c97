// What the page and its host read of the calls between accounts.

/** The same object until something in it changes. */
export interface CallsView {
  /** A call that comes in. `answered`: on this device's own screen; the page has yet to take it over. */
  readonly ring: { readonly id: string; readonly from: string; readonly name: string; readonly answered?: true } | null;
  /** The call whose media the page runs. */
  readonly active?: string;
  /** What happened, oldest first, until the page has seen it. */
  readonly events: readonly CallEvent[];
}

/** Something that the server told of a call, or that was done here. */
export interface CallEvent {
  /** It grows for the life of the core. */
  readonly n: number;
  readonly call_id: string;
  /** The account that did it. */
  readonly from: string;
  /** "rung" is how the server took this device's own ring: its payload is a `RingOutcome`. */
  readonly event: string;
  /** Unread. */
  readonly payload: unknown;
}

/** `refused`: why, in words. */
export type RingOutcome = { readonly ok: true } | { readonly refused: string } | { readonly failed: true };
