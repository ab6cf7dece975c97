/*
 * Checks the words, second lines and ways of notices that readNotice builds from raw objects, so
 * reading and wording are tested together. Many cases lean on odd subjects: missing names, ratings
 * out of range, a reason nobody knows. Whole English phrases are compared, separators included.
 */
import { expect, test } from "vitest";
import { type NoticeItem, readNotice } from "../model/notices/notice.ts";
import { answeredWords, newsRow, openNews } from "./newsRows.ts";

/**
 * `more` is spread last, so it can add fields such as `state` or replace the ones before it. An
 * object that cannot be read throws, so a bad case fails here and not as a null further on.
 */
function notice(kind: string, subject: object = {}, more: object = {}): NoticeItem {
  const item = readNotice({ id: "n", kind, actor: { id: "ben", name: "Ben" }, subject, ...more });
  if (!item) throw new Error(`no notice: ${kind}`);
  return item;
}

const COVE = { id: "p", name: "Cove", kind: "anchorage", lat: 46.8, lon: -30 };

// Ratings are held to 1 to 5 stars, so 0 gives one and 9 gives five. "toString" must not find an
// inherited property. From 46.8 to 46.81 is 0.01° of latitude, about 1.1 km or 0.6 NM. A name of
// blanks is no change, while an empty description is one.
test.each([
  ["Ben accepted your friend link.", "", notice("friend_accepted", { via: "link" })],
  ["Ben tagged A boat in a photo.", "", notice("photo_tag", { boat: { id: "b" } })],
  ["Ben transferred Duck to you.", "", notice("boat_transferred", { boat: { id: "b", name: "Duck" } })],
  ["Ben reviewed Cove: ★.", "", notice("place_review", { place: COVE, rating: 0 })],
  ["Ben reviewed Cove: ★★★★★.", "", notice("place_review", { place: COVE, rating: 9 })],
  ["Ben reported that Cove is wrong: moved.", "", notice("place_flagged", { place: COVE, reason: "not_here" })],
  ["Ben reported that A place is wrong: something else.", "", notice("place_flagged", { reason: "toString" })],
  [
    "Cove was not added to the chart.",
    "Quillomarn: no name",
    notice("place_declined", { place: COVE }, { why: "no name" }),
  ],
  [
    "Ben suggested a change to Cove.",
    "Name: Bay · Moved 0.6 NM · New words · Details",
    notice("place_suggestion", {
      place: COVE,
      suggestion: { fields: { phone: "1", description: "", lat: 46.81, lon: -30, name: " Bay " } },
    }),
  ],
  [
    "Ben suggested a change to A place.",
    "New position",
    notice("place_suggestion", { suggestion: { fields: { name: " ", lat: 1, lon: 2 } } }),
  ],
])("%s", (text, sub, item) => {
  expect(newsRow(item)).toMatchObject({ text, sub });
});

// Null means no words: the notice still waits, or its kind takes no answer.
test.each([
  ["place_suggestion", "declined", "Declined"],
  ["place_suggestion", "waiting", null],
  ["friend_request", "accepted", "Accepted"],
  ["photo_tag", "declined", "Not shown"],
  ["place_review", "accepted", null],
])("%s that is %s says %s", (kind, state, words) => {
  expect(answeredWords(notice(kind, {}, { state }))).toBe(words);
});

test("a row opens what it is about, where that screen is there", () => {
  const opened: unknown[] = [];
  // There is no photo screen among these, so the photo tag below has no way although its photo and
  // ref are there.
  const targets = {
    person: (id: string) => opened.push(id),
    place: (id: string, part: string | null, at: object | null) => opened.push([id, part, at]),
  };
  openNews(notice("friend_request"), targets)?.();
  openNews(notice("place_review", { place: COVE }), targets)?.();
  // Opens `other` and not the place itself; without a known position, null goes along.
  openNews(notice("place_merged", { place: COVE, other: { id: "q" } }), targets)?.();
  expect(opened).toEqual(["ben", ["p", "reviews", { lat: COVE.lat, lon: COVE.lon }], ["q", null, null]]);
  expect(openNews(notice("photo_tag", { photo: "x" }, { ref: "r" }), targets)).toBeNull();
  expect(openNews(notice("claim_granted"), targets)).toBeNull();
});
