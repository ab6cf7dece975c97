/*
 * Checks what stays in sight between the moment a write leaves the outbox and the moment a later
 * read tells it back. The first two tests build ChartPlaces from hand-made parts: they swap the
 * outbox items or the published set, tell the listeners, and then resolve the open refresh or
 * readAnew themselves, which fixes the order of events. The last one treats PlaceDetails likewise,
 * with answers released by hand and a clock that is moved on.
 */
import { expect, test, vi } from "vitest";
import type { OutboxItem } from "../../../src/account/outboxItem.ts";
import { parsePlaceRecord } from "../../../src/places/placeRecord.ts";
import { NO_STANDING, type ShownPlace } from "../../../src/places/shownPlace.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { ChartPlaces } from "./chartPlaces.ts";
import { PlaceDetails } from "./placeDetails.ts";
import type { PlacesSet } from "./publishedPlaces.ts";

const ARGS = { p_kind: "shop", p_name: "New", p_lat: 1, p_lon: 2, p_description: "", p_different: false };
const ADDED: OutboxItem = { id: "new", rpc: "place_add", args: ARGS };

/**
 * A timer fires after the promise callbacks that are already queued, so what follows the await in
 * readBack has run by then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));

test("a place that was sent stays in sight until the backend tells it back", async () => {
  const told = new Listeners<void>();
  let items: readonly OutboxItem[] = [ADDED];
  let own: readonly ShownPlace[] = [];
  let answer = (_isRead: boolean) => {};
  const forgotten: string[] = [];
  const published = new Listeners<void>();
  const places = new ChartPlaces({
    published: { current: null, changed: published, readAnew: async () => true },
    standings: {
      get current() {
        return { ...NO_STANDING, places: own };
      },
      changed: new Listeners(),
      // Stays open until the test calls answer. Another refresh puts its own resolver there, so
      // answer settles the latest one.
      refresh: () => new Promise((resolve) => (answer = resolve)),
    },
    outbox: { items: () => items as never, state: () => null, onChange: (hear) => told.add(hear), onDrop: () => {} },
    details: { forget: (id) => void forgotten.push(id) },
    isCharted: () => true,
    account: () => "ann",
  });
  const shown = () => places.visible.map(({ name, own: mark }) => [name, mark?.why]);
  const before = places.visible;
  // The same array twice: visible is worked out once and held until change() clears it.
  expect([shown(), places.visible === before]).toEqual([[["New", "unsent"]], true]);
  items = [];
  told.tell();
  // The add moved from writes to ended, which turns its mark to "check". Its id doubles as the id
  // of the place, so "new" is what gets forgotten.
  expect([shown(), forgotten]).toEqual([[["New", "check"]], ["new"]]);
  items = [{ id: "gone", rpc: "review_delete", args: { p_id: "review", p_place: "new" } }];
  told.tell();
  const heard: string[][] = [];
  // Copies the list at the moment of the call: the second "new" is in it only if details are
  // forgotten before the listeners hear.
  places.onChange(() => heard.push([...forgotten]));
  items = [];
  told.tell();
  expect(heard).toEqual([["new", "new"]]);
  own = [{ ...parsePlaceRecord({ id: "new", kind: "shop", name: "Told", lat: 1, lon: 2, source: "sailor" }, "") }];
  // One false among the two reads makes readBack return early, so ended keeps the add and the row
  // named Told does not show yet.
  answer(false);
  await settled();
  expect(shown()).toEqual([["New", "check"]]);
  // The connection is back.
  published.tell();
  // With the add still in ended, published.tell() began another readBack and so renewed answer.
  // Now both reads are true, and ended empties.
  answer(true);
  await settled();
  expect(shown()).toEqual([["Told", undefined]]);
});

test("a change of a published place stays in sight until the published places tell it", async () => {
  const told = new Listeners<void>();
  const placesSaying = (name: string): PlacesSet => ({
    index: { cells: new Map(), flags: { sailor_places_need_chart: false } },
    places: [parsePlaceRecord({ id: "p", kind: "shop", name, lat: 1, lon: 2, source: "sailor" }, "")],
  });
  let current = placesSaying("Old");
  let answer = (_isRead: boolean) => {};
  let items: readonly OutboxItem[] = [
    { id: "edit", rpc: "place_edit", args: { p_id: "p", p_rev: 1, p_fields: { name: "New" } } },
  ];
  const places = new ChartPlaces({
    published: {
      get current() {
        return current;
      },
      changed: new Listeners(),
      readAnew: () => new Promise((resolve) => (answer = resolve)),
    },
    standings: { current: NO_STANDING, changed: new Listeners(), refresh: async () => true },
    outbox: { items: () => items as never, state: () => null, onChange: (hear) => told.add(hear), onDrop: () => {} },
    details: { forget: () => {} },
    isCharted: () => true,
    account: () => "ann",
  });
  items = [];
  told.tell();
  await settled();
  // The standings have answered by now, but Promise.all still waits for readAnew, so the edit has
  // to lie over "Old".
  const before = places.find("p");
  current = placesSaying("New");
  answer(true);
  await settled();
  expect([before, places.find("p")]).toMatchObject([{ name: "New", own: { why: "change" } }, { name: "New" }]);
  // toMatchObject passes over extra properties, so the absence of the mark needs its own check.
  expect(places.find("p")?.own).toBeUndefined();
});

test("an answer that was asked for before a change is not kept", async () => {
  const answers: ((rev: number) => void)[] = [];
  let reviews: unknown = [];
  const details = new PlaceDetails({
    isSignedIn: () => true,
    readingPhotos: () => () => {},
    rpc: (name) =>
      new Promise((resolve) => {
        // Reviews are answered at once with what the variable holds at the call; other calls wait
        // in answers until the test gives them a rev.
        if (name === "place_reviews") resolve({ data: reviews, error: null, status: 200 });
        else answers.push((rev) => resolve({ data: { rev }, error: null, status: 200 }));
      }),
  });
  const old = details.read("p");
  details.forget("p");
  answers[0]?.(1);
  // Whoever asked still gets rev 1, but forget came in between, so it is not kept for later
  // readers.
  expect([await old, details.kept("p")]).toMatchObject([{ rev: 1 }, null]);
  const fresh = details.read("p");
  answers[1]?.(2);
  expect([await fresh, await details.read("p")]).toMatchObject([{ rev: 2 }, { rev: 2 }]);
  // Three reads, two calls: the last read was served from the kept rev 2.
  expect(answers).toHaveLength(2);

  // Others write, too, and so does the user's other device.
  vi.spyOn(performance, "now").mockReturnValue(performance.now() + 120_000);
  const later = details.read("p");
  answers[2]?.(3);
  expect(await later).toMatchObject({ rev: 3 });
  // performance.now() gives the mocked value here, so this adds another 120,000 ms on top and the
  // next read asks again.
  vi.spyOn(performance, "now").mockReturnValue(performance.now() + 120_000);
  reviews = { ok: "maybe" };
  const nonsense = details.read("p");
  answers[3]?.(4);
  // Rev 4 itself was well formed, but its reviews were no list, so the kept rev 3 is given
  // instead.
  expect(await nonsense).toMatchObject({ rev: 3 });
  vi.restoreAllMocks();
});
