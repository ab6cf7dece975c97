/*
 * Follows schema tables between devices: the own one is split into parts and joined, a received
 * text is checked against its id, and accepted tables are kept in the step's store. A second
 * `WireTables` on the same step plays the restart, as it can know only what the first one stored.
 */
import { expect, test } from "vitest";
import { MadeStep } from "../../../../test/made/madeLink.ts";
import { fromUtf8, joinedBytes } from "../../../bytes.ts";
import { CREW_KV } from "../storeKeys.ts";
import { fingerprintOf, OWN_TABLE, type SchemaTable, tableOf, tableText } from "./schemaTable.ts";
import { WireTables } from "./wireTables.ts";

/** As later builds may have them. */
function newer(n: number): SchemaTable {
  // Works on a copy, so the own table stays as it is; the extra type alone changes the
  // fingerprint.
  const types = new Map(OWN_TABLE.types).set(`New${n}`, { t: "bool" });
  return tableOf(fingerprintOf(tableText(types)), types);
}

test("the own table travels in parts, and is the same when they are joined", () => {
  const parts = new WireTables(new MadeStep()).ownParts();
  // The three lengths add up to 11,931, the whole text of the own table.
  expect(parts.map(({ id, part, parts: of, text }) => [id, part, of, text.length])).toEqual([
    ["49ad737d", 0, 3, 4096],
    ["49ad737d", 1, 3, 4096],
    ["49ad737d", 2, 3, 3739],
  ]);
  const text = fromUtf8(joinedBytes(parts.map((part) => part.text)));
  expect(new WireTables(new MadeStep()).check("49ad737d", text)).toEqual(OWN_TABLE);
});

test("a received text is a table, or it is said why not", () => {
  const tables = new WireTables(new MadeStep());
  const { id, types } = newer(1);
  const text = tableText(types);
  expect(tables.check(id, text)).toEqual(newer(1));
  expect(tables.check("00000000", text)).toBe("fingerprint");
  // The space leaves the JSON valid but not as `tableText` writes it. The id is taken from the
  // spaced text, so the fingerprint agrees and only the table check can fail.
  const spaced = text.replace(",", ", ");
  expect(tables.check(fingerprintOf(spaced).slice(0, 8), spaced)).toBe("table");
});

test("the four newest received tables are known after a restart", () => {
  const step = new MadeStep();
  const tables = new WireTables(step);
  const received = [1, 2, 3, 4, 5].map(newer);
  for (const table of [...received, ...received]) tables.keep(step, table);
  // True means the very object that was kept. After a restart the tables are built anew from the
  // store, so their fingerprints are compared instead.
  const known = (by: WireTables) =>
    received.map((table) => by.get(table.id).includes(table) || by.get(table.id)[0]?.fp);
  expect(known(tables)).toEqual([true, true, true, true, true]);
  expect(known(new WireTables(step))).toEqual([undefined, ...received.slice(1).map(({ fp }) => fp)]);

  // One damaged entry costs no other.
  const stored = JSON.parse(step.store.get(CREW_KV.tables) ?? "");
  // The third entry joins the id part of one table with the content of another. Only the last
  // entry is intact, and it is the fourth table received, since the first was no longer stored.
  step.store.set(CREW_KV.tables, JSON.stringify([null, ["x"], [stored[1][0], stored[0][1]], stored[2]]));
  expect(known(new WireTables(step)).filter(Boolean)).toEqual([received[3]?.fp]);
  step.store.set(CREW_KV.tables, "{");
  // With a store that cannot be parsed, the oldest built-in table still serves as the base.
  expect(new WireTables(step).base.fp).toBe("68728e8943b676c4");
});
