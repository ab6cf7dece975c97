/*
 * Feeds the framer packets built by canboatjs and checks which messages come out, with what
 * address and time. Damaged or foreign packets must give nothing and leave the framer able to read
 * the good packet right behind them.
 */
import { composeMessage } from "@canboat/canboatjs/dist/actisense-serial.js";
import { expect, test } from "vitest";
import { ActisenseNgtBinaryFramer } from "./actisenseNgt.ts";

/** A depth whose bytes hold the framing's own mark. */
const DATA = [0x10, 0xd2, 0x04, 0x10, 0x10, 0x0c, 0xfe, 0xff];
/**
 * Bytes 1 to 3 are the PGN, low byte first: 0x01f50b is 128267. The address 16 equals DLE, so it
 * is doubled in the stream too.
 */
const RECEIVED = [3, 0x0b, 0xf5, 0x01, 255, 16, 9, 9, 9, 9, DATA.length, ...DATA];
const SENT = [3, 0x0b, 0xf5, 0x01, 255, DATA.length, ...DATA];

/** A packet as an independent encoder frames it. */
const packet = (command: number, body: readonly number[]) => [
  ...composeMessage(command, Buffer.from(body), body.length),
];
const depth = (src: number, t: number) => {
  return { pgn: 128267, src, data: Uint8Array.from(DATA), t, source: "actisense-ngt", format: "actisense-ngt" };
};

test("both kinds of packet are read, in one chunk or byte by byte", () => {
  const bytes = [1, 0x10, 7, ...packet(0x93, RECEIVED), ...packet(0x94, SENT)];
  expect(new ActisenseNgtBinaryFramer().accept(bytes, 5)).toEqual([depth(16, 5), depth(0, 5)]);

  const framer = new ActisenseNgtBinaryFramer();
  const first = packet(0x93, RECEIVED);
  const frames = first.flatMap((byte, i) => framer.accept([byte], i));
  expect(frames).toEqual([depth(16, first.length - 1)]);
});

const good = packet(0x93, RECEIVED);
// The length row claims 9 bytes where 8 follow, yet its checksum is right, so only the length
// check can refuse it.
test.each<[string, number[]]>([
  ["a wrong checksum", good.with(-5, 0x0d)],
  ["another command", packet(0x95, RECEIVED)],
  ["a payload longer than the body", packet(0x93, RECEIVED.with(10, DATA.length + 1))],
  ["a mark that is none", good.toSpliced(4, 0, 0x10, 0x05)],
  ["a packet without an end", [0x10, 0x02, ...Array(300).fill(0x41)]],
])("%s gives nothing and does not spoil what follows", (_, bytes) => {
  expect(new ActisenseNgtBinaryFramer().accept([...bytes, ...good], 5)).toEqual([depth(16, 5)]);
});
