/*
 * Drives `Updates` through a made facility and checks what it does and in which order. Checks,
 * downloads, offers, installs, log lines and the switching of the install at quit all go into the
 * one list `done`. The tests fire the facility's events through `tell` and settle the latest offer
 * through `answer`.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { UpdateFacility } from "./shell/desktopShell.ts";
import { Updates } from "./updates.ts";

let done: unknown[];
let busy: boolean;
let answer: (restart: boolean) => void;
let tell: Record<string, (value: never) => void>;
let updates: Updates;

beforeEach(() => {
  [done, busy, tell] = [[], false, {}];
  const facility: UpdateFacility = {
    check: async () => {
      done.push("check");
      throw new Error("no network");
    },
    download: async () => void done.push("download"),
    installAtQuit: (on) => done.push(on),
    quitAndInstall: () => done.push("install"),
    on: (event: string, handler: (value: never) => void) => {
      tell[event] = handler;
    },
  };
  updates = new Updates(facility, {
    busy: () => busy,
    log: (line) => done.push(line),
    offer: (version) => {
      done.push(`offer ${version}`);
      return new Promise((resolve) => {
        answer = resolve;
      });
    },
  });
});

test("an update is downloaded at once and waits for the watch to end", async () => {
  tell.available?.("2.0.0" as never);
  busy = true;
  tell.downloaded?.("2.0.0" as never);
  updates.check();
  // The check asked for after the download is not passed on, and while busy the install at quit
  // stays off.
  expect(done).toEqual([false, "download", false]);
  busy = false;
  updates.busyChanged();
  updates.busyChanged();
  // The second call switches the install on again but does not repeat a question that still
  // stands.
  expect(done.slice(3)).toEqual([true, "offer 2.0.0", true]);
  answer(false);
  // Lets the refusal be taken in; only then does the next change ask again.
  await Promise.resolve();
  await Promise.resolve();
  updates.busyChanged();
  expect(done.slice(6)).toEqual([true, "offer 2.0.0"]);
  // An alarm began while the question stood.
  busy = true;
  answer(true);
  await vi.waitFor(() => updates.busyChanged());
  expect(done).not.toContain("install");
  busy = false;
  updates.busyChanged();
  // By now `answer` belongs to a new offer, as the yes given during the alarm was not acted on.
  answer(true);
  await vi.waitFor(() => expect(done.at(-1)).toBe("install"));
});

test("a failed check is only logged", async () => {
  updates.check();
  await vi.waitFor(() => expect(done.slice(1)).toEqual(["check", "update check failed: no network"]));
});
