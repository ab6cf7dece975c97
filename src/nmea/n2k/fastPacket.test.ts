/*
 * Cuts one 43-byte message into CAN frames and feeds them to the reassembler in order, out of
 * order, mixed with other streams, late or with a false length. What `accept` returns shows when a
 * message is whole, and the size of `pending` shows that finished or dropped ones leave nothing
 * behind.
 */
import { expect, test } from "vitest";
import { FastPacketReassembler } from "./fastPacket.ts";
import type { N2kFrame } from "./frame.ts";

/**
 * Six bytes in the first frame, five times seven and a last two make 43, so counters 0 to 6 carry
 * it and the last frame needs filler.
 */
const MESSAGE = Uint8Array.from({ length: 43 }, (_, i) => i + 1);

function part(counter: number, t = 0, more: Partial<N2kFrame> & { sequence?: number } = {}): N2kFrame {
  const { sequence = 3, ...frame } = more;
  const start = counter === 0 ? 0 : 6 + (counter - 1) * 7;
  const bytes = MESSAGE.subarray(start, counter === 0 ? 6 : start + 7);
  // The sequence fills the top three bits and the counter the low five: sequence 3 with counter 6
  // gives 0x66. Only the first frame spends a byte on the length.
  const data = [(sequence << 5) | counter, ...(counter === 0 ? [MESSAGE.length] : []), ...bytes];
  while (data.length < 8) data.push(0xff);
  return { pgn: 129029, src: 1, data: Uint8Array.from(data), t, source: "a", format: "yd-raw", ...frame };
}

test("a message comes out whole with its last frame", () => {
  const joining = new FastPacketReassembler();
  for (let i = 0; i < 6; i += 1) expect(joining.accept(part(i, i))).toBeUndefined();
  expect(joining.accept(part(6, 6))).toEqual({ ...part(0), t: 6, data: MESSAGE });
  expect(joining.pending.size).toBe(0);
});

test("a lost frame loses the message", () => {
  const joining = new FastPacketReassembler();
  // Frame 4 comes while 3 is expected, which drops the message; 3, 5 and 6 then find nothing to
  // continue.
  for (const counter of [0, 1, 2, 4, 3, 5, 6]) expect(joining.accept(part(counter))).toBeUndefined();
  expect(joining.pending.size).toBe(0);
});

test("interleaved messages of one kind are joined apart", () => {
  const joining = new FastPacketReassembler();
  const streams = [{ sequence: 1 }, { sequence: 2 }, { source: "b" }, { src: 2 }];
  const whole = [0, 1, 2, 3, 4, 5, 6].flatMap((i) => streams.map((stream) => joining.accept(part(i, 0, stream))));
  expect(whole.filter((frame) => frame)).toHaveLength(streams.length);
});

test("a message that takes too long is dropped by whatever frame comes next", () => {
  const joining = new FastPacketReassembler();
  const other = (t: number) => ({ ...part(0, t), pgn: 128267 });
  joining.accept(part(0, 1000));
  // At 1750 the message is exactly 750 ms old and stays; one millisecond more removes it.
  expect(joining.accept(other(1750))).toEqual(other(1750));
  expect(joining.pending.size).toBe(1);
  joining.accept(other(1751));
  expect(joining.pending.size).toBe(0);
});

test("the length of a message decides in its first frame", () => {
  const joining = new FastPacketReassembler();
  const first = (total: number) => ({ ...part(0), data: Uint8Array.of(3 << 5, total, 1, 2, 3, 4, 5, 6) });
  expect(joining.accept(first(4))?.data).toEqual(Uint8Array.of(1, 2, 3, 4));
  for (const impossible of [0, 224]) {
    // Leaves a message pending under the same key, so the impossible length must also clear what
    // was there.
    joining.accept(part(0));
    expect(joining.accept(first(impossible))).toBeUndefined();
    expect(joining.pending.size).toBe(0);
  }
});
