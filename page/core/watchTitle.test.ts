/*
 * Feeds `tellWatchTitle` armed sections through the listeners it registers on a hand-made core,
 * and checks the lines it sends back.
 */
import { expect, test } from "vitest";
import type { CoreInput } from "../../src/watch/input.ts";
import type { WatchState } from "../../src/watch/watchState.ts";
import type { CoreHandle } from "./coreHandle.ts";
import { tellWatchTitle } from "./watchTitle.ts";

test.each(["page", "service"])("a depth alarm alone is no anchor watch in the words of a core in the %s", (where) => {
  const told: unknown[] = [];
  let state = (_: WatchState) => {};
  let standing = (_: { readonly state: string }) => {};
  tellWatchTitle({
    where,
    input: ({ body }: CoreInput) => told.push(body),
    onWatchState: (hear: typeof state) => {
      state = hear;
    },
    onStanding: (hear: typeof standing) => {
      standing = hear;
    },
  } as unknown as CoreHandle);
  const armed = (anchor: boolean, sounder = true) => ({ armed: { anchor, grounding: false, sounder } }) as WatchState;
  // What a core says until it hears of another line.
  state(armed(false, false));
  // Emptied here, so the counts below start from zero.
  expect(told.splice(0)).toEqual([""]);
  // The second depth-only state words the same line and is not sent again.
  for (const anchor of [false, false, true]) state(armed(anchor));
  expect(told).toEqual(["Depth alarm on", "Anchor watch on"]);
  // Forgets the line told, so the same anchor line goes out a third time.
  standing({ state: "starting" });
  state(armed(true));
  expect(told).toHaveLength(3);
});
