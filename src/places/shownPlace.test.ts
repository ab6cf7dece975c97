/*
 * Checks which places visiblePlaces shows to one sailor, and which of its sources wins where
 * several tell of the same place. Places come through parsePlaceRecord, and a helper runs the
 * function with quiet defaults and cuts each result down to id, name and the reason of its own
 * mark. The order of the expected rows counts too: a changed place keeps its position, and an
 * added one comes after those already there.
 */
import { expect, test } from "vitest";
import type { OutboxItem, OutboxState } from "../account/outboxItem.ts";
import { parsePlaceRecord } from "./placeRecord.ts";
import { NO_STANDING, type PlaceStanding, type VisibleFrom, visiblePlaces } from "./shownPlace.ts";

/**
 * The author "ben" is neither the account "ann" nor the "cat" whom tests block.
 */
const place = (id: string, change: object = {}) =>
  parsePlaceRecord({ id, kind: "shop", name: id, lat: 1, lon: 2, source: "sailor", author_id: "ben", ...change }, "");
const published = [place("a"), place("b", { author_id: "cat" }), place("c", { source: "quillomarn" })];
/**
 * A write that waits is marked "unsent" on its place, a failed one "failed".
 */
const write = (item: OutboxItem, state: OutboxState["state"] = "waiting") => ({
  item,
  state: { state, message: "", refusal: null, match: null },
});
/**
 * By default nothing is charted, which has no effect until a test sets needsChart.
 */
const shown = (change: Partial<VisibleFrom>) =>
  visiblePlaces({
    ...{ published, needsChart: false, isCharted: () => false, standing: NO_STANDING, writes: [], account: "ann" },
    ...change,
  }).map(({ id, name, own }) => [id, name, own?.why]);
const standing = (change: Partial<PlaceStanding>): PlaceStanding => ({ ...NO_STANDING, ...change });

test("blocked authors, reported places and sailors' places off the chart are hidden", () => {
  // A suggestion changes only a place that is still shown, so this one must not bring back b,
  // whose author is blocked.
  const suggestions = [{ id: "b", fields: { name: "B" } }];
  expect(shown({ standing: standing({ blocks: ["cat"], reported: ["a"], suggestions }) })).toEqual([
    ["c", "c", undefined],
  ]);
  expect(shown({ needsChart: true })).toEqual([["c", "c", undefined]]);
});

test("a card tells nothing of what a blocked sailor said or photographed there", () => {
  // The second excerpt names no author, so no block can hide it.
  const excerpts = [{ author_id: "cat", name: "Cat", rating: 1, body: "Loud" }, { rating: 5 }];
  const reviewed = place("a", { excerpts, photos: [{ id: "p1", author_id: "cat" }, { id: "p2" }] });
  const [seen] = visiblePlaces({
    ...{ published: [reviewed], needsChart: false, isCharted: () => true, writes: [], account: "ann" },
    standing: standing({ blocks: ["cat"] }),
  });
  expect(seen).toMatchObject({ excerpts: [{ rating: 5 }], photos: [{ id: "p2" }] });
});

test("the user's own places and changes lie over the published ones", () => {
  const own = standing({
    places: [
      { ...place("a", { name: "new" }), own: { why: "change" } },
      { ...place("d"), own: { why: "check", added: true } },
    ],
    suggestions: [{ id: "c", fields: { name: "C" } }],
  });
  // The own copy of a says "new", yet the published name stays: where both exist, only the mark is
  // taken over. Nobody published d, so the own copy is shown whole.
  expect(shown({ standing: own })).toEqual([
    ["a", "a", "change"],
    ["b", "b", undefined],
    ["c", "C", "suggestion"],
    ["d", "d", "check"],
  ]);
  // Now the own copy of a is all there is, and its name shows. The suggestion for c has no place
  // to lie on and is dropped.
  expect(shown({ published: null, standing: own })).toEqual([
    ["a", "new", "change"],
    ["d", "d", "check"],
  ]);
});

test("what waits in the outbox shows at once, and a refused removal hides nothing", () => {
  const args = { p_kind: "shop", p_name: "New", p_lat: 1, p_lon: 2, p_description: "", p_different: false };
  // Place a is edited after its removal. Removals are carried out after all writes, so the edit
  // cannot bring it back. The edit of "gone" finds no place and adds none.
  const writes = [
    write({ id: "n", rpc: "place_add", args }),
    write({ id: "1", rpc: "place_remove", args: { p_id: "a" } }),
    write({ id: "2", rpc: "place_edit", args: { p_id: "a", p_rev: 1, p_fields: { name: "A" } } }),
    write({ id: "3", rpc: "place_remove", args: { p_id: "b" } }, "failed"),
    write({ id: "4", rpc: "place_suggest", args: { p_place: "c", p_fields: { name: "C" }, p_note: "" } }),
    write({ id: "5", rpc: "place_edit", args: { p_id: "gone", p_rev: 1, p_fields: { name: "X" } } }),
  ];
  // The new place comes last although its write was first, because the published ones were there
  // before it.
  expect(shown({ writes })).toEqual([
    ["b", "b", "failed"],
    ["c", "C", "unsent"],
    ["n", "New", "unsent"],
  ]);
});
