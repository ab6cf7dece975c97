// All schema tables that this device can read: its own, those of earlier builds, and those that newer ones sent.
import { utf8 } from "../../../bytes.ts";
import { isTextList, listOf, parseJson } from "../../../json.ts";
import type { CrewStepContext } from "../../context.ts";
import { CREW_KV } from "../storeKeys.ts";
import type { ItemBodies } from "./crewItem.ts";
import { WIRE_BASE_FP } from "./currentSchema.generated.ts";
import { readTable } from "./schemaChecks.ts";
import { fingerprintOf, OWN_TABLE, type SchemaTable, tableOf, tableText, WIRE_PAST } from "./schemaTable.ts";

/** Bytes of a table's text that one frame carries. */
export const TABLE_PART_BYTES = 4096;

/** Received tables that are stored, the newest ones. */
const KEPT = 4;

export class WireTables {
  readonly own: SchemaTable;
  private readonly byId = new Map<string, readonly SchemaTable[]>();
  /** As they are stored, the oldest first. */
  private received: readonly (readonly [fp: string, text: string])[] = [];

  constructor(c: CrewStepContext, own: SchemaTable = OWN_TABLE) {
    this.own = own;
    for (const table of [own, ...WIRE_PAST]) this.add(table);
    this.load(c);
  }

  /** Every build reads it: in it, tables are asked for. */
  get base(): SchemaTable {
    return this.byFp(WIRE_BASE_FP) ?? this.own;
  }

  /** Several may share the first digits of their fingerprints. */
  get(schemaId: string): readonly SchemaTable[] {
    return this.byId.get(schemaId) ?? [];
  }

  /** A received text as a table, or why it is none. */
  check(schemaId: string, text: string): SchemaTable | "fingerprint" | "table" {
    const fp = fingerprintOf(text);
    if (!fp.startsWith(schemaId)) return "fingerprint";
    const types = readTable(text);
    return types ? tableOf(fp, types) : "table";
  }

  /** Takes a received table for good. */
  keep(c: CrewStepContext, table: SchemaTable): void {
    if (this.byFp(table.fp)) return;
    this.add(table);
    this.received = [...this.received, [table.fp, tableText(table.types)] as const].slice(-KEPT);
    // Refused by the store, the table is asked for again after the next start.
    c.kvPut(CREW_KV.tables, JSON.stringify(this.received));
  }

  /** This build's own, in parts that fit a frame. */
  ownParts(): readonly ItemBodies["wire-table"][] {
    const text = utf8(tableText(this.own.types));
    const parts = Math.ceil(text.length / TABLE_PART_BYTES);
    return Array.from({ length: parts }, (_, part) => {
      const from = part * TABLE_PART_BYTES;
      return { id: this.own.id, part, parts, text: text.subarray(from, from + TABLE_PART_BYTES) };
    });
  }

  private load(c: CrewStepContext): void {
    for (const entry of listOf(parseJson(c.kvGet(CREW_KV.tables)))) {
      if (!isTextList(entry)) continue;
      const [fp = "", text = ""] = entry;
      const table = this.check(fp.slice(0, 8), text);
      if (typeof table === "string" || table.fp !== fp) continue;
      this.add(table);
      this.received = [...this.received, [fp, text]];
    }
  }

  private byFp(fp: string): SchemaTable | undefined {
    return this.get(fp.slice(0, 8)).find((table) => table.fp === fp);
  }

  private add(table: SchemaTable): void {
    if (!this.byFp(table.fp)) this.byId.set(table.id, [...this.get(table.id), table]);
  }
}
