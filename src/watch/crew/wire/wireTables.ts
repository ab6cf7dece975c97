// All schema tables that this device can read: its own, those of earlier builds, and those that newer ones sent.
import type { CrewStepContext } from "../../context.ts";
import type { ItemBodies } from "./crewItem.ts";
import type { SchemaTable } from "./schemaTable.ts";

export interface WireTables {
  readonly own: SchemaTable;
  /** Every build reads it: in it, tables are asked for. */
  readonly base: SchemaTable;
  /** Several may share the first digits of their fingerprints. */
  get(schemaId: string): readonly SchemaTable[];
  /** A received text as a table, or why it is none. */
  check(schemaId: string, text: string): SchemaTable | "fingerprint" | "table";
  /** Takes a received table for good. */
  keep(c: CrewStepContext, table: SchemaTable): void;
  /** This build's own, in parts that fit a frame. */
  ownParts(): readonly ItemBodies["wire-table"][];
}
