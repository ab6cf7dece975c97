import { expect, test } from "vitest";
import type { AccountChanges } from "../../src/watch/crew/account/accountInbox.ts";
import type { WatchState } from "../../src/watch/watchState.ts";
import { onChangedRecords } from "./changedRecords.ts";

const change = (stream: string) => ({ family: "records", stream });

test("records are looked at again once the account's changes come by themselves, and for each change of theirs", () => {
  let tell: (state: Partial<WatchState>) => void = () => {};
  const heard: boolean[] = [];
  const core = {
    onWatchState: (hear: typeof tell) => {
      tell = hear;
      return () => {};
    },
  };
  onChangedRecords(core as Parameters<typeof onChangedRecords>[0], ["marks"], (isTold) => heard.push(isTold));
  const link = (generation: number, joined: boolean, ...frames: object[]): AccountChanges => ({
    ...{ account: joined || generation > 0 ? "ann" : "", joined, generation, frames },
  });
  const steps: readonly [AccountChanges, ...boolean[]][] = [
    // The core starts, learns who is signed in, and is joined to what changes.
    [link(0, false)],
    [link(1, false)],
    [link(2, true), false],
    [link(2, true, change("plans"))],
    [link(2, true, change("plans"), change("marks")), true],
    // The connection is lost, with a change that came just before, and is back.
    [link(3, false, change("marks")), true],
    [link(4, true), false],
    // Another core took over, and got as far.
    [link(0, false)],
    [link(4, true), false],
  ];
  for (const [inbox, ...expected] of steps) {
    tell({ inbox });
    tell({ inbox });
    expect(heard.splice(0)).toEqual(expected);
  }
});
