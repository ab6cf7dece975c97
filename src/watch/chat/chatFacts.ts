// What chat knows of the crew, and its way to the crew's other devices.
import type { CrewStepContext } from "../context.ts";
import type { Backend, Session } from "../crew/account/session.ts";
import type { ChatItem } from "./chatItem.ts";

/** The crew as it stands now. */
export interface ChatFacts {
  /** The id of the account that is signed in; empty: none is. */
  readonly account: string;
  readonly session: Session | null;
  readonly backend: Backend | null;
  /** Null while the host has not said. */
  readonly online: boolean | null;
  /** The crew's vessel; null in no crew, and while this device leaves it. */
  readonly vessel: { readonly id: string; readonly name: string } | null;
  /** The other active devices, in the order in which they joined. The same list while it says the same. */
  readonly members: readonly ChatMember[];
  /** Since when this device's person is aboard, wall ms; 0 in no crew. */
  readonly since: number;
  /** The account's live topic is joined at the backend. */
  readonly joined: boolean;
}

export interface ChatMember {
  readonly id: string;
  /** The name of its person. */
  readonly name: string;
  readonly account: string | null;
  /** It takes part in chat. */
  readonly chat: boolean;
  /** It has a key that a message can be sealed to. */
  readonly key: boolean;
  /** It is heard now, on any way. */
  readonly heard: boolean;
  /**
   * Since when both its person and this device's are aboard, wall ms. What a device has of an earlier time may be another
   * crew's, as after a sale.
   */
  readonly since: number;
}

/** Chat's way to the crew. */
export interface ChatPort {
  facts(c: CrewStepContext): ChatFacts;
  /** To one member, or to every member. */
  send(c: CrewStepContext, items: readonly ChatItem[], to?: string): void;
}
