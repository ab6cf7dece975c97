/*
 * Wraps the class that two managers share, then calls the method on each with the same missing
 * tile; as the managers differ only in their id, so must the tiles that they retain.
 */
import type { Map as MapRenderer } from "maplibre-gl";
import { expect, test } from "vitest";
import { leaveOutCrowdedTiles } from "./crowdedTiles.ts";

type Tiles = Record<string, { readonly overscaledZ: number }>;

test("soundings of a view much closer are not shown in place of those still to come, other things are", () => {
  class Manager {
    readonly id: string;
    constructor(id: string) {
      this.id = id;
    }
    _retainLoadedChildren(retained: Tiles): Set<unknown> {
      Object.assign(retained, { near: { overscaledZ: 12 }, far: { overscaledZ: 14 } });
      return new Set();
    }
  }
  const [soundings, marks] = [new Manager("official-figure-src"), new Manager("feat-src")];
  leaveOutCrowdedTiles({ style: { tileManagers: { soundings, marks } } } as unknown as MapRenderer);
  const shownBy = (manager: Manager) => {
    const retained: Tiles = {};
    // The wrapper reads a second argument that the method above does not declare. With a tile
    // missing at 11 the limit is 11 + 1, so `near` at 12 stays and `far` at 14 goes.
    Reflect.apply(manager._retainLoadedChildren, manager, [retained, new Set([{ overscaledZ: 11 }])]);
    return Object.keys(retained);
  };
  expect([shownBy(soundings), shownBy(marks)]).toEqual([["near"], ["near", "far"]]);
});
