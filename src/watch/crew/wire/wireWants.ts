// Frames that wait for a table which this device does not have yet.
import type { CrewStepContext } from "../../context.ts";

/** `Held`: what the link keeps of a frame. */
export interface WireWants<Held> {
  hold(c: CrewStepContext, schemaId: string, frame: Held, bytes: number): void;
  /** Forgets frames that waited too long. Answers which tables to ask for now. */
  tick(c: CrewStepContext): readonly string[];
  /** Whether this device's own table goes out now. `asked`: a member has just asked for it. */
  answer(c: CrewStepContext, asked: boolean): boolean;
  /** A part of a table. Answers the whole text once all parts of one member are there. */
  part(from: string, body: unknown): { readonly id: string; readonly text: string } | null;
  /** The frames that wait for it, the oldest first. `take` ends the waiting. */
  held(schemaId: string): readonly Held[];
  take(schemaId: string): readonly Held[];
  /** The tables asked for long enough to say so, each with the member that a part came from. */
  said(m: number): readonly { readonly from: string | null }[];
  due(): readonly (number | null)[];
  clear(): void;
}
