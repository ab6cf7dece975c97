// What an address on the boat's network says of itself: whether it sends sentences, and who it is.
import { isRecord, parseJson } from "../json.ts";
import { parseNmeaSentence } from "./sentences/parseSentence.ts";
import { splitSentence } from "./sentences/splitSentence.ts";

export interface NmeaAnswer {
  /** Sentences come from there. */
  readonly isNmea: boolean;
  /** They tell of the boat herself, and not only of other vessels. */
  readonly boatData: boolean;
}

/** More lines say no more. */
const LINES_MAX = 200;

/** `text`: what was read of an address that took a connection. It may begin and end within a sentence. */
export function nmeaTextCheck(text: string): NmeaAnswer {
  let isNmea = false;
  for (const line of text.split(/[\r\n]+/, LINES_MAX)) {
    if (!/^[$!].+\*[\dA-F]{2}$/i.test(line) || "reason" in splitSentence(line)) continue;
    isNmea = true;
    if (tellsOfBoat(line)) return { isNmea, boatData: true };
  }
  return { isNmea, boatData: false };
}

/** A sentence about other vessels is read too, but holds no value of the boat's. */
function tellsOfBoat(line: string): boolean {
  const result = parseNmeaSentence(line, 0);
  if (!result.ok) return false;
  const { sentence: _sentence, time: _time, clock: _clock, ...values } = result.reading;
  return Object.keys(values).length > 0;
}

export interface PlotterBeacon {
  readonly host: string;
  readonly serial: string;
}

const HOST_FIELDS: ReadonlySet<string> = new Set(["ip", "host", "address", "ipaddress"]);
const SERIAL_FIELDS: ReadonlySet<string> = new Set(["serial", "serialnumber", "serialno"]);

/** Plotters announce themselves as JSON, whose field names differ in their case and form. */
export function parseBeacon(datagram: string): PlotterBeacon | undefined {
  const told = parseJson(datagram);
  if (!isRecord(told)) return undefined;
  const field = (names: ReadonlySet<string>) => {
    const found = Object.entries(told).find(([name, value]) => names.has(plain(name)) && isWord(value));
    return found === undefined ? "" : String(found[1]).trim();
  };
  const [host, serial] = [field(HOST_FIELDS), field(SERIAL_FIELDS)];
  return host === "" || serial === "" ? undefined : { host, serial };
}

const plain = (name: string) => name.toLowerCase().replace(/[^a-z]/g, "");
const isWord = (value: unknown) => (typeof value === "string" && value.trim() !== "") || typeof value === "number";
