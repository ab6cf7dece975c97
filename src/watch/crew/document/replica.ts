// This device's copy of its crew: writes changes, takes those of the others, and holds the keys.
import type { SharedAnchor } from "../../anchor/sharedAnchor.ts";
import type { CrewStepContext } from "../../context.ts";
import type { TrackAboard } from "../../trackState.ts";
import type { EpochKey } from "../sealing/sealedFrame.ts";
import type { CrewDoc } from "./crewDoc.ts";
import type { CrewHandoff, CrewRecord } from "./crewRecord.ts";
import type { CrewDocUpdate, DocPatch } from "./docUpdate.ts";
import type { Hlc } from "./hlc.ts";

export interface Replica {
  readonly record: CrewRecord;
  readonly doc: CrewDoc;
  readonly crewId: string;
  readonly epoch: number;
  readonly key: string;
  readonly account: string | null;
  readonly accountSure: boolean;
  /** Of the document: members whose digests differ have different documents. */
  readonly digest: string;
  /** The keys to open at that wall time, the current one first. */
  epochKeys(t: number): EpochKey[];
  /** A copy for a joiner. */
  handoff(): CrewHandoff;
  /** The same with this device marked as gone, for a crew that it leaves. */
  departure(c: CrewStepContext): CrewHandoff;
  /**
   * Writes a change. A function gets its stamp. `endReplacedTrack`: an open track that the change replaces is listed as
   * ended. Null when the change does not apply or could not be stored: nothing changed.
   */
  update(c: CrewStepContext, patch: PatchOrMake, endReplacedTrack?: boolean): CrewDocUpdate | null;
  /** `aboard`: this device's last fix aboard during the open track. */
  receive(c: CrewStepContext, from: string, payload: unknown, aboard: TrackAboard | null): DocReceipt;
  /** Answers whether the document changed. */
  seedAnchor(c: CrewStepContext, anchor: SharedAnchor): boolean;
  /** Refuses only the key that is current. The one before stays open for `graceMs`. */
  rekey(c: CrewStepContext, key: string, epoch: number, graceMs: number): boolean;
  /** Drops earlier keys whose time is over. Answers whether any was. */
  dropPrevious(c: CrewStepContext): boolean;
  clearFarewell(c: CrewStepContext): void;
  setAccount(c: CrewStepContext, account: string, sure: boolean): void;
}

export type PatchOrMake = DocPatch | ((at: Hlc) => DocPatch);

export type DocReceipt =
  | {
      readonly taken: false;
      readonly reason: "bad-payload" | "not-member" | "bad-op" | "bad-state-doc" | "other-crew";
    }
  /** `answer`: the sender should be sent this device's document. */
  | { readonly taken: true; readonly changed: boolean; readonly answer: boolean };
