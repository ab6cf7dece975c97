// The sentences of a boat's instruments.
import type { LatLon } from "../../src/geo.ts";
import { nmeaChecksum } from "../../src/nmea/sentences/checksum.ts";
import { KNOT_MPS } from "../../src/units.ts";

/**
 * Degrees and metres per second throughout; the sentences convert to knots or km/h as they are
 * written.
 */
export interface BoatState extends LatLon {
  readonly headingDeg: number;
  readonly courseDeg: number;
  readonly speedMps: number;
}

/** A sentence with its checksum, from its fields without "$" or "!". */
export function sentence(body: string, start: "$" | "!" = "$"): string {
  // The checksum covers the body alone, without the start sign and the "*". It is always written
  // with two digits: 10 becomes "0A".
  return `${start}${body}*${nmeaChecksum(body).toString(16).toUpperCase().padStart(2, "0")}`;
}

/** An AIS payload as heard on the radio: a long one comes in several sentences, which `id` (0 to 9) holds together. */
export function aisSentences(payload: string, fill: number, id: number): string[] {
  // A payload of 150 characters becomes parts of 60, 60 and 30. An empty one gives no sentence at
  // all.
  const parts = payload.match(/.{1,60}/g) ?? [];
  // A single sentence leaves this field empty, as there is nothing to hold together.
  const sequence = parts.length > 1 ? String(id) : "";
  return parts.map((part, i) => {
    // Only the last part carries the fill bits; those before it say 0.
    const last = i === parts.length - 1;
    return sentence(`AIVDM,${parts.length},${i + 1},${sequence},A,${part},${last ? fill : 0}`, "!");
  });
}

const two = (value: number) => String(value).padStart(2, "0");
const knots = (mps: number) => (mps / KNOT_MPS).toFixed(1);

/**
 * Date and time are in UTC. Hundredths are cut, not rounded: 999 ms gives "99", where rounding
 * would give 100 and a third digit.
 */
function clockFields(gpsTime: number): { time: string; date: string } {
  const at = new Date(gpsTime);
  const hundredths = two(Math.floor(at.getUTCMilliseconds() / 10));
  return {
    time: `${two(at.getUTCHours())}${two(at.getUTCMinutes())}${two(at.getUTCSeconds())}.${hundredths}`,
    date: `${two(at.getUTCDate())}${two(at.getUTCMonth() + 1)}${two(at.getUTCFullYear() % 100)}`,
  };
}

/**
 * Counts in ten-thousandths of a minute and rounds before splitting, so the minutes never read
 * 60.0000. For 46.8105 the total is 28086300: 46 whole degrees and a rest of 486300, which gives
 * "4648.6300,N". The width is 2 for latitude and 3 for longitude, so -29.995 gives "02959.7000,W".
 */
function degreesAndMinutes(degrees: number, width: number, [positive, negative]: string): string {
  const total = Math.round(Math.abs(degrees) * 600_000);
  const minutes = ((total % 600_000) / 10_000).toFixed(4).padStart(7, "0");
  return `${String(Math.floor(total / 600_000)).padStart(width, "0")}${minutes},${degrees < 0 ? negative : positive}`;
}

const position = ({ lat, lon }: LatLon) => `${degreesAndMinutes(lat, 2, "NS")},${degreesAndMinutes(lon, 3, "EW")}`;

export const gpsSentences = {
  rmc: (boat: BoatState, gpsTime: number) => {
    const { time, date } = clockFields(gpsTime);
    return sentence(
      `GPRMC,${time},A,${position(boat)},${knots(boat.speedMps)},${boat.courseDeg.toFixed(1)},${date},,,A`,
    );
  },
  gga: (boat: BoatState, gpsTime: number) =>
    sentence(`GPGGA,${clockFields(gpsTime).time},${position(boat)},1,09,0.9,12.0,M,45.0,M,,`),
  gll: (boat: BoatState, gpsTime: number) => sentence(`GPGLL,${position(boat)},${clockFields(gpsTime).time},A,A`),
  // Speed stands here twice, in knots and in km/h: 5 m/s is 18.0 km/h.
  vtg: (boat: BoatState) =>
    sentence(
      `GPVTG,${boat.courseDeg.toFixed(1)},T,,M,${knots(boat.speedMps)},N,${(boat.speedMps * 3.6).toFixed(1)},K,A`,
    ),
};

export const busSentences = {
  hdt: ({ headingDeg }: BoatState) => sentence(`HEHDT,${headingDeg.toFixed(1)},T`),
  // "R" marks the angle as relative to the bow, and the "M" after the speed means metres per
  // second.
  mwv: (angleDeg: number, speedMps: number) => sentence(`WIMWV,${angleDeg.toFixed(1)},R,${speedMps.toFixed(1)},M,A`),
  mwd: (fromDeg: number, speedMps: number) =>
    sentence(`WIMWD,${fromDeg.toFixed(1)},T,,M,${knots(speedMps)},N,${speedMps.toFixed(1)},M`),
  // Takes the depth below the transducer; the fixed 0.5 is what a reader adds to get the depth
  // from the surface. It has to match TRANSDUCER_M: at 6.0 m the caller passes 5.5, and 5.5 + 0.5
  // is 6.0 again.
  dpt: (depthM: number) => sentence(`SDDPT,${depthM.toFixed(1)},0.5`),
  vhw: ({ headingDeg, speedMps }: BoatState) => sentence(`VWVHW,${headingDeg.toFixed(1)},T,,M,${knots(speedMps)},N,,K`),
  mtw: (celsius: number) => sentence(`YXMTW,${celsius.toFixed(1)},C`),
  // Pressure goes out in bar: 1014 hPa becomes 1.01400.
  baro: (hPa: number) => sentence(`IIXDR,P,${(hPa / 1000).toFixed(5)},B,Barometer`),
  xdr: (heelDeg: number, trimDeg: number) =>
    sentence(`IIXDR,A,${heelDeg.toFixed(1)},D,ROLL,A,${trimDeg.toFixed(1)},D,PITCH`),
};
