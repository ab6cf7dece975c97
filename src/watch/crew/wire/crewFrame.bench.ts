// A frame of the boat's readings, as it goes once a second, beside the same items as JSON text.
import { bench, describe } from "vitest";
import { fromUtf8, utf8 } from "../../../bytes.ts";
import { decodeFrame, encodeFrame } from "./crewFrame.ts";
import type { InstrumentsBody, ItemBodies } from "./crewItem.ts";
import { OWN_TABLE } from "./schemaTable.ts";
import { encodeItem } from "./wireItems.ts";
import type { WireBits } from "./wireType.ts";

/**
 * Serves as the head's `hlc` and as the stamp of both items, since `encodeFrame` needs items
 * encoded for the stamp of its head.
 */
const STAMP = 1_750_000_000_000;
const head = { sender: "0102030405ff", dev: "1112131415161718", seq: 2, hlc: STAMP };
const origin = { observedAt: STAMP - 250, uncertaintyMs: 12, talker: "II" };
/**
 * Of the two speeds only `speedKt` has a place in the compact form, as 12300 thousandths.
 * `speedMps` adds to the JSON text alone; reading a frame works it out again.
 */
const wind = { angleDeg: 40.1, speedKt: 12.3, speedMps: 6.33 };
const inst: InstrumentsBody = {
  readings: {
    depth: { ...origin, source: "DPT", depthBelowTransducerM: 4.31, offsetM: -0.4 },
    heading: { ...origin, source: "HDG", magneticDeg: 271.5 },
    apparentWind: { ...origin, ...wind, source: "MWV" },
    trueWindAngle: { ...origin, ...wind, source: "MWV" },
    position: { ...origin, source: "RMC", lat: 54.1, lon: -9.25, hdop: 0.9 },
    motion: { ...origin, source: "RMC", sogMps: 0.2 },
  },
  attitudeHistory: [],
};
const ais: ItemBodies["ais"] = {
  m: Array.from({ length: 20 }, (_, i) => ({
    t: STAMP - i * 40,
    u: 12,
    o: false,
    c: "A",
    f: 0,
    p: "13u?etPv2;0n:dDPwUM1U1Cb069D",
  })),
};

/**
 * `encodeItem` can give nothing for a body that does not fit; the cast takes it that both of these
 * fit.
 */
const encoded = () => encodeFrame(head, [encodeItem("inst", inst, STAMP), encodeItem("ais", ais, STAMP)] as WireBits[]);
const text = () => utf8(JSON.stringify({ head, items: [inst, ais] }));
/**
 * Made once, for the sizes in the title below and as the input of the read benchmarks.
 */
const [frame, json] = [encoded(), text()];

describe(`written: ${frame.length} bytes, as JSON ${json.length}`, () => {
  bench("a frame", () => void encoded());
  bench("JSON", () => void text());
});

describe("read", () => {
  // Called without an allowance, each round gets a new one, so earlier rounds use up nothing of
  // it.
  bench("a frame", () => void decodeFrame(frame, OWN_TABLE));
  bench("JSON", () => void JSON.parse(fromUtf8(json)));
});
