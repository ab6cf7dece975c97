// A dozen places around the sample waters, with what sailors say about them.
import { randomUUID } from "node:crypto";
import { placeCellAt } from "../../../src/places/placeCells.ts";
import type { PlaceFacts } from "../../../src/places/placeRecord.ts";
import type { Asked } from "../asked.ts";
import { placeChanged } from "../calls/places/publishedPlaces.ts";
import { addSamplePhoto } from "./samplePhoto.ts";
import type { SampleSailors } from "./sampleSailors.ts";

const DAY_MS = 86_400_000;

/**
 * One entry of the list below. What it leaves out is filled in while it is stored: no author
 * becomes null, no facts become an empty object, and no photos or reviews mean that nothing is
 * added.
 */
interface SamplePlace {
  readonly kind: string;
  readonly name: string;
  /**
   * Longitude comes first, then latitude, and the loop unpacks it in that order. Swapped numbers
   * would still pass the type check.
   */
  readonly at: readonly [lon: number, lat: number];
  readonly description: string;
  /** Without one it is Quillomarn's own. */
  readonly author?: keyof SampleSailors;
  readonly facts?: PlaceFacts;
  /**
   * How many pictures to draw. The seeds step by three from place to place, so up to three here
   * keep them from running into those of the next place.
   */
  readonly photos?: number;
  readonly reviews?: readonly (readonly [who: keyof SampleSailors, rating: number, body: string])[];
}

/**
 * The order matters: a place's index sets its age, the seeds of its photos and the age of its
 * reviews. Putting a new place in the middle shifts all of these for the places after it.
 */
const PLACES: readonly SamplePlace[] = [
  {
    kind: "anchorage",
    name: "West Bay",
    at: [-29.9955, 46.8285],
    description: "Sand off the beach, good holding. Open to the west: a swell comes in before the wind does.",
    author: "mara",
    photos: 2,
    reviews: [
      ["tom", 5, "Held through a squall. The beach is the best place to land."],
      ["ines", 4, "Busy in August, and rolly when the wind goes round."],
    ],
  },
  {
    kind: "harbour",
    name: "Hollin Haven",
    at: [-29.9815, 46.8322],
    description: "The island's harbour. Visitors lie alongside the outer pier.",
    facts: {
      services: ["water", "electricity", "showers", "toilets", "rubbish", "wifi"],
      port_of_entry: true,
      phone: "+44 1632 960210",
      website: "https://haven.example/",
    },
    photos: 1,
    reviews: [["mara", 4, "Helpful harbour master, who takes lines in any weather."]],
  },
  {
    kind: "mooring",
    name: "West Bay Moorings",
    at: [-29.9868, 46.8342],
    description: "Six yellow buoys north of the fairway. Pay at the harbour office.",
    author: "tom",
  },
  {
    kind: "restaurant",
    name: "The Net Loft",
    at: [-29.9752, 46.8316],
    description: "Fish from the quay next door.",
    facts: { open: "Every day from noon, April to October" },
    reviews: [["ines", 5, "Ask for whatever came in this morning."]],
  },
  {
    kind: "shop",
    name: "Haven Stores",
    at: [-29.9726, 46.8304],
    description: "Bread until ten, everything else until eight.",
    author: "ines",
  },
  {
    kind: "services",
    name: "Fuel Pier",
    at: [-29.9794, 46.8311],
    description: "Diesel and water by the hose.",
    facts: { services: ["fuel", "water", "gas"], open: "Weekdays from 8 to 17" },
  },
  {
    kind: "anchorage",
    name: "South Bay",
    at: [-29.8002, 46.7474],
    description: "Sand with patches of weed. Quiet in northerly winds.",
    author: "tom",
    photos: 1,
    reviews: [["mara", 4, "We were alone here for two nights."]],
  },
  {
    kind: "ashore",
    name: "Pell Lighthouse",
    at: [-29.797, 46.7606],
    description: "An hour's walk from South Bay. The keeper's garden is open.",
    author: "ines",
  },
  {
    kind: "caution",
    name: "Tar Rock",
    at: [-30.01, 46.8265],
    description: "Covers with the tide, in the mouth of West Bay. Keep to the fairway.",
    author: "mara",
  },
  {
    kind: "caution",
    name: "Nets at the Corrie",
    at: [-29.95, 46.76],
    description: "Fishing nets hang on the wreck. They foul anchors and propellers.",
    author: "tom",
  },
  {
    kind: "ashore",
    name: "The Seals",
    at: [-29.905, 46.9007],
    description: "Seals lie on the south side. Watch them from the boat.",
    author: "ines",
  },
  {
    kind: "anchorage",
    name: "North Landing",
    at: [-29.962, 46.8672],
    description: "A day stop under the cliff, stones on the bottom.",
    author: "mara",
    reviews: [["tom", 2, "The anchor dragged twice before it held."]],
  },
];

/**
 * Stores each place as a row, its first version, its photos and its reviews, all tied together by
 * one id made here. It has no check for places that are already there, so a second call would add
 * the whole list again under new ids; addSamples guards against that.
 */
export function addSamplePlaces(asked: Asked<null>, sailors: SampleSailors): void {
  const { db, nowMs } = asked;
  for (const [i, place] of PLACES.entries()) {
    const id = randomUUID();
    const { kind, name, description, photos = 0, reviews = [] } = place;
    const [lon, lat] = place.at;
    const author = place.author ? sailors[place.author] : null;
    // These go into the place's row and, as JSON, into its first version, so the two agree. Facts
    // and cell are kept in the row alone.
    const fields = { kind, name, lon, lat, description };
    // Ages are spread by index: the first place is 20 days old, the second 29, and the twelfth 20
    // + 9 * 11 = 119.
    const at = nowMs - (20 + 9 * i) * DAY_MS;
    const row = { ...fields, id, author, at, facts: JSON.stringify(place.facts ?? {}), cell: placeCellAt(lon, lat) };
    db.run(
      `INSERT INTO places (id, kind, name, lon, lat, cell, description, facts, source, author, status, at, rev)
      VALUES (:id, :kind, :name, :lon, :lat, :cell, :description, :facts, :source, :author, 'live', :at, 1)`,
      { ...row, source: author === null ? "quillomarn" : "sailor" },
    );
    // The row above starts at rev 1, and this is the version it refers to. It counts as settled at
    // the moment it was made, so it is live without waiting.
    db.run(
      `INSERT INTO place_versions (place, rev, at, settled_at, status, author, fields)
      VALUES (:id, 1, :at, :at, 'live', :author, :fields)`,
      { id, at, author, fields: JSON.stringify(fields) },
    );
    // Hollin Haven has no author, so its photo is credited to Mara. It has index 1, which gives
    // its photo seed 3, while the two of West Bay have 0 and 1.
    for (let n = 0; n < photos; n += 1) {
      addSamplePhoto(asked, { author: author ?? sailors.mara, kind: "place", place: id, seed: i * 3 + n });
    }
    for (const [n, [who, rating, body]] of reviews.entries()) {
      // Reviews of one place lie five days apart, the first in the list being the newest. West Bay
      // has them 3 and 8 days ago, well after the place itself was added 20 days ago.
      const reviewedMs = nowMs - (3 + 5 * n + i) * DAY_MS;
      // Keeps the year and month alone, such as "2024-08", counted in UTC.
      const visited = new Date(reviewedMs).toISOString().slice(0, 7);
      db.run(
        `INSERT INTO place_reviews (id, place, author, rating, body, visited, topics, at)
        VALUES (:review, :id, :who, :rating, :body, :visited, '[]', :reviewedMs)`,
        { review: randomUUID(), id, who: sailors[who], rating, body, visited, reviewedMs },
      );
    }
    // Comes last for each place, when its row, version, photos and reviews are all stored, so that
    // nothing is announced half done.
    placeChanged(asked, id);
  }
}
