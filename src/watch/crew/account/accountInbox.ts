// What changed in the account, on its way to the page.

export interface AccountChanges {
  /** The account's id; empty while signed out. */
  readonly account: string;
  /** The live topic is joined: changes come by themselves. */
  readonly joined: boolean;
  /** Grows with each change of the two above: something may have been missed. */
  readonly generation: number;
  /** The changes that came since, unread. */
  readonly frames: readonly unknown[];
}

export interface AccountInbox {
  /** Tells it whose changes they are now, and answers those that wait. */
  view(account: string, joined: boolean): AccountChanges;
  /** `bytes`: of the whole message that brought the change. */
  receive(payload: unknown, bytes: number): void;
  /** Once after each change. */
  take(): AccountChanges | null;
}
