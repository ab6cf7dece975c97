// The text lines in which gateways pass NMEA 2000 messages on. They arrive mixed with NMEA 0183 sentences.
import { verifyNmeaChecksum } from "../sentences/checksum.ts";
import { FastPacketReassembler } from "./fastPacket.ts";
import { frameFromCanId, type N2kFrame, parseHexBytes } from "./frame.ts";

const DEFAULT_SOURCE = "n2k";

/** Time, direction, CAN identifier and up to eight data bytes: "17:33:21.107 R 09F80115 A0 7D E6 18 C0 05 FB D5". */
const YD_RAW = /^\d{2}:\d{2}:\d{2}(?:\.\d{1,3})?\s+[RTD]\s+([0-9a-fA-F]{8})\s+((?:[0-9a-fA-F]{2}(?:\s+|$)){1,8})/;
/** Time, source with destination and priority, PGN and data: "A173321.107 23FF7 1F513 012F3070002F30709F". */
const ACTISENSE_ASCII = /^A\d{6}(?:\.\d{1,3})?\s+([0-9a-fA-F]{2})[0-9a-fA-F]{3}\s+([0-9a-fA-F]{5,6})\s+([0-9a-fA-F]+)/;

/** `t` is the receipt: the time in a line is the gateway's own and never used. */
type LineParser = (line: string, t: number, source?: string) => N2kFrame | undefined;

/** One CAN frame: long messages come in several lines. */
export const parseYachtDevicesRaw: LineParser = (line, t, source = DEFAULT_SOURCE) => {
  const [, canId, bytes] = YD_RAW.exec(line.trim()) ?? [];
  if (canId === undefined || bytes === undefined) return undefined;
  const data = parseHexBytes(bytes);
  return data && frameFromCanId(Number.parseInt(canId, 16), data, t, source, "yd-raw");
};

export const parseActisenseAscii: LineParser = (line, t, source = DEFAULT_SOURCE) => {
  const [, src, pgn, bytes] = ACTISENSE_ASCII.exec(line.trim()) ?? [];
  if (src === undefined || pgn === undefined || bytes === undefined) return undefined;
  const data = parseHexBytes(bytes);
  return (
    data && { pgn: Number.parseInt(pgn, 16), src: Number.parseInt(src, 16), data, t, source, format: "actisense-ascii" }
  );
};

/** A sentence of PGN, time, source address and data: "$PCDIN,01F119,00000000,0F,2AAF00D1067414FF*59". */
export const parsePcdin: LineParser = (line, t, source = DEFAULT_SOURCE) => {
  if (!line.trimStart().startsWith("$PCDIN,")) return undefined;
  const [, pgnField, , srcField, bytes] = verifyNmeaChecksum(line) ?? [];
  if (pgnField === undefined || srcField === undefined || bytes === undefined) return undefined;
  const pgn = Number.parseInt(pgnField, 16);
  const src = Number.parseInt(srcField, 16);
  const data = parseHexBytes(bytes);
  return data && pgn >= 0 && src >= 0 && src <= 0xff ? { pgn, src, data, t, source, format: "pcdin" } : undefined;
};

/** A sentence of PGN, attribute word and data, last byte first: "$MXPGN,01F801,2801,C1308AC40C5DE343*19". */
export const parseMxPgn: LineParser = (line, t, source = DEFAULT_SOURCE) => {
  if (!/^\s*\$..PGN,/.test(line)) return undefined;
  const [, pgnField, attributeField, bytes] = verifyNmeaChecksum(line) ?? [];
  if (pgnField === undefined || attributeField === undefined || bytes === undefined) return undefined;
  const pgn = Number.parseInt(pgnField, 16);
  const attribute = attributeField === "" ? 0 : Number.parseInt(attributeField, 16);
  const data = parseHexBytes(bytes, true);
  if (!data || !(pgn >= 0 && attribute >= 0)) return undefined;
  const sent = (attribute & 0x8000) !== 0;
  const length = (attribute >> 8) & 0xf;
  return {
    pgn,
    src: sent ? 0 : attribute & 0xff,
    data: length >= 1 && length <= 8 ? data.subarray(0, length) : data,
    t,
    source,
    format: "mxpgn",
  };
};

export const parseN2kTextLine: LineParser = (line, t, source) =>
  parseYachtDevicesRaw(line, t, source) ??
  parseActisenseAscii(line, t, source) ??
  parsePcdin(line, t, source) ??
  parseMxPgn(line, t, source);

/** All text lines of one device: long messages come out whole, whichever gateway cut them up. */
export class N2kLineStream {
  readonly #reassembler = new FastPacketReassembler();

  /** Nothing when the line is no gateway line, or when its message is not complete yet. */
  accept(line: string, t: number, source?: string): N2kFrame | undefined {
    const frame = parseN2kTextLine(line, t, source);
    const inParts = frame?.format === "yd-raw" || frame?.format === "mxpgn";
    return inParts ? this.#reassembler.accept(frame) : frame;
  }
}
