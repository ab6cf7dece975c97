// What a new backend begins with: sailors with their boats, and what they told and wrote.
import { randomBytes } from "node:crypto";
import type { BackendServer } from "../server.ts";
import { addSampleBoats, moveSampleBoats } from "./sampleFleet.ts";
import { addSamplePhoto } from "./samplePhoto.ts";
import { addSamplePlaces } from "./samplePlaces.ts";
import { addSamplePosts } from "./samplePosts.ts";
import { SAILORS, type SampleSailors } from "./sampleSailors.ts";
import { addSampleTrips } from "./sampleTrips.ts";

const MOVE_EVERY_MS = 10_000;

/** Once for each database. */
export async function addSamples(backend: BackendServer): Promise<void> {
  // A single place is enough to skip everything, sailors and boats included.
  if (backend.db.get("SELECT 1 FROM places")) return;
  // Pairs of a sailor's key and the account id made for it. The accounts are made before the work
  // below because making them has to be awaited, and that work runs without waiting.
  const ids: [string, string][] = [];
  for (const [key, { name }] of Object.entries(SAILORS)) {
    // Nobody signs in to them.
    ids.push([key, await backend.accounts.ensure(`${key}@sample.example`, randomBytes(24).toString("hex"), name)]);
  }
  const sailors = Object.fromEntries(ids) as SampleSailors;
  backend.perform((asked) => {
    for (const [i, key] of (["mara", "tom", "ines"] as const).entries()) {
      asked.db.run("UPDATE profiles SET bio = :about, contributor_since = :since WHERE id = :id", {
        ...{ id: sailors[key], about: SAILORS[key].about, since: new Date(asked.nowMs).toISOString() },
      });
      // Mara alone gets a portrait, with seed 40 since her index is 0. The other two show how an
      // account without one looks.
      if (key === "mara") addSamplePhoto(asked, { author: sailors[key], kind: "person", seed: 40 + i });
    }
    addSamplePlaces(asked, sailors);
    addSampleBoats(asked, sailors);
    addSamplePosts(asked, sailors);
    addSampleTrips(asked, sailors);
  });
}

/** The sample boats sail until the answer is called. */
export function runSampleFleet(backend: BackendServer): () => void {
  // Moves the boats once right away, as the timer first fires after ten seconds.
  backend.perform(moveSampleBoats);
  // The timer alone does not keep the process running, thanks to unref.
  const timer = setInterval(() => backend.perform(moveSampleBoats), MOVE_EVERY_MS).unref();
  return () => clearInterval(timer);
}
