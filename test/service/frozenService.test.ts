// The built background service stops answering, or ends again and again, while a watch is set: the main process sounds.
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { WatchPresenter } from "../../desktop/watchPresenter.ts";
import { GUARDS } from "../../src/watch/host/guardTimings.ts";
import { DEADMAN } from "../../src/watch/present/deadman.ts";
import { builtScript } from "../made/builtScript.ts";
import { madeFolder } from "../made/madeFolder.ts";
import { RunningService, until } from "./runningService.ts";

const ANCHOR = { lat: 50.1512, lon: -5.0584 };
/** What a frozen service gets of real time, for each poll of the guard, to prove that it says nothing. */
const LISTEN_MS = 10;

const folder = madeFolder();
let script = "";
let service: RunningService;
let now = 0;
let sounded: string[];
let notes: string[];
let ended: number[];
let watch: WatchPresenter;

beforeAll(async () => {
  script = await builtScript("service");
}, 60_000);
beforeEach(() => {
  service = new RunningService(script, folder);
  [now, sounded, notes, ended] = [0, [], [], []];
  watch = new WatchPresenter({
    shell: {
      notify: ({ title }) => {
        notes.push(title);
        return null;
      },
      blockSleep: () => () => {},
    },
    player: { present: (sound) => sound && sounded.push(`${sound.tone} ${now / 1000} s`), stop: () => {} },
    hindrances: { watch: () => {}, systemDoes: () => {} },
    window: () => undefined,
    silenceCore: () => {},
    endService: () => ended.push(now),
    busyChanged: () => {},
    log: () => {},
    now: () => now,
  });
});
afterEach(() => service.crash());

/** Passes on what the service said meanwhile, as the main process does. Answers whether there was anything. */
function listen(): boolean {
  const messages = service.toMain.splice(0);
  for (const message of messages) {
    if (message.type === "guard") watch.heardFromCore(message.frame);
    else if (message.type === "status") watch.setWatch(message);
  }
  return messages.some(({ type }) => type === "guard");
}

const isSet = () => service.state?.armed?.anchor === true;

test("a service that is frozen for two minutes with a watch set sounds the prepared chime", async () => {
  /** Two minutes and a little more on the main process's clock, in which the boat goes on telling the service. */
  const passTwoMinutes = async (hears: () => Promise<unknown>) => {
    for (const end = now + GUARDS.deadMs + GUARDS.pollMs; now < end; ) {
      now += GUARDS.pollMs;
      service.command("speech.configure", { draftM: 1 + (now % 7) / 10 });
      await hears();
      watch.pollCoreGuard();
    }
  };

  await until(() => service.state !== undefined, "the start");
  service.command("anchor.drop", { ...ANCHOR, radius: 30 });
  await until(isSet, "the watch");
  await passTwoMinutes(() => until(listen, "an answer"));
  expect(sounded).toEqual([]);

  service.freeze();
  // What was under way when it froze still arrives.
  await sleep(100);
  listen();
  const frozenAt = now;
  await passTwoMinutes(async () => {
    await sleep(LISTEN_MS);
    expect(listen()).toBe(false);
  });
  expect(sounded).toEqual([`chime ${(frozenAt + GUARDS.deadMs) / 1000} s`]);
  expect(notes).toEqual([DEADMAN.alarm.title]);
  // It is ended long before that. This one was left as it was.
  expect((ended[0] ?? 0) - frozenAt).toBeLessThanOrEqual(60_000 + GUARDS.pollMs);

  service.thaw();
  await until(listen, "its word after the thaw");
  expect(watch.isArmed).toBe(true);
  expect(watch.isAlarming).toBe(false);
});

test("a service that is killed twenty seconds after each start is told of every two minutes", {
  timeout: 120_000,
}, async () => {
  await until(() => service.state !== undefined, "the start");
  service.command("anchor.drop", { ...ANCHOR, radius: 30 });
  await until(isSet, "the watch");
  listen();
  while (now < 250_000) {
    await service.crash();
    service = new RunningService(script, folder);
    watch.serviceReplaced();
    await until(isSet, "the watch in the next service");
    for (const end = now + 20_000; now < end; now += GUARDS.pollMs) {
      listen();
      watch.pollCoreGuard();
    }
  }
  expect(sounded).toEqual(["chime 120 s", "chime 240 s"]);
});
