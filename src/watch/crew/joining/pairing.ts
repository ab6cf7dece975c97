// Brings one more device into the crew by a code that one shows and the other reads.
import type { CrewStepContext } from "../../context.ts";
import type { PairingView } from "../crewView.ts";
import type { CrewHandoff } from "../document/crewRecord.ts";
import type { TopicKey } from "../transport/routes.ts";

/** How long an invite code is good, and how long a joiner tries. */
export const INVITE_TTL_MS = 300_000;

/** What the pairing asks of the crew link. */
export interface PairingHost {
  readonly selfId: string;
  /** The person's name. */
  readonly selfName: string;
  readonly devicePub: string;
  /**
   * The crew for a joiner, who is written into it. "refused": the crew has that member as another device, and the user
   * has not let this one take its place. Null: there is no crew to hand over.
   */
  crewFor(c: CrewStepContext, joiner: Joiner, replace: boolean): CrewHandoff | "refused" | null;
  /** Answers whether the crew was taken over. */
  takeCrew(c: CrewStepContext, crew: CrewHandoff, inviter: string): boolean;
  /** Sends on every way. */
  post(c: CrewStepContext, channel: string, message: object): void;
}

export interface Joiner {
  readonly id: string;
  readonly name: string;
  /** The device's public key, base64url. */
  readonly key: string;
}

export interface Pairing {
  readonly view: PairingView;
  /** To be open on every way. */
  readonly channels: readonly TopicKey[];
  createInvite(c: CrewStepContext): void;
  join(c: CrewStepContext, code: string): void;
  /** The member that was refused may come as another device. */
  replaceRefused(id: string): void;
  cancel(): void;
  /** A way came up: a join under way asks again now. */
  ready(c: CrewStepContext): void;
  /** Answers whether the message was of a pairing. */
  receive(c: CrewStepContext, channel: string, message: unknown): boolean;
  tick(c: CrewStepContext): void;
  due(): number | null;
}
