/*
 * Feeds one logged event through `keepCoreLog` for each place where a core can run, and reads back
 * what the alarm log kept in memory.
 */
import { expect, test } from "vitest";
import type { CoreOutput } from "../../src/watch/watchState.ts";
import { AlarmLog, usePageAlarmLog } from "../../storage/alarmLog/alarmLog.ts";
import { memoryRows } from "../../storage/alarmLog/alarmLogRows.ts";
import { keepCoreLog } from "./pageRecords.ts";

test.each(["page", "service", "phone"] as const)("the watch's log of a core in the %s", async (where) => {
  const log = new AlarmLog(undefined, memoryRows());
  usePageAlarmLog(log);
  // Stays an empty function if `keepCoreLog` never subscribes, as with a phone.
  let hear = (_output: CoreOutput) => {};
  const onHost = (heard: typeof hear) => {
    hear = heard;
    return () => {};
  };
  keepCoreLog({ where, onHost });
  const t = Date.now() - 60_000;
  hear({ log: [{ kind: "anchor-watch", type: "drag", t, distance: 41 }] } as unknown as CoreOutput);
  // `kind` and `t` become fields of the row, and what is left of the event goes into `data`.
  const row = { t, kind: "anchor-watch", source: "watch-core", data: { type: "drag", distance: 41 } };
  // A phone's host keeps it: twice would be wrong.
  expect(await log.entries()).toEqual(where === "phone" ? [] : [row]);
});
