// This device's self record, its key pair and its frame numbers, stored before they are used.
import type { CrewStepContext } from "../../context.ts";
import type { FrameLedger } from "../sealing/frameChannel.ts";
import type { SelfRecord } from "./selfRecord.ts";

/** Outlives every crew. */
export interface Vault extends FrameLedger {
  readonly self: SelfRecord;
  /** Base64url. */
  readonly devicePub: string;
  readonly devicePriv: Uint8Array;
  /** That the last write was refused, in words; null while all is stored. */
  readonly problem: string | null;
  /** Answers whether anything changed. */
  update(c: CrewStepContext, changes: Partial<SelfRecord>): boolean;
}
