/*
 * Plays a depth alarm through its life in seconds: arming, sounding, standing down, a Silence and
 * a restart. Before each test clear water at second 0 arms the episode and a touch at second 1
 * makes it sound, so most limits below count from there or from a later judgement. The judge and
 * standDown helpers first let time pass in small steps, while a direct call to the episode jumps
 * to its time. The helpers work on the shared episode and awakeM, so a test that replaces the
 * episode goes on with the new one.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { coerceDepth, DepthEpisode } from "./depthEpisode.ts";
import type { DepthJudgement } from "./depthJudgement.ts";

const NEVER = Number.POSITIVE_INFINITY;
const WALL = 1_700_000_000_000;
const at = (seconds: number) => ({ t: WALL + seconds * 1000, m: seconds * 1000 });

/**
 * Without a touch the judgement is clear. A bareSec of 0 means aground, and the default clearM of
 * NaN is not above 0, so the water counts as shallow only where a test gives a clearance.
 */
function judgement(seconds: number, touchSec: number, bareSec = NEVER, clearM = Number.NaN): DepthJudgement {
  return {
    clear: touchSec === NEVER,
    ashoreSec: bareSec,
    bareNow: bareSec <= 0,
    shallow: { shallow: clearM > 0, clearM, sigmaM: 0.4 },
    touch: { sec: touchSec, bareSec, horizonSec: 10, at: seconds * 1000, afloat: false },
  };
}

let episode: DepthEpisode;
let awakeM: number;
/** The core looks every few seconds. */
function wakeUntil(m: number): void {
  // A long gap between two looks counts as sleep and starts the sounding minute anew. These steps
  // of 5 s keep a jump in test time from being taken for one.
  for (awakeM += 5000; awakeM < m; awakeM += 5000) episode.advance(awakeM);
  awakeM = m;
}
const standDown = (m: number) => {
  wakeUntil(m);
  return episode.standDown(m);
};
const judge = (seconds: number, ...touch: [touchSec: number, bareSec?: number, clearM?: number]) => {
  wakeUntil(seconds * 1000);
  return episode.judge(at(seconds), judgement(seconds, ...touch));
};

/** Sounds from second 1 on. */
beforeEach(() => {
  episode = new DepthEpisode();
  awakeM = 0;
  judge(0, NEVER);
  judge(1, 8);
});

test("clear water arms it at once, and its start is told by the wall's clock", () => {
  const fresh = new DepthEpisode();
  expect(fresh.judge(at(0), judgement(0, 8))).toBe(false);
  expect([fresh.arm, fresh.sounding()]).toEqual(["pending", false]);
  expect([episode.sounding(), episode.since()]).toEqual([true, WALL + 1000]);
  expect(judge(2, NEVER)).toBe(true);
  expect([episode.arm, episode.sounding()]).toEqual(["armed", false]);
});

test("beside a shoal, where the water is never surely clear, a minute without a touch arms it", () => {
  const beside = (seconds: number, touchSec = NEVER) =>
    episode.judge(at(seconds), { ...judgement(seconds, touchSec), clear: false });
  episode.clear();
  // The touch at 59 ends the first free stretch. The next begins at 60, so 119 is one second short
  // and 120 arms.
  for (const [second, touchSec] of [[0], [59, 3], [60], [119]] as const) beside(second, touchSec);
  expect(episode.arm).toBe("pending");
  beside(120);
  expect(episode.arm).toBe("armed");
  beside(121, 5);
  expect(episode.sounding()).toBe(true);
});

test.each([[15], [59], [600]])("aground it sounds its whole minute after a device that slept %i s under it", (napS) => {
  judge(2, 0, 0);
  // Moving awakeM along skips the steps, so the episode sees one long gap. Aground since 2, it
  // would otherwise stand down at 62 whatever the nap; instead its minute runs from 2 + napS.
  awakeM += napS * 1000;
  judge(2 + napS, 0, 0);
  expect([61_999, 62_000].map((m) => standDown(m + napS * 1000))).toEqual([false, true]);
});

test("aground it stands down after a minute, and needs clear water again", () => {
  judge(2, 0, 0);
  // The bare keel is free for a moment, which ends the first time aground. The minute therefore
  // runs from 31 to 91, not from 2.
  judge(30, 0, 5);
  judge(31, 0, 0);
  expect(episode.remaining(81_000)).toBe(10_000);
  expect([standDown(90_999), standDown(91_000)]).toEqual([false, true]);
  expect([episode.arm, episode.stoodDown()]).toEqual(["pending", true]);
  judge(92, 3);
  expect(episode.sounding()).toBe(false);
});

test("without news it is held for a minute from its last judgement", () => {
  expect(episode.judge(at(5), null, true)).toBe(true);
  expect(episode.view(5000)).toMatchObject({ alarm: true, held: true, afloatNow: true, shownSec: 4 });
  // The touch was 8 s away at second 1, so 4 s are left at second 5 and no count at 12. The alarm
  // itself goes on until 61, a minute after that judgement.
  expect(episode.view(12_000).shownSec).toBeNull();
  expect(standDown(60_999)).toBe(false);
  expect(standDown(61_000)).toBe(true);
});

test.each([
  ["aground", 0],
  ["without news", undefined],
  ["over merely shallow water", NEVER],
])("%s it sounds until it could be heard for a minute", (_, bareSec) => {
  const goOn = (seconds: number) => {
    wakeUntil(seconds * 1000);
    if (bareSec === undefined) episode.judge(at(seconds), null, true);
    else judge(seconds, 0, bareSec, bareSec === 0 ? Number.NaN : 1);
    return episode.sounding();
  };
  goOn(2);
  // While nobody can hear it, each minute that runs out begins again. Being heard from 901 on
  // starts a last one, which ends at 961, between the two final looks.
  episode.setAudible(3000, false);
  for (let second = 10; second <= 900; second += 10) expect(goOn(second)).toBe(true);
  episode.setAudible(901_000, true);
  expect([901, 955, 965].map(goOn)).toEqual([true, true, false]);
});

test("lost from sight, only a running alarm is held", () => {
  episode.loseSight();
  expect([episode.arm, episode.held]).toEqual(["episode", true]);
  // Clear water turns the alarm into an armed one. Losing sight then forgets even that, and arming
  // has to be earned again.
  judge(2, NEVER);
  episode.loseSight();
  expect(episode.arm).toBe("pending");
});

test("a Silence holds two minutes, then clear water must come first", () => {
  episode.mute(at(10));
  expect(episode.view(10_500)).toMatchObject({ muted: true, alarm: false, lockRemainingSec: 120 });
  // The Silence ends at 130, yet the next change is due in one second, because the seconds left
  // are shown.
  expect(episode.remaining(10_500)).toBe(1000);
  judge(129, 0);
  expect(episode.arm).toBe("locked");
  judge(130, 0);
  expect([episode.arm, episode.sounding()]).toEqual(["pending", false]);
  episode.mute(at(131));
  expect(episode.arm).toBe("pending");
});

test("whoever leaves a silenced shoal over deep water is told of the next one, though the Silence ends on it", () => {
  judge(2, 0, 0);
  episode.mute(at(3));
  // Clear water during the Silence makes going aground news again. At 122 the lock still holds for
  // a second; at 124 it is over, and the touch of the bare keel alarms without arming first.
  judge(60, NEVER);
  judge(122, 0, 0);
  expect(episode.sounding()).toBe(false);
  judge(124, 0, 0);
  expect(episode.sounding()).toBe(true);
});

test("after a Silence of shallow water going aground is told, once", () => {
  judge(2, 0, NEVER, 0.9);
  // At this moment the bare keel was not expected to touch, so going aground stays owed beyond the
  // Silence, the loss of sight and the restart. The second Silence, at 6001, comes while aground
  // and leaves nothing owed.
  episode.mute(at(3));
  judge(100, 0, 0);
  expect(episode.sounding()).toBe(false);
  judge(130, 0, NEVER, 0.3);
  // The boat's position may be lost for a while meanwhile, and the process begin anew.
  episode.loseSight();
  const next = new DepthEpisode();
  next.restore(coerceDepth(JSON.parse(JSON.stringify(episode.snapshot()))), 200_000);
  const aground = (seconds: number) => next.judge(at(seconds), judgement(seconds, 0, 0));
  aground(6000);
  expect(next.sounding()).toBe(true);
  next.mute(at(6001));
  for (const seconds of [6121, 6122, 9000]) aground(seconds);
  expect(next.arm).toBe("pending");
});

describe("merely shallow water", () => {
  test("seen for a minute, it arms a new alarm for going aground, and not for itself", () => {
    episode.clear();
    // Aground from the start is no news, and neither is a keel that touches now and then.
    for (const [second, bareSec] of [
      [0, 0],
      [1, NEVER],
      [60, 0],
      [61, NEVER],
      [120, NEVER],
    ] as const) {
      judge(second, 0, bareSec);
    }
    // The bare keel was free from 1 to 60 and again from 61 to 120, each time 59 s, so grounding
    // is not owed yet.
    judge(120, 0, 0);
    expect(episode.arm).toBe("pending");
    // From 121 to 181 is the full minute. It makes grounding owed, but a touch of shallow water
    // alone still raises no alarm.
    for (const second of [121, 181]) judge(second, 0);
    expect(episode.arm).toBe("pending");
    judge(182, 0, 0);
    expect(episode.sounding()).toBe(true);
  });

  test("going aground is told after an alarm that ended without news", () => {
    judge(2, 0, NEVER, 0.7);
    episode.judge(at(5), null);
    expect(standDown(62_000)).toBe(true);
    judge(600, 0, 0);
    expect(episode.sounding()).toBe(true);
  });

  test("sounds a minute at a time, again only for clearly less water", () => {
    judge(2, 0, NEVER, 1);
    // The minute counts from the alarm's start at second 1, not from the shallow water at 2: it is
    // due at 61.
    expect(episode.remaining(2000)).toBe(59_000);
    judge(60, 0, NEVER, 1.2);
    expect(episode.sounding()).toBe(true);
    judge(61, 0, NEVER, 1.2);
    // Falling quiet here leaves the arm at episode, so less water can sound again without clear
    // water in between: 0.6 m is not enough, 0.4 m is.
    expect([episode.sounding(), episode.stoodDown(), episode.arm]).toEqual([false, true, "episode"]);
    judge(63, 0, NEVER, 0.6);
    expect(episode.sounding()).toBe(false);
    judge(64, 0, NEVER, 0.4);
    expect(episode.sounding()).toBe(true);
  });

  test("sounds on once the bare keel is to touch", () => {
    judge(2, 0, NEVER, 1);
    judge(62, 0, NEVER, 1);
    // Now the bare keel has a touch ahead and is not aground yet. With judgements still coming no
    // limit runs, so it still sounds at 150.
    judge(63, 0, 6);
    judge(150, 0, 6);
    expect(episode.sounding()).toBe(true);
  });
});

describe("after a restart", () => {
  const restart = (seconds: number) => {
    const next = new DepthEpisode();
    next.restore(coerceDepth(JSON.parse(JSON.stringify(episode.snapshot()))), seconds * 1000);
    return next;
  };

  test("an alarm sounds on, as one without news", () => {
    judge(2, 0, NEVER, 1);
    const next = restart(10);
    expect(next.view(10_000)).toMatchObject({ alarm: true, held: true, touchSec: 0, bareTouchSec: null });
    // The infinite bareSec becomes null in the text and infinite again on reading, so held is the
    // one difference.
    expect(next.snapshot()).toEqual({ ...episode.snapshot(), held: true });
    episode = next;
    expect(standDown(62_000)).toBe(true);
  });

  test("on another boot a Silence lasts as long as the wall's clock leaves it", () => {
    episode.mute(at(10));
    for (const [wall, left] of [
      [80, 50],
      [300, 0],
    ] as const) {
      // The new boot's clock reads 3 s, which says nothing about the old lock at 130 s. The wall's
      // clock does: 130 less 80 leaves 50 s, and at 300 it is long over.
      const next = restart(3);
      next.rebase(3000, at(wall).t);
      expect(next.view(3000).lockRemainingSec).toBe(left);
    }
  });

  test("a record that is no episode is dropped, and odd values in one are harmless", () => {
    for (const value of [null, "episode", { arm: "sounding" }, {}]) expect(coerceDepth(value)).toBeNull();
    // A shallow flag without a clearance is not believed, and a burst of an unknown kind becomes
    // null.
    const odd = coerceDepth({
      arm: "episode",
      touch: { sec: null, at: 5 },
      burst: { kind: "loud" },
      shallow: { shallow: true },
    });
    expect(odd).toMatchObject({ touch: { sec: NEVER, bareSec: NEVER }, burst: null, shallow: { shallow: false } });
  });
});
