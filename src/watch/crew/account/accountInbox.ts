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
