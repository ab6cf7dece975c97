// What chat costs a whole core: the same hour in one with a long history, and in one that nobody is signed in to.
import { bench } from "vitest";
import { b64url, utf8 } from "../../src/bytes.ts";
import { crewThread } from "../../src/watch/chat/chatThreads.ts";
import { ChatStore } from "../../src/watch/chat/store/chatStore.ts";
import { busSentences, gpsSentences, MadeBoat } from "../made/madeBoat.ts";
import { account, VESSEL } from "../made/madeChat.ts";
import { MadeClock } from "../made/madeClock.ts";
import { MadeDevice } from "../made/madeDevice.ts";
import { SeededRandom } from "../made/seededRandom.ts";

/** Short turns, one core after the other: what else the machine does meets both. */
const TURN_S = 10;
/**
 * 360 turns of 10 s make the hour.
 */
const TURNS = 360;
/** The first ones compile the code. */
const WARM_UP_TURNS = 60;
const KNOWN = 50_000;
const UNREAD = 2000;
const RATIO_MAX = 1.05;
const ANCHOR = { lat: 43.5, lon: 16.25 };

/**
 * The number is padded to twelve digits, so the ids sort in the order of writing: 42 ends in
 * 000000000042.
 */
const idOf = (n: number) => `0b0a0000-0000-7000-8000-${String(n).padStart(12, "0")}`;

/**
 * Fills the storage before a core is built on it, so that the core finds the history when it
 * starts.
 */
function writeHistory(kept: Map<string, string>, t: number): void {
  const io = {
    t,
    kvGet: (key: string) => kept.get(key) ?? null,
    kvPut: (key: string, value?: string | null) => {
      if (typeof value === "string") kept.set(key, value);
      else kept.delete(key);
      return true;
    },
  };
  const store = ChatStore.load(io);
  const h = crewThread(VESSEL);
  for (let n = 0; n < KNOWN; n += 1) {
    // The lines lie 1 ms apart, from t - 50,000 to t - 1, so none comes from the future. They are
    // by account b, while the core is signed in as a.
    store.add(io, { i: idOf(n), h, s: t - KNOWN + n }, { f: account("b"), b: `Line ${n}` });
    // The oldest 48,000 are released; the newest 2000 are not, and they are the ones listed as
    // unread.
    if (n < KNOWN - UNREAD) store.release(io, idOf(n));
  }
  // Newest first: the list runs from number 49,999 down to 48,000.
  store.set("un", { [h]: Array.from({ length: UNREAD }, (_, i) => [idOf(KNOWN - 1 - i), null, t]) });
  store.own(io, account("a"));
  store.flush(io);
}

/** A core at anchor, and a turn of its boat. Answers the processor's milliseconds. */
function anchored(hasChat: boolean): () => number {
  const clock = new MadeClock(5000);
  const kept = new Map<string, string>();
  if (hasChat) writeHistory(kept, clock.now());
  // Both cores get the same seed and their own clock with the same start, so that chat is what
  // sets them apart.
  const random = new SeededRandom(1);
  const device = new MadeDevice(clock, null, kept, { random: (count) => random.bytes(count) });
  device.command("crew.start", { vesselId: VESSEL, name: "Wild Duck" });
  if (hasChat) {
    // Only the middle part of the token is filled. Its sub must be the account that owns the
    // stored history.
    const token = `.${b64url(utf8(JSON.stringify({ sub: account("a") })))}.`;
    // Warm-up and measured turns take 420 × 10 s, or 70 minutes, so a session of 24 hours does not
    // run out on the way.
    const session = { accessToken: token, refreshToken: "r", expiresAt: clock.now() + 24 * 3_600_000 };
    device.command("crew.session", { session, signedOut: false });
  }
  device.command("anchor.drop", { ...ANCHOR, radius: 60 });
  const boat = new MadeBoat(ANCHOR);
  return () => {
    // This counts the whole process, so the two cores may only run one after the other.
    const before = process.cpuUsage();
    for (let second = 0; second < TURN_S; second += 1) {
      const now = boat.at(clock.m);
      const { lat, lon } = now;
      device.receive({ kind: "fix", source: "gps", lat, lon, acc: 4, fixTime: clock.now(), gpsTime: clock.now() });
      const said = [
        ...[gpsSentences.gga(now, clock.now()), gpsSentences.vtg(now)],
        ...[busSentences.dpt(9.3), busSentences.mwv(40, 6 + Math.sin(second))],
      ];
      for (const sentence of said) {
        device.receive({ kind: "nmea", sentence, source: "tcp" });
        // Four sentences move the clock by 250 ms each, which makes up the second.
        clock.pass(1000 / said.length);
      }
    }
    const { user, system } = process.cpuUsage(before);
    const unread = device.state?.chat?.unread[crewThread(VESSEL)] ?? 0;
    // A core that had lost its history, or had read it, would look cheap, so every turn checks the
    // count.
    if (unread !== (hasChat ? UNREAD : 0)) throw new Error(`${unread} unread messages`);
    return (user + system) / 1000;
  };
}

/** What a turn takes that nothing else on the machine has disturbed. */
const quietMs = (turns: readonly number[]) => turns.toSorted((a, b) => a - b)[turns.length >> 2] ?? 0;

bench(
  `an hour of a core with ${KNOWN} known messages, ${UNREAD} of them unread, beside one without chat`,
  async () => {
    const cores = [true, false].map((hasChat) => ({ pass: anchored(hasChat), turns: [] as number[] }));
    for (let turn = 0; turn < WARM_UP_TURNS + TURNS; turn += 1) {
      // Whoever comes second finds the caches warm.
      for (const { pass, turns } of turn % 2 === 0 ? cores : cores.toReversed()) {
        const tookMs = pass();
        if (turn >= WARM_UP_TURNS) turns.push(tookMs);
      }
    }
    // The lower quartile counts: of 360 sorted turns the one at index 90, which a few disturbed
    // turns hardly move.
    const [withChat = 0, without = 0] = cores.map(({ turns }) => quietMs(turns));
    const ratio = withChat / without;
    console.log(
      `${TURN_S} s with chat: ${withChat.toFixed(1)} ms of the processor, without: ${without.toFixed(1)} ms, ` +
        `${ratio.toFixed(3)} times as long`,
    );
    if (ratio > RATIO_MAX) throw new Error("chat costs too much");
  },
  { iterations: 1, time: 0, warmupIterations: 0, warmupTime: 0 },
);
