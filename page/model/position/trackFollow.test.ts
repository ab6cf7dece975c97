import "fake-indexeddb/auto";
import { expect, test } from "vitest";
import { TrackMirror } from "../../../storage/tracks/trackMirror.ts";
import { TrackStore } from "../../../storage/tracks/trackStore.ts";
import { type FollowedTrack, TrackFollow } from "./trackFollow.ts";

const START = 1_767_225_600_000;
const MINUTE = 60_000;

test("of the tracks that several devices began at once one is listed, and one that the crew lost later stays", async () => {
  const mirror = new TrackMirror(new TrackStore());
  const follow = new TrackFollow(mirror);
  const opened = (id: string, start: number, crew = "crew") =>
    ({
      ...{ crew, vessel: "skerry", start: null, list: [] },
      cell: { v: { id, start, by: "ann", vessel: "skerry" }, at: [start, 0, "ann"] },
    }) as unknown as FollowedTrack;
  const listed = () => mirror.metas.filter(({ deleted }) => !deleted).map(({ id, end }) => [id, end]);

  await follow.follow(opened("own", START), START);
  await follow.follow(opened("theirs", START + 100), START + 200);
  expect(listed()).toEqual([["theirs", null]]);
  const later = START + 10 * MINUTE;
  await follow.follow(opened("next", later), later);
  expect(listed()).toEqual([
    ["next", null],
    ["theirs", later],
  ]);
  // Of another crew nothing is known: what was sailed with the last one stays.
  await follow.follow(opened("new crew", later + MINUTE, "other"), later + MINUTE);
  expect(listed()).toContainEqual(["next", later + MINUTE]);
});
