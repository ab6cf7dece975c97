/*
 * Drives BoatProfiles through a backend whose calls stay open: each one appends a resolver to
 * answers, so a test picks when and in what order they are answered. This shows which reads are
 * shared, overtaken or failed. The last test checks the sorting by distance alone.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import { BackendError } from "../../backend/backendError.ts";
import { BoatProfiles, boatsNearestMiddle } from "./boatProfiles.ts";

function madeProfiles() {
  const answers: ((data: unknown) => void)[] = [];
  const heard: string[] = [];
  const profiles = new BoatProfiles({
    call: () =>
      new Promise((resolve) => {
        answers.push((data) =>
          resolve(data instanceof BackendError ? { data: null, problem: data } : { data, problem: null }),
        );
      }),
    fetchPhotos: () => {},
  });
  profiles.onChange((vessel) => heard.push(vessel));
  return { profiles, answers, heard };
}

test("two who ask get one read, and what was read stays when a later read fails", async () => {
  const { profiles, answers } = madeProfiles();
  const both = [profiles.read("v"), profiles.read("v")];
  expect([answers.length, profiles.state("v")]).toEqual([1, "reading"]);
  answers[0]?.({ name: " " });
  expect((await Promise.all(both)).map((profile) => profile?.name)).toEqual(["Boat", "Boat"]);
  const later = profiles.read("v");
  answers[1]?.(new BackendError("offline"));
  // The failed read itself gives null, but the kept profile stays, and state() looks there before
  // it looks at failures.
  expect([await later, profiles.state("v"), profiles.profile("v")?.name]).toEqual([null, "ok", "Boat"]);
});

test("an answer from before a change, or for the account before, counts no more", async () => {
  const { profiles, answers, heard } = madeProfiles();
  const old = profiles.read("v");
  const changed = profiles.changed("v");
  answers[1]?.({ name: "New" });
  await changed;
  // changed() replaced the first read in the map, so this late answer no longer counts: it gives
  // null and tells no listener.
  answers[0]?.({ name: "Old" });
  expect([await old, profiles.profile("v")?.name, heard]).toEqual([null, "New", ["v"]]);
  const left = profiles.read("w");
  profiles.forget();
  answers[2]?.({ name: "Hers" });
  expect([await left, profiles.profile("w"), heard]).toEqual([null, null, ["v"]]);
  // She can be asked for again.
  void profiles.read("w");
  expect(answers).toHaveLength(4);
});

test("boats nearest the middle of a view come first, also across the date line", () => {
  const at = (id: string, lon: number, lat = 0) => ({ id, lon, lat });
  // The view is 6 degrees wide around 180: near lies 0.1 from the middle, far 2. out is 353
  // degrees east of the west edge, and north is above latitude 2.
  const boats = [at("far", 178), at("near", -179.9), at("out", 170), at("north", 180, 3)];
  expect(boatsNearestMiddle([177, -2, -177, 2], boats).map(({ id }) => id)).toEqual(["near", "far"]);
});
