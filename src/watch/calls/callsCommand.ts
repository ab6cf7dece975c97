// What the page tells the core, and a phone's call service, of the calls whose media it runs.

export type CallsCommand =
  /** It has all events up to this number. */
  | { readonly type: "calls.seen"; readonly n: number }
  /** It calls an account: the core rings there. */
  | { readonly type: "calls.outgoing"; readonly id: string; readonly to: string }
  | { readonly type: "calls.ended"; readonly id: string }
  | CallMediaCommand;

/** `from`, `name`: the other side's. */
export type CallMediaCommand = { readonly type: "call.media" } & (
  | {
      readonly op: "start";
      readonly id: string;
      readonly from: string;
      readonly name: string;
      readonly incoming: boolean;
      readonly speaker: boolean;
    }
  | { readonly op: "speaker"; readonly on: boolean }
  | { readonly op: "stop" }
);
