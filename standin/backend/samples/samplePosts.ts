// What the sample sailors wrote: posts on the chart, and entries of their logs.
import { randomUUID } from "node:crypto";
import type { Asked } from "../asked.ts";
import { postEnd } from "../calls/social/postLife.ts";
import { addSamplePhoto } from "./samplePhoto.ts";
import type { SampleSailors } from "./sampleSailors.ts";

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;

type Sailor = keyof SampleSailors;

/**
 * Times are counted back from the start of the backend, so the posts look fresh whenever the
 * database is made.
 */
const POSTS: readonly {
  readonly author: Sailor;
  readonly kind: string;
  readonly title: string;
  readonly body: string;
  readonly at: readonly [lon: number, lat: number];
  readonly hoursAgo: number;
  /**
   * For an event alone: the days from now until it takes place. Left out, the post has no event
   * date.
   */
  readonly inDays?: number;
}[] = [
  {
    ...{ author: "tom", kind: "warning", title: "Unlit fishing buoys", at: [-30.095, 46.79], hoursAgo: 20 },
    body: "A line of them, south of the fairway. Hard to see at night.",
  },
  {
    ...{ author: "ines", kind: "question", title: "Does anybody sell eggs here?", at: [-29.806, 46.7455], hoursAgo: 5 },
    body: "We would swap them for fresh bread.",
  },
  {
    ...{ author: "mara", kind: "event", title: "Round the islands", at: [-29.86, 46.885], hoursAgo: 48, inDays: 9 },
    body: "Every boat is welcome, the slow ones start first.",
  },
];

/**
 * The log entries, each written aboard its author's own sample boat.
 */
const ENTRIES: readonly {
  readonly author: Sailor;
  readonly title: string;
  readonly body: string;
  readonly at: readonly [lon: number, lat: number];
  readonly daysAgo: number;
  /**
   * The seed of the picture to draw, not a count as it is for the places.
   */
  readonly photo?: number;
}[] = [
  {
    ...{ author: "mara", title: "Seals at breakfast", at: [-29.905, 46.9], daysAgo: 4, photo: 1 },
    body: "They looked at us for an hour, then went back to sleep.",
  },
  {
    ...{ author: "tom", title: "Round Pell in a morning", at: [-29.77, 46.77], daysAgo: 6, photo: 2 },
    body: "North-west, and the tide with us all the way.",
  },
  {
    ...{ author: "ines", title: "Two days of rain", at: [-29.8, 46.747], daysAgo: 2 },
    body: "Soup, cards, and the dog on everybody's bunk.",
  },
];

/**
 * Adds the posts, one photo of a ship that belongs to no post, and the log entries. Boats are
 * named by the pattern "sample-mara", which the trips use too, so a changed pattern has to change
 * in both.
 */
export function addSamplePosts(asked: Asked<null>, sailors: SampleSailors): void {
  const { db, nowMs } = asked;
  for (const { author, kind, title, body, at, hoursAgo, inDays } of POSTS) {
    const [lon, lat] = at;
    const createdMs = nowMs - hoursAgo * HOUR_MS;
    // The day in UTC, as year, month and day. With inDays 9 this is the date nine days from now,
    // and for the warning and the question it is null.
    const eventOn = inDays === undefined ? null : new Date(nowMs + inDays * DAY_MS).toISOString().slice(0, 10);
    const row = { id: randomUUID(), author: sailors[author], kind, title, body, lon, lat, eventOn, createdMs };
    // No columns are named, so the values must stand in the very order of the table's columns. A
    // column added to map_posts needs a value here as well.
    db.run(
      "INSERT INTO map_posts VALUES (:id, :author, :kind, :title, :body, :lon, :lat, :eventOn, NULL, :createdMs, :end, FALSE)",
      { ...row, end: postEnd(createdMs, eventOn) },
    );
  }
  // The ferry, whom everybody hears.
  addSamplePhoto(asked, { author: sailors.ines, kind: "ais", mmsi: 299_000_101, seed: 3 });
  for (const { author, title, body, at, daysAgo, photo } of ENTRIES) {
    const [lon, lat] = at;
    // The photo is stored first, because the entry keeps its id. The test is for undefined and not
    // for a falsy value, so a seed of 0 would still draw a picture.
    const photos =
      photo === undefined ? [] : [addSamplePhoto(asked, { author: sailors[author], kind: "log", seed: photo })];
    // Photos are kept as a JSON list of ids, "[]" for the entry without one. As with the posts,
    // the values follow the order of the columns.
    db.run(
      "INSERT INTO log_entries VALUES (:id, :author, :vessel, :title, :body, :lon, :lat, :photos, :posted, NULL, NULL)",
      {
        ...{ id: randomUUID(), author: sailors[author], vessel: `sample-${author}`, title, body, lon, lat },
        ...{ photos: JSON.stringify(photos), posted: nowMs - daysAgo * DAY_MS },
      },
    );
  }
}
