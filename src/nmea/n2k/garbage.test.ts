// Damaged and made-up input from every kind of gateway: nothing is raised, nothing held grows, no value is impossible.
import { expect, test } from "vitest";
import { damaged } from "../../../test/made/damaged.ts";
import { SeededRandom } from "../../../test/made/seededRandom.ts";
import type { AisMessage } from "../aisRecord.ts";
import type { SentenceReading } from "../reading.ts";
import { ActisenseNgtBinaryFramer } from "./actisenseNgt.ts";
import { decodeN2kFrame } from "./decode.ts";
import { FAST_PACKET_PGNS, FastPacketReassembler } from "./fastPacket.ts";
import type { N2kFrame } from "./frame.ts";
import { N2kLineStream } from "./gatewayLines.ts";

/**
 * The tuple type tells the compiler that the list has at least one entry, which a spread of a set
 * can't show.
 */
const PGNS = [
  ...[127250, 127257, 128259, 128267, 129025, 129026, 130306, 130310, 130311, 130312, 130316],
  ...FAST_PACKET_PGNS,
] as [number, ...number[]];

const LINES = [
  "16:29:27.082 R 09F8017F 50 C3 B8 13 47 D8 2B C6",
  "16:29:27.082 R 0DF80516 40 2B 01 00 00 00 B4 DB",
  "A173321.107 23FF7 1F513 012F3070002F30709F",
  "$PCDIN,01F119,00000000,0F,2AAF00D1067414FF*59",
  "$MXPGN,01F801,2801,C1308AC40C5DE343*19",
] as const;

/** What makes a decoded message impossible. */
function faultOf(frame: N2kFrame): string | undefined {
  const { reading, ais } = decodeN2kFrame(frame);
  const position = reading?.position ?? ais?.position;
  // Negating the whole range check also catches NaN, which would slip through a test for values
  // above the limits.
  if (position && !(Math.abs(position.lat) <= 90 && Math.abs(position.lon) <= 180)) return "a position off the earth";
  return numbersOf(reading ?? ais).every(Number.isFinite) ? undefined : "a value that is no number";
}

function numbersOf(message: SentenceReading | AisMessage | null | undefined): number[] {
  // Goes down into nested objects, so a bad number inside a heading or position is found too. Text
  // and missing values add nothing, and a null message gives an empty list, which passes.
  return Object.values(message ?? {}).flatMap((value) =>
    typeof value === "number" ? value : value && typeof value === "object" ? numbersOf(value) : [],
  );
}

// The fixed seed makes each run draw the same frames, so a failure can be repeated.
test("frames of random bytes", () => {
  const random = new SeededRandom(1);
  const joining = new FastPacketReassembler();
  let mostHeld = 0;
  // The loop counter is also the clock in milliseconds, so unfinished messages grow old and expire
  // while others begin.
  for (let t = 0; t < 200_000; t += 1) {
    const pgn = random.pick(PGNS);
    // Eight bytes fill a CAN frame; the other lengths give the readers fields that are cut short
    // or absent, and data longer than one frame.
    const data = random.bytes(random.chance(0.5) ? 8 : random.whole(0, 60));
    const frame: N2kFrame = { pgn, src: random.whole(0, 3), data, t, source: "bus", format: "yd-raw" };
    const joined = joining.accept(frame);
    mostHeld = Math.max(mostHeld, joining.pending.size);
    // The raw frame is decoded even where its PGN needs joining, so the decoder also meets
    // fragments. `joined` is undefined while a message is incomplete and is then passed over.
    for (const each of [frame, joined]) {
      const fault = each && faultOf(each);
      if (fault) expect.fail(`${fault}: ${pgn} ${each.data}`);
    }
  }
  // Six kinds of message, four senders and eight sequence numbers.
  expect(mostHeld).toBeLessThanOrEqual(6 * 4 * 8);
});

test("damaged lines and bytes", () => {
  const random = new SeededRandom(2);
  const stream = new N2kLineStream();
  const framer = new ActisenseNgtBinaryFramer();
  for (let t = 0; t < 200_000; t += 1) {
    const line = damaged(random.pick(LINES), random, random.pick(LINES));
    // Random content between a fixed opening and closing pair, so the framer gets more than plain
    // noise.
    const bytes = [0x10, 0x02, ...random.bytes(random.whole(0, 20)), 0x10, 0x03];
    const frames = [stream.accept(line, t), ...framer.accept(bytes, t)];
    for (const frame of frames) {
      const fault = frame && faultOf(frame);
      if (fault) expect.fail(`${fault}: ${line}`);
    }
  }
  // The same stream that took all the damaged lines must still read an intact one. `expect.fail`
  // throws, so `whole` is a frame from here on.
  const whole = stream.accept(LINES[0], 0) ?? expect.fail("the stream reads no more");
  expect(decodeN2kFrame(whole).reading?.position).toBeDefined();
});
