// Puts a drawn photo where one of an account would stand.
import { randomUUID } from "node:crypto";
import type { Asked } from "../asked.ts";
import { drawnPhoto } from "./drawnPhoto.ts";

interface SamplePhoto {
  readonly author: string;
  readonly kind: string;
  readonly place?: string;
  readonly vessel?: string;
  readonly mmsi?: number;
  /** Each number gives another picture. */
  readonly seed: number;
}

/** Answers its id. */
export function addSamplePhoto({ db, files, nowMs }: Asked<null>, photo: SamplePhoto): string {
  const { author, kind, place = null, vessel = null, mmsi = null, seed } = photo;
  const id = randomUUID();
  for (const [size, bytes] of Object.entries(drawnPhoto(seed))) {
    files.put("social", `${id}/${size}.jpg`, { type: "image/jpeg", bytes }, author);
  }
  db.run(
    `INSERT INTO photos (id, kind, author, vessel, mmsi, place, is_done, at)
    VALUES (:id, :kind, :author, :vessel, :mmsi, :place, TRUE, :nowMs)`,
    { id, kind, author, vessel, mmsi, place, nowMs },
  );
  return id;
}
