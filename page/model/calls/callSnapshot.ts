// A call as screens show it, and what the call controller asks of the core and of who made it.
import type { CallView } from "../../../src/watch/crew/crewView.ts";

export type CallPhase = "idle" | "calling" | "ringing" | "connecting" | "in-call" | "ended";

export type PeerState =
  /** Nothing was heard of it yet. */
  | "invited"
  | "ringing"
  | "connecting"
  | "connected"
  // It takes no further part.
  | "failed"
  | "no-answer"
  | "busy"
  | "left";

export interface CallParticipant {
  readonly id: string;
  readonly name: string;
  readonly state: PeerState;
  /** This device itself. */
  readonly local: boolean;
}

/** Another object after each change. */
export interface CallSnapshot {
  readonly phase: CallPhase;
  readonly callId: string | null;
  /** This device first. */
  readonly participants: readonly CallParticipant[];
  readonly muted: boolean;
  /** Null: this device has no choice of speakers. */
  readonly speaker: boolean | null;
  /** When it was answered, wall ms. */
  readonly startedAt: number | null;
  readonly endedReason: string | null;
  /** An alarm sounds, and the call is held back. */
  readonly playbackBlocked: boolean;
  readonly maxParticipants: number;
  /** Somebody asks to join the call that is on. */
  readonly asking: { readonly name: string } | null;
}

/** What the controller tells. A ring comes with who rings. */
export type CallNews =
  | { readonly type: "ringing"; readonly fromId: string; readonly fromName: string; readonly snapshot: CallSnapshot }
  | { readonly type: "changed" | "ended"; readonly snapshot: CallSnapshot };

/** The crew's call as the watch core runs it. */
export interface CoreCallPort {
  /** Whether the core took the call. */
  start(members: readonly string[]): boolean;
  answer(callId: string): void;
  decline(callId: string): void;
  hangup(callId: string): void;
  media(callId: string, to: string, media: CallView["media"][number]["media"]): void;
  mediaSeen(ids: readonly string[]): void;
}
