/*
 * Drives AlarmPlayer on a fake clock with made processes, while its tone files are really written
 * to a folder of the test's own. Each started program goes into `started`, and each fault,
 * fallback and beep into `told`, in the order they happen. Nothing ends by itself: a test moves
 * the clock and then emits the exit, and the time between start and exit is what the player takes
 * for the time played.
 */
import type { ChildProcess } from "node:child_process";
import { EventEmitter } from "node:events";
import { existsSync, rmSync } from "node:fs";
import { basename } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { TimedSound } from "../src/coreHost/hostMessages.ts";
import { madeFolder } from "../test/made/madeFolder.ts";
import { AlarmPlayer } from "./alarmPlayer.ts";

/**
 * Killing only leaves a mark and emits no exit, so a test can send the exit later and see that the
 * player ignores a process it has let go.
 */
class MadeProcess extends EventEmitter {
  killed = false;
  kill(): boolean {
    this.killed = true;
    return true;
  }
}

let dir: string;
/** All that was started, by its tone file's key or its spoken text. */
let started: [what: string, process: MadeProcess][];
/**
 * Holds a fault as its text, the fallback as true or false, and "beep" for the bell. A first
 * failure therefore adds three entries, a repeated one only "beep".
 */
let told: unknown[];
let hasPlayer: boolean;
/** Why nobody hears what plays. */
let unheard: string | null;
let player: AlarmPlayer;

beforeEach(() => {
  vi.useFakeTimers();
  dir = madeFolder();
  started = [];
  told = [];
  hasPlayer = true;
  unheard = null;
  player = new AlarmPlayer({
    dir,
    // Read at every try, so a test can take the player away or bring it back midway.
    command: (file) => (hasPlayer ? ["play", file] : undefined),
    say: (text) => ["say", text],
    fault: (why) => told.push(why),
    fallback: (on) => told.push(on),
    beep: () => told.push("beep"),
    open: async () => unheard,
    now: () => Date.now(),
    spawn: ([program, what = ""]) => {
      const process = new MadeProcess();
      // The tone must be on disk by the time its player starts.
      if (program === "play") expect(existsSync(what)).toBe(true);
      // The file alarm-weather-55-0.wav becomes "weather-55-0": tone, level in percent, urgency.
      // Spoken text keeps quotes, which tells it from a tone.
      started.push([program === "play" ? basename(what, ".wav").replace("alarm-", "") : `"${what}"`, process]);
      return process as unknown as ChildProcess;
    },
  });
});

afterEach(() => {
  // Comes before the real timers return, so that the player clears its fake timers with the fake
  // clearTimeout.
  player.stop();
  vi.useRealTimers();
});

const sound = (fields: Partial<TimedSound>): TimedSound => ({
  tone: "weather",
  level: 1,
  vibrate: [],
  priority: 4,
  outM: Date.now(),
  ...fields,
});
const names = () => started.map(([what]) => what);
const last = () => started.at(-1)?.[1] ?? new MadeProcess();
/** The last program ends after a whole pass of the weather's tone. */
const plays = () => {
  // A pass of the weather tone lasts 1816 ms. The player accepts an exit with code 0 from three
  // quarters of that on, and gives up 3000 ms after it, at 4816 ms.
  vi.advanceTimersByTime(1816);
  ends();
};
const ends = (code: number | null = 0, signal: string | null = null) => last().emit("exit", code, signal);
const speech = (id: string) => ({ id, text: `word ${id}`, lang: "en", maxMs: 3000 });

test("a tone goes on pass after pass, and starts afresh only at another level", () => {
  player.present(sound({}));
  plays();
  // The same tone at the same level leaves the running pass alone, so only two starts are
  // recorded, not three.
  player.present(sound({}));
  expect(names()).toEqual(["weather-100-0", "weather-100-0"]);
  const second = last();
  player.present(sound({ level: 0.55 }));
  expect(second.killed).toBe(true);
  // The end of the one that was replaced changes nothing.
  second.emit("exit", 0, null);
  expect(names().slice(2)).toEqual(["weather-55-0"]);
  player.present(null);
  expect(last().killed).toBe(true);
});

test("a chime plays out, and plays again when it is presented again", () => {
  const chime = sound({ tone: "chime", once: true });
  player.present(chime);
  // A one-shot under way is not killed when the wish for it ends; it is only marked as the last.
  player.present(null);
  expect(last().killed).toBe(false);
  player.present(chime);
  // A chime is padded with silence to at least 1500 ms, so an end after 1600 ms counts as played
  // and nothing is told.
  vi.advanceTimersByTime(1600);
  ends();
  expect([names(), told]).toEqual([["chime-100-0", "chime-100-0"], []]);
});

test("a chime that could not be played is not tried for ever, whenever it is no longer wanted", () => {
  const chime = sound({ tone: "chime", once: true });
  const beeps = () => told.filter((what) => what === "beep").length;
  player.present(chime);
  ends(1);
  // A retry is waiting at this moment. Ending the wish must cancel it, or the hour that follows
  // would bring more beeps.
  player.present(null);
  vi.advanceTimersByTime(3_600_000);
  expect(beeps()).toBe(1);
  player.present(chime);
  // Now the wish ends while the chime still plays. Its failure afterwards gives one more beep but
  // sets no retry.
  player.present(null);
  ends(1);
  vi.advanceTimersByTime(3_600_000);
  expect([beeps(), names().length, told.at(-1)]).toEqual([2, 2, "beep"]);
});

test("aground without a sound device is told: its program ends as if all were well", () => {
  player.present(sound({ tone: "depth", urgency: 1 }));
  // Short beeps are repeated until a pass lasts at least 1500 ms. An exit before three quarters of
  // the pass, here 1125 ms or later, means that nothing was played, even with code 0.
  vi.advanceTimersByTime(700);
  ends();
  expect(told).toEqual(["the audio player ended before it could play the alarm", true, "beep"]);
  // The first second brings the retry; the 1800 ms after it are enough for a played pass, which
  // takes the fallback back.
  vi.advanceTimersByTime(1000);
  vi.advanceTimersByTime(1800);
  ends();
  expect(told.at(-1)).toBe(false);
});

test("a siren that plays to nobody is told, and the window sounds it until a loudspeaker is back", async () => {
  unheard = "no loudspeaker is connected";
  player.present(sound({}));
  // open() answers through a promise, so the reason reaches the player only after pending
  // callbacks have run. It is looked at when the pass ends.
  await vi.advanceTimersByTimeAsync(0);
  plays();
  expect(told).toEqual([unheard, true, "beep"]);
  unheard = null;
  await vi.advanceTimersByTimeAsync(1000);
  plays();
  expect([names().length, told.at(-1)]).toEqual([3, false]);
});

test("the depth beeper quickens between two words of the core", () => {
  const touches = [{ sec: 10, horizonSec: 10, at: Date.now() }];
  player.present(sound({ tone: "depth", touches }));
  // Urgency is worked out anew for each pass, without another present(). After 2130 ms of the 10 s
  // horizon it is 0.213, rounded to fiftieths 0.22; after 5630 ms it is 0.563, which gives 0.56.
  vi.advanceTimersByTime(2130);
  ends();
  vi.advanceTimersByTime(3500);
  // SIGTERM is not among the signals taken for a crash, so this pass counts as played.
  ends(null, "SIGTERM");
  expect(names()).toEqual(["depth-100-0", "depth-100-0.22", "depth-100-0.56"]);
});

test("new words come before the tone, once, and hold it back no longer than they may", () => {
  player.present(sound({ speech: speech("a") }));
  expect(names()).toEqual(['"word a"']);
  ends();
  // Words are known by their id: "a" again changes nothing, while "b" stops the tone and is spoken
  // first.
  player.present(sound({ speech: speech("a") }));
  player.present(sound({ speech: speech("b") }));
  expect(names().slice(1)).toEqual(["weather-100-0", '"word b"']);
  const speaking = last();
  // The words never end by themselves here; their maxMs of 3000 kills them and lets the tone go
  // on.
  vi.advanceTimersByTime(3000);
  expect(speaking.killed).toBe(true);
  expect(names().slice(3)).toEqual(["weather-100-0"]);
});

test("the siren's words are said within each pass, and cut off", () => {
  player.present(sound({ tone: "siren", cycle: { words: "Drag drag", lang: "en" } }));
  vi.advanceTimersByTime(3000);
  expect(names()).toEqual(["cycle-siren", '"Drag drag"']);
  const said = last();
  vi.advanceTimersByTime(2500);
  expect(said.killed).toBe(true);
  // The pass is the first process, as last() is the words by now. Cutting the words off has not
  // ended it; only its own exit starts the next pass.
  started[0]?.[1].emit("exit", 0, null);
  expect(names().slice(2)).toEqual(["cycle-siren"]);
});

test("without a player the bell rings at each try until one is there", () => {
  hasPlayer = false;
  player.present(sound({}));
  expect(told).toEqual(["no audio player found", true, "beep"]);
  // The wait doubles from one second and stays at eight. One millisecond before it is over nothing
  // has been added, then the try adds a single beep.
  for (const [i, waitMs] of [1000, 2000, 4000, 8000, 8000].entries()) {
    vi.advanceTimersByTime(waitMs - 1);
    expect(told.length).toBe(3 + i);
    vi.advanceTimersByTime(1);
  }
  hasPlayer = true;
  vi.advanceTimersByTime(8000);
  told = [];
  plays();
  expect(told).toEqual([false]);
});

// Each row is a reason and the event that leads to it; all must be told alike and lead to one
// retry.
test.each<[string, () => void]>([
  ["the audio player exited with 1", () => ends(1)],
  ["the audio player exited with -1", () => last().emit("error", new Error("ENOENT"))],
  ["the audio player ended before it could play the alarm", () => ends()],
  ["the audio player exited with SIGSEGV", () => ends(null, "SIGSEGV")],
  ["the audio player did not finish in 4816 ms", () => vi.advanceTimersByTime(4816)],
])("%s: told, and tried again", (why, happens) => {
  player.present(sound({}));
  const first = last();
  happens();
  expect(told).toEqual([why, true, "beep"]);
  // A late exit of the process that already failed must not count as a second failure.
  first.emit("exit", null, "SIGKILL");
  // The files vanish with the folder. A failure empties the cache, so the retry writes the tone
  // again instead of naming a file that is gone.
  rmSync(dir, { recursive: true });
  vi.advanceTimersByTime(1000);
  expect(names()).toEqual(["weather-100-0", "weather-100-0"]);
  expect(told.length).toBe(3);
});

test("samples and notices give way to an alarm, and fail silently", () => {
  // The key shows what is really played: 20 percent for the level 0.1, and 20 000 ms cut to 10
  // 000.
  player.sample(0.1, 20_000);
  player.notice("vessel", "Vessel");
  const [sample, notice] = started.map(([, process]) => process);
  expect(names()).toEqual(["siren-sample-20-10000", "vessel-100-0"]);
  notice?.emit("exit", 0, null);
  expect(names().at(-1)).toBe('"Vessel"');
  const words = last();
  player.present(sound({}));
  expect([sample?.killed, words.killed]).toEqual([true, true]);
  // While an alarm is wanted, samples and notices return at once, so the count stays at four.
  player.sample(1, 700);
  player.notice("hazard");
  expect(names().length).toBe(4);
  player.present(null);
  player.notice("hazard", "Rock");
  // The words of a notice follow only a tone that ended with code 0.
  ends(1);
  expect(names().at(-1)).toBe("hazard-100-0");
  expect(told).toEqual([]);
});
