/*
 * Runs a FollowedVessel against a made-up chart that knows only its eastern edge. Sailing puts the
 * ship at a new longitude and refreshes, and the number of fits tells whether the chart was moved
 * for her. The start is itself the first fit, so counts begin at 1.
 */
import { expect, it } from "vitest";
import { distanceM, type LatLon } from "../../../src/geo.ts";
import type { FollowModeName } from "../../model/followMode.ts";
import { FollowedVessel } from "./followedVessel.ts";

const BOAT: LatLon = { lat: 38, lon: 20 };

function madeFollowing() {
  const world = { ship: { lat: 38, lon: 20.1 } as LatLon | null, east: 0, fits: 0, roomM: 0 };
  const follow = {
    isTaken: true,
    mode: "north" as FollowModeName,
    placed: () => {
      follow.isTaken = false;
    },
    setMode: (mode: FollowModeName) => {
      follow.mode = mode;
    },
  };
  const followed = new FollowedVessel({
    follow,
    places: () => world.ship && [world.ship, BOAT],
    isInSight: ({ lon }) => lon <= world.east,
    showAll: (places) => {
      world.fits += 1;
      const east = Math.max(...places.map(({ lon }) => lon));
      world.east = east + 0.01;
      world.roomM = world.ship ? distanceM(world.ship, { ...world.ship, lon: east }) : 0;
    },
  });
  const sail = (lon: number) => {
    world.ship = { lat: 38, lon };
    followed.refresh();
    return world.fits;
  };
  followed.start(1);
  return { world, follow, followed, sail };
}

it("moves the chart only when the vessel has left it, and then with room around her", () => {
  const { sail, world } = madeFollowing();
  // Here 200 m are about 0.0023 degrees, and showAll adds 0.01: the start sets the edge near
  // 20.112. So 20.105 is in sight, 20.12 moves the edge to about 20.132, 20.125 is still inside
  // and 20.2 is not.
  expect([20.105, 20.12, 20.125, 20.2].map(sail)).toEqual([1, 2, 2, 3]);
  expect(world.roomM).toBeCloseTo(200, 0);
});

it.each([
  ["the user moved the chart", ({ follow }) => Object.assign(follow, { isTaken: true })],
  ["the chart follows the boat again", ({ follow }) => follow.setMode("north")],
  ["her card was left", ({ followed }) => followed.stop()],
  [
    "nobody heard her for a while",
    ({ world, followed }) => {
      world.ship = null;
      followed.refresh();
    },
  ],
] as readonly [string, (made: ReturnType<typeof madeFollowing>) => unknown][])(
  "leaves the chart alone after %s",
  (_, end) => {
    const made = madeFollowing();
    end(made);
    expect(made.sail(21)).toBe(1);
    // With the camera free again, a count that stays at 1 shows that she was dropped for good, not
    // just paused.
    Object.assign(made.follow, { isTaken: false, mode: "free" });
    expect(made.sail(22)).toBe(1);
  },
);
