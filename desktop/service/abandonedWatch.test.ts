/*
 * Checks startAgain with a program that does not exist: it must chime through the system's player,
 * and call `relieved` only once another instance holds the lock of the data directory.
 */
import { chmodSync, existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { LOST_CHIME_EVERY_MS } from "../../src/coreHost/lostWatch.ts";
import { madeFolder } from "../../test/made/madeFolder.ts";
import { lockInstance } from "../shell/system/instanceLock.ts";
import { startAgain } from "./abandonedWatch.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

test("an application that cannot be started again is told by a chime, until somebody starts it by hand", async () => {
  const dataDir = madeFolder();
  const played = join(dataDir, "played");
  // Stands in for the system's player: it is found first on the PATH and leaves its first argument
  // in a file, which proves that it ran.
  writeFileSync(join(dataDir, "paplay"), `#!/bin/sh\necho "$1" > ${played}\n`);
  chmodSync(join(dataDir, "paplay"), 0o755);
  vi.stubEnv("PATH", `${dataDir}:${process.env.PATH}`);
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const relieved = vi.fn();
  startAgain({ command: [join(dataDir, "gone")], dataDir }, { watching: true, anchor: true }, relieved);
  // Its error comes first.
  await new Promise(setImmediate);
  vi.advanceTimersByTime(10_000);
  // Only the timeouts are faked, so setImmediate still lets real processes and files make
  // progress.
  while (!existsSync(played)) await new Promise(setImmediate);
  expect(relieved).not.toHaveBeenCalled();
  await lockInstance(dataDir, () => {});
  vi.advanceTimersByTime(LOST_CHIME_EVERY_MS);
  while (relieved.mock.calls.length === 0) await new Promise(setImmediate);
});
