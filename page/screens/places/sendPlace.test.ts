/*
 * Runs sendNewPlace against a faked outbox, chart and photo store that write each call into one
 * shared list. The order in that list is what the tests check: the place first, then its photos,
 * then an edit or a removal. Each test sets beforehand what the outbox holds and which outcomes it
 * answers, and a setup step empties both between tests.
 */
import { beforeEach, expect, test } from "vitest";
import type { OutboxState } from "../../../src/account/outboxItem.ts";
import { places } from "../../../src/i18n/en/places.ts";
import { useEnglish } from "../../../src/i18n/index.ts";
import { type PlaceSending, sendNewPlace } from "./sendPlace.ts";

useEnglish([places]);

const DRAFT = { kind: "shop", name: " Ropes ", lat: 1, lon: 2, description: "" } as const;
const MATCH = { id: "there", name: "Rope shop" };
const refused = (refusal: string, match: OutboxState["match"] = null): OutboxState => ({
  ...{ state: "failed", message: "", refusal, match },
});

let calls: unknown[];
let answers: (OutboxState | null)[];
let held: string[];
let isLate: boolean;

beforeEach(() => {
  [calls, answers, held] = [[], [], []];
  isLate = false;
});

const sending = {
  outbox: {
    // The new item is held from here on, so a second send with the id "new" finds it in items and
    // updates it.
    add: async (rpc: string) => {
      calls.push(`add ${rpc}`);
      held.push("new");
      return "new";
    },
    items: () => held.map((id) => ({ id })),
    // False stands for an item that can no longer be changed in the outbox, which sends the code
    // down its late path.
    update: async (_rpc: string, id: string, args: { p_different: boolean }) => {
      calls.push(`update ${id} ${args.p_different}`);
      return !isLate;
    },
    // Once the prepared answers are used up the outcome is null, and sendNewPlace counts that as
    // sent.
    outcome: async () => answers.shift() ?? null,
    remove: async (id: string) => calls.push(`remove ${id}`),
  },
  isThere: (id: string) => id === "sent",
  photos: { queue: async (_target: unknown, _photo: unknown, options: object) => calls.push(options) },
} as unknown as PlaceSending;
const photo = { id: "p", enc: {}, file: {} } as never;

// The first send is refused with a match, so its item is kept and its id handed back. The second
// updates that item with p_different true instead of adding another, and queues the photo again
// under the same id.
test("a place that may be there already waits for the sailor's word, and goes as another one", async () => {
  answers = [refused("may_exist", MATCH)];
  const first = await sendNewPlace(sending, { draft: DRAFT, photos: [photo], item: null, isDifferent: false });
  expect(first).toMatchObject({ isSent: false, id: "new", match: MATCH });
  const next = await sendNewPlace(sending, { draft: DRAFT, photos: [photo], item: "new", isDifferent: true });
  expect(next).toEqual({ isSent: true, id: "new" });
  const queued = { after: "new", id: "p" };
  expect(calls).toEqual(["add place_add", queued, "update new true", queued]);
});

// The first send made its own item, so the refusal removes it and the id is null. The second was
// given "old" by its caller, so that one stays.
test("a refused one is forgotten, but not one that was there before", async () => {
  answers = [refused("day_limit"), refused("day_limit")];
  const start = { draft: DRAFT, photos: [], isDifferent: false };
  const words = "You have suggested as many places as Quillomarn allows today. Try again tomorrow.";
  expect(await sendNewPlace(sending, { ...start, item: null })).toMatchObject({ id: null, words });
  held = ["old"];
  expect(await sendNewPlace(sending, { ...start, item: "old" })).toMatchObject({ id: "old", words });
  expect(calls).toEqual(["add place_add", "remove new", "update old false"]);
});

// The update answers false though "old" is held, so the photos are queued after "old" and a
// place_edit follows. The outcome is not asked for.
test("one that may have arrived is changed there, and its new photos go with it", async () => {
  held = ["old"];
  isLate = true;
  await sendNewPlace(sending, { draft: DRAFT, photos: [photo], item: "old", isDifferent: false });
  expect(calls).toEqual(["update old false", { after: "old", id: "p" }, "add place_edit"]);
});

// Neither id is held. The chart shows "sent", so it gets an edit, while "dropped" is nowhere and
// is added anew.
test("one that went while its form was open is changed there, and not added once more", async () => {
  await sendNewPlace(sending, { draft: DRAFT, photos: [], item: "sent", isDifferent: false });
  await sendNewPlace(sending, { draft: DRAFT, photos: [], item: "dropped", isDifferent: false });
  expect(calls).toEqual(["add place_edit", "add place_add"]);
});
