/*
 * Runs lines through the parser that tries four gateway formats in turn, and through the stream
 * that joins long messages. A table row pairs a line with the whole frame expected, or with
 * undefined where it must be refused. Expected data goes through the parsers' own hex decoder, so
 * the rows compare byte order and length.
 */
import { expect, test } from "vitest";
import { nmeaChecksum } from "../sentences/checksum.ts";
import { parseHexBytes } from "./frame.ts";
import { N2kLineStream, parseN2kTextLine } from "./gatewayLines.ts";

/**
 * Padding keeps a sum below 0x10 at two digits: 7 becomes "07". Rows made this way have a matching
 * checksum, so a refusal is due to their fields.
 */
const sentence = (body: string) => `$${body}*${nmeaChecksum(body).toString(16).padStart(2, "0")}`;

// In MXPGN the attribute 2305 means source 5 and a count of 3: the bytes are turned round to 01 to
// 08 first, then cut to 010203.
test.each<[string, string, [pgn: number, src: number, data: string, format: string] | undefined]>([
  ["raw", " 16:29:27.082 R 09F8017F 50 C3 B8 13 47 D8 2B C6\r\n", [129025, 127, "50C3B81347D82BC6", "yd-raw"]],
  ["raw, a ninth byte", "16:29:27 T 09F8017F 01 02 03 04 05 06 07 08 09", [129025, 127, "0102030405060708", "yd-raw"]],
  ["raw, bytes without blanks", "16:29:27 R 09F8017F 50C3B81347D82BC6", undefined],
  ["raw, an identifier of 30 bits", "16:29:27 R 29F8017F 50 C3", undefined],
  ["raw, no direction", "16:29:27 X 09F8017F 50 C3", undefined],
  ["ASCII", "A173321.107 23FF7 1F513 012F3070002F30709F", [128275, 35, "012F3070002F30709F", "actisense-ascii"]],
  ["ASCII, half a byte", "A173321.107 23FF7 1F513 012F3070002F30709", undefined],
  ["PCDIN", "$PCDIN,01F119,00000000,0F,2AAF00D1067414FF*59", [127257, 15, "2AAF00D1067414FF", "pcdin"]],
  ["PCDIN, wrong checksum", "$PCDIN,01F119,00000000,0F,2AAF00D1067414FF*58", undefined],
  ["PCDIN, a field short", sentence("PCDIN,01F119,00000000,0F"), undefined],
  ["MXPGN", "$MXPGN,01F801,2801,C1308AC40C5DE343*19", [129025, 1, "43E35D0CC48A30C1", "mxpgn"]],
  ["MXPGN, three bytes count", sentence("MXPGN,01F801,2305,0807060504030201"), [129025, 5, "010203", "mxpgn"]],
  ["MXPGN, sent by the gateway", sentence("MXPGN,01F801,8805,0201"), [129025, 0, "0102", "mxpgn"]],
  ["MXPGN, no attribute", sentence("MXPGN,01F801,,0201"), [129025, 0, "0102", "mxpgn"]],
  ["an NMEA 0183 sentence", "$SDDPT,3.2,0.0*57", undefined],
])("%s", (_, line, expected) => {
  const frame = parseN2kTextLine(line, 5, "bus");
  if (!expected) {
    expect(frame).toBeUndefined();
    return;
  }
  const [pgn, src, data, format] = expected;
  expect(frame).toEqual({ pgn, src, data: parseHexBytes(data), t: 5, source: "bus", format });
});

test("whole messages pass the joining by", () => {
  const stream = new N2kLineStream();
  const whole = "A173321 23FF7 1F805 0102030405060708090A";
  // The ASCII line holds all 10 bytes, so it skips the reassembler. The raw line below announces
  // 0x2B, 43 bytes, and brings six, so it is held back.
  expect(stream.accept(whole, 5)).toMatchObject({ pgn: 129029, source: "n2k", data: { length: 10 } });
  // One frame of several.
  expect(stream.accept("16:29:27 R 0DF80516 40 2B 01 00 00 00 B4 DB", 5)).toBeUndefined();
});
