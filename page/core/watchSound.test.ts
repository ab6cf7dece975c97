/*
 * Runs a `WatchSound` against a hand-made core, audio and service bridge, with the core in the
 * page, in a service or on a phone. `made` keeps the listeners that the constructor registers, so
 * a test plays host, browser or main process by calling them. Calls to the audio, commands to the
 * core and calls over the bridge land in one list, in order. `take` empties it, so an expectation
 * sees only what came since the last one.
 */
import { expect, test, vi } from "vitest";
import type { PageCommand } from "../../src/watch/pageCommand.ts";
import type { CoreOutput } from "../../src/watch/watchState.ts";
import type { AlarmAudio } from "../platform/alarmAudio.ts";
import type { CorePlace, CoreStanding } from "./coreHandle.ts";
import type { ServiceBridge } from "./serviceBridge.ts";
import { WatchSound } from "./watchSound.ts";

const siren = { tone: "siren", level: 1, vibrate: [], priority: 4 } as const;
const notice = { kind: "notice", tone: "vessel", m: 900, words: "Ship ahead", lang: "en" };
/**
 * `more` is spread last and so overrides the silent defaults; the 1000 comes back as the last item
 * of the alarm rows.
 */
const output = (more: object) => ({ state: { lastMonotonicMs: 1000 }, sound: null, requests: [], ...more });

function made(where: CorePlace) {
  const played: unknown[] = [];
  const note =
    (name: string) =>
    (...given: unknown[]) =>
      void played.push([name, ...given]);
  let changed = () => {};
  const audio = {
    running: true,
    onStateChange: (hear: () => void) => {
      changed = hear;
    },
    playAlarm: (sound: { tone: string } | null, m: number) => played.push(["alarm", sound?.tone ?? null, m]),
    playNotice: note("notice"),
    playSample: note("sample"),
    silence: note("silence"),
  };
  // Hides the helper of the same name above: in here it is the listener given to `onHost`.
  let output: (out: CoreOutput) => void = () => {};
  let stands = (_standing: CoreStanding) => {};
  const core = {
    where,
    onStanding: (hear: typeof stands) => {
      stands = hear;
      return () => {};
    },
    // Commands go in as bare objects, the other calls as arrays, by which the chime test tells
    // them apart.
    command: (command: PageCommand) => played.push(command),
    onHost: (hear: typeof output) => {
      output = hear;
      return () => {};
    },
  };
  let fault = (_data: { on: boolean }) => {};
  const service = {
    call: async (method: string, args: unknown) => void played.push([method, args]),
    onEvent: (_name: string, hear: typeof fault) => {
      fault = hear;
    },
  };
  const sound = new WatchSound(
    core,
    audio as unknown as AlarmAudio,
    where === "service" ? (service as unknown as ServiceBridge) : undefined,
  );
  const take = () => played.splice(0);
  const setRunning = (on: boolean) => {
    // Set first, as `tellAudible` reads the flag when it is called.
    audio.running = on;
    changed();
  };
  const stand = (state: "running" | "starting" | "silent-tab") => stands({ state });
  const start = () => stand("running");
  return {
    setRunning,
    stand,
    start,
    sound,
    take,
    heard: (out: object) => output(out as CoreOutput),
    fault: (on: boolean) => fault({ on }),
  };
}

test("in a browser the page sounds alarms and notices", async () => {
  const { sound, take, heard } = made("page");
  heard(output({ sound: siren }));
  // No sound here still gives an alarm row, with null, while `speak` yields no notice and leaves
  // no row.
  heard(output({ requests: [notice, { kind: "speak" }] }));
  expect(take()).toEqual([
    ["alarm", "siren", 1000],
    ["alarm", null, 1000],
    ["notice", "vessel", { text: "Ship ahead", lang: "en" }],
  ]);
  expect([await sound.playSirenSample(0.5, 400), take()]).toEqual([true, [["sample", 0.5, 400]]]);
});

test("on a desktop it is silent until the main process cannot sound them", async () => {
  const { sound, take, heard, fault } = made("service");
  heard(output({ sound: siren, requests: [notice] }));
  expect([await sound.playSirenSample(0.5, 400), take()]).toEqual([true, [["alarm.sample", { level: 0.5, ms: 400 }]]]);
  // The output held back above is presented now, but only its alarm: the notice is not made up
  // for.
  fault(true);
  expect([sound.pageSounds, take()]).toEqual([true, [["alarm", "siren", 1000]]]);
  expect([await sound.playSirenSample(0.5, 400), take()]).toEqual([false, []]);
  fault(false);
  heard(output({ sound: siren }));
  expect([sound.pageSounds, take()]).toEqual([false, [["silence"]]]);
});

test("on a phone it sounds no alarm, and calls ring without a sound while it plays a siren to try", async () => {
  const { sound, take, heard } = made("phone");
  heard(output({ sound: siren, requests: [notice] }));
  expect(take()).toEqual([]);
  await sound.playSirenSample(0.5, 10);
  // Each try empties the list, so only the row that the 10 ms timer adds can end the wait.
  await vi.waitFor(() => expect(take().slice(-1)).toEqual([{ type: "sound.playback", priority: -1 }]));
});

test("each core that starts is told whether its siren can be heard, and when that changes", () => {
  const { setRunning, start, take } = made("page");
  setRunning(false);
  start();
  start();
  setRunning(true);
  setRunning(true);
  // The first false comes from `setRunning`, one more from each start, which forgets what was
  // told; the second true repeats the first and is dropped.
  expect(take()).toEqual([false, false, false, true].map((on) => ({ type: "anchor.audible", on })));
});

test("where a watch is set and no core runs that could say it, the page chimes once", () => {
  vi.stubGlobal("localStorage", { getItem: (key: string) => (key === "quillomarn:watching" ? "yes" : null) });
  const { stand, take } = made("page");
  // The first silent tab chimes; `starting` changes nothing, so the second stays mute; `running`
  // resets, and the last chimes again: two.
  for (const state of ["silent-tab", "starting", "silent-tab", "running", "silent-tab"] as const) stand(state);
  vi.unstubAllGlobals();
  const chimes = take().filter((given) => Array.isArray(given) && given[1] === "chime");
  expect(chimes).toHaveLength(2);
});
