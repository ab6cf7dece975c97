// A crowded strait: what holding and showing 500 vessels costs beside merely decoding their messages.
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { bench, describe } from "vitest";
import { encodeAisMessage } from "../../nmea/ais/aisEncode.ts";
import { AisNmeaDecoder } from "../../nmea/ais/aisNmeaDecoder.ts";
import type { AisMessage } from "../../nmea/aisRecord.ts";
import { nmeaChecksum } from "../../nmea/sentences/checksum.ts";
import { LocalAisTargetStore } from "./aisTargetStore.ts";

const START = Date.UTC(2026, 5, 1, 12);
const VESSELS = 500;
/** Each vessel reports every ten seconds. */
const LINE_MS = 10_000 / VESSELS;

/**
 * Call i and call i + 500 speak of the same vessel. A message carries either a position or a name
 * and type: i = 60 names vessel 200000060, i = 560 places her.
 */
function messageOf(i: number): AisMessage {
  const mmsi = 200_000_000 + (i % VESSELS);
  const lat = 50 + (i % VESSELS) / 1000;
  const position = {
    lat,
    lon: 1 + i / 1e6,
    cls: "A",
    sog: 12.3,
    cog: (i % 3600) / 10,
    hdg: 90,
    rot: 0,
    status: 0,
  } as const;
  const isStatic = i % 60 === 0;
  return {
    messageType: 1,
    mmsi,
    own: false,
    ...(isStatic ? { static: { name: `VESSEL ${mmsi}`, type: 70 } } : { position }),
  };
}

const lines = Array.from({ length: 100_000 }, (_, i) => {
  const [raw] = encodeAisMessage(messageOf(i));
  const body = `AIVDM,1,1,,A,${raw?.payload},${raw?.fill}`;
  return Buffer.from(`!${body}*${nmeaChecksum(body).toString(16).padStart(2, "0")}`, "latin1").toString("latin1");
});

function takeAll(store: LocalAisTargetStore): void {
  let shown = 0;
  lines.forEach((line, i) => {
    store.ingestSentence(line, START + i * LINE_MS);
    // At 20 ms a line, 1000 / LINE_MS is 50, so a picture is taken at i = 0, 50, 100 and so on,
    // the last at i = 99,950.
    if (i % (1000 / LINE_MS) === 0) shown = store.snapshot(START + i * LINE_MS)?.targets.length ?? 0;
  });
  if (shown !== VESSELS) throw new Error(`${shown} vessels shown`);
}

setFlagsFromString("--expose-gc");
/**
 * V8 puts `gc` only into contexts made after the flag is set, so the flag must come first and a
 * new context is needed.
 */
const collect: () => void = runInNewContext("gc");

function heapKb(): number {
  collect();
  return Math.round(process.memoryUsage().heapUsed / 1024);
}

/** What is held of the lines: it must follow the vessels, not the lines. */
function reportHeap(): void {
  const store = new LocalAisTargetStore();
  const before = heapKb();
  takeAll(store);
  const after = heapKb();
  // The second pass starts again at START, about 2,000 seconds before the last report held. Its
  // first snapshot therefore drops the held vessels as dated too far ahead, and the new reports
  // are taken instead of being refused as older.
  takeAll(store);
  console.log(`heap: ${before} KB before, ${after} KB after ${lines.length} lines, ${heapKb()} KB after as many again`);
}

describe(`${lines.length} lines of AIS`, () => {
  bench("held, and shown once a second", () => takeAll(new LocalAisTargetStore()), { teardown: reportHeap });

  // Takes the same lines at the same times as the bench above, so the difference between the two
  // is the cost of the store.
  bench("decoded alone", () => {
    const decoder = new AisNmeaDecoder();
    lines.forEach((line, i) => {
      decoder.accept(line, START + i * LINE_MS);
    });
  });
});
