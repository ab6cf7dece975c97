/*
 * Reads the header and samples back at their fixed offsets.
 */
import { expect, test } from "vitest";
import { waveFile } from "./waveFile.ts";

test("the file is 16-bit mono PCM", () => {
  const header = Buffer.from(waveFile(new Int16Array([1, -2]), 22_050));
  expect(header.toString("latin1", 0, 4) + header.toString("latin1", 8, 16)).toBe("RIFFWAVEfmt ");
  const numbers = [4, 16, 24, 28, 40].map((at) => header.readUInt32LE(at));
  // Two samples make 4 data bytes, so the size field is 36 + 4 = 40 and the byte rate 22050 * 2 =
  // 44100.
  expect(numbers).toEqual([40, 16, 22_050, 44_100, 4]);
  expect([20, 22, 32, 34].map((at) => header.readUInt16LE(at))).toEqual([1, 1, 2, 16]);
  expect([header.readInt16LE(44), header.readInt16LE(46)]).toEqual([1, -2]);
});
