/*
 * Runs TrackFollow against a mirror with its store and checks which tracks stay listed when the
 * crew's open track changes. Each `follow` is awaited before the list is read, since the store has
 * the change only then. The time is passed in, so that a track's age decides whether it is deleted
 * or only ended.
 */
import "../../../test/made/madeDatabases.ts";
import { expect, test } from "vitest";
import { openTrackDatabase } from "../../../storage/tracks/trackDatabase.ts";
import { TrackMirror } from "../../../storage/tracks/trackMirror.ts";
import { TrackStore } from "../../../storage/tracks/trackStore.ts";
import { type FollowedTrack, TrackFollow } from "./trackFollow.ts";

const START = 1_767_225_600_000;
const MINUTE = 60_000;

const opened = (id: string, start: number, crew = "crew", vessel = "skerry") =>
  ({
    ...{ crew, vessel, start: null, list: [] },
    cell: { v: { id, start, by: "ann", vessel }, at: [start, 0, "ann"] },
  }) as unknown as FollowedTrack;
/**
 * An end of null means that the track is still open.
 */
const listedBy = (mirror: TrackMirror) =>
  mirror.metas.filter(({ deleted }) => !deleted).map(({ id, end }) => [id, end]);

test("of the tracks that several devices began at once one is listed, and one that the crew lost later stays", async () => {
  const mirror = new TrackMirror(new TrackStore());
  const follow = new TrackFollow(mirror);
  const listed = () => listedBy(mirror);

  await follow.follow(opened("own", START), START);
  // At this moment `own` is 200 ms old and not in the crew's list, so it counts as replaced and is
  // deleted, not just ended.
  await follow.follow(opened("theirs", START + 100), START + 200);
  expect(listed()).toEqual([["theirs", null]]);
  const later = START + 10 * MINUTE;
  // After ten minutes `theirs` is too old to count as replaced: it gets an end and stays.
  await follow.follow(opened("next", later), later);
  expect(listed()).toEqual([
    ["next", null],
    ["theirs", later],
  ]);
  // Of another crew nothing is known: what was sailed with the last one stays.
  await follow.follow(opened("new crew", later + MINUTE, "other"), later + MINUTE);
  expect(listed()).toContainEqual(["next", later + MINUTE]);
});

test("a boat that gets another id in the moment when a track began has one track, not two", async () => {
  const mirror = new TrackMirror(new TrackStore(openTrackDatabase("renamed")));
  const follow = new TrackFollow(mirror);
  await follow.follow(opened("first", START), START);
  // Her id, and the track that goes by it, come one after the other.
  await follow.follow({ ...opened("first", START), vessel: "renamed" }, START + 100);
  // `first` still bears the old vessel and is no longer the open track, so it is closed and, being
  // short, deleted.
  await follow.follow(opened("second", START + 200, "crew", "renamed"), START + 200);
  expect(listedBy(mirror)).toEqual([["second", null]]);
});
