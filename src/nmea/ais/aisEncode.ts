// Reports that came without a radio message, written as one, so that the crew's devices take them like any other.
import { clamp, isFiniteNumber } from "../../numbers.ts";
import type { AisMessage, AisPosition, AisRaw, AisStaticFields } from "../aisRecord.ts";
import { AIS_TEXT, aisPayloadOf } from "./sixBit.ts";

/** Bits written one field after the other. */
export class Bits {
  /**
   * One 0 or 1 per item. A field's place is the number of bits written before it, so calls must
   * follow the layout of the message.
   */
  readonly #bits: number[] = [];

  /** The nearest whole number that fits, most significant bit first. */
  uint(value: number, width: number): this {
    // A value too large is held at the maximum, so it cannot spill into the next field: 1500 in 10
    // bits becomes 1023.
    const whole = clamp(Math.round(value), 0, 2 ** width - 1);
    for (let bit = width - 1; bit >= 0; bit--) this.#bits.push(Math.floor(whole / 2 ** bit) % 2);
    return this;
  }

  /** Two's complement. */
  int(value: number, width: number): this {
    // In 8 bits, -5 is written as 251. The value must fit the signed range: 200 would read back as
    // -56.
    const whole = Math.round(value);
    return this.uint(whole < 0 ? whole + 2 ** width : whole, width);
  }

  /** Exactly that many characters, cut or filled up. */
  text(text: string, characters: number): this {
    const capitals = text.toUpperCase();
    // A character that `AIS_TEXT` lacks has index -1 and is written as 0; a text that is too short
    // is filled with `@`.
    for (let i = 0; i < characters; i++) this.uint(Math.max(0, AIS_TEXT.indexOf(capitals[i] ?? "@")), 6);
    return this;
  }

  /** Zeros up to that length. */
  pad(length: number): this {
    while (this.#bits.length < length) this.#bits.push(0);
    return this;
  }

  raw(): AisRaw {
    // Taken before padding, because the receiver must know how many of the last symbol's bits are
    // filler: 424 bits make 71 symbols with a fill of 2. The padding stays in `#bits`, so this
    // call comes last.
    const length = this.#bits.length;
    this.pad(Math.ceil(length / 6) * 6);
    const symbols: number[] = [];
    for (let i = 0; i < this.#bits.length; i += 6) {
      symbols.push(this.#bits.slice(i, i + 6).reduce((value, bit) => value * 2 + bit, 0));
    }
    return { payload: aisPayloadOf(symbols), fill: this.#bits.length - length, channel: "" };
  }
}

/** The radio messages that say the same: the position first, then the static data. */
export function encodeAisMessage(message: AisMessage): AisRaw[] {
  const { position, static: fields } = message;
  if (message.messageType === 21) return position ? [aidToNavigation(message, position)] : [];
  const raws: AisRaw[] = [];
  // A position without a class goes out as class B too, and reads back as such.
  if (position) raws.push(position.cls === "A" ? classAReport(message, position) : classBReport(message, position));
  // A type of 0 or an empty text is no reason to send. Static data goes out as type 5 for either
  // class.
  if (fields?.name || fields?.callsign || fields?.type || fields?.dim) raws.push(staticReport(message, fields));
  return raws;
}

/**
 * These 38 bits open each message written here; the decoder reads the number from bit 8.
 */
function header(type: number, { mmsi }: AisMessage): Bits {
  return new Bits().uint(type, 6).uint(0, 2).uint(mmsi, 30);
}

function classAReport(message: AisMessage, position: AisPosition): AisRaw {
  const { status, rot } = position;
  // The reverse of `rateOfTurn` in the decoder: -11.4 is sent as -16 and read as -11.4 again. The
  // clamp stops at 126 because 127 tells the side without a rate; -128 stands for no rate.
  const bits = header(1, message)
    .uint(status ?? 15, 4)
    .int(isFiniteNumber(rot) ? clamp(Math.sign(rot) * 4.733 * Math.sqrt(Math.abs(rot)), -126, 126) : -128, 8);
  return motionFields(bits, message, position);
}

function classBReport(message: AisMessage, position: AisPosition): AisRaw {
  // Class B has no status or rate of turn, so its shared fields begin at bit 46 instead of 50.
  return motionFields(header(18, message).pad(46), message, position);
}

/** The row of fields that both classes end in. */
function motionFields(bits: Bits, { utcSecond }: AisMessage, position: AisPosition): AisRaw {
  const { sog, cog, hdg } = position;
  // 1023 means no speed, so anything above 102.2 is written as 1022.
  bits.uint(isFiniteNumber(sog) ? Math.min(Math.round(sog * 10), 1022) : 1023, 10);
  // Rounding can reach a full circle, which would read as not available: a course of 359.95
  // becomes 3600 and wraps to 0.
  return place(bits, position)
    .uint(isFiniteNumber(cog) ? Math.round(cog * 10) % 3600 : 3600, 12)
    .uint(isFiniteNumber(hdg) ? Math.round(hdg) % 360 : 511, 9)
    .uint(utcSecond ?? 60, 6)
    .pad(168)
    .raw();
}

function place(bits: Bits, { accurate, lon, lat }: AisPosition): Bits {
  // Degrees are sent in steps of 1/600,000, so 1° is 600,000.
  return bits
    .uint(accurate ? 1 : 0, 1)
    .int(lon * 600_000, 28)
    .int(lat * 600_000, 27);
}

function aidToNavigation(message: AisMessage, position: AisPosition): AisRaw {
  // Five bits after the header put the name at bit 43 and the longitude at bit 164, where
  // `atonPosition` reads it.
  const bits = header(21, message)
    .uint(0, 5)
    .text(message.static?.name ?? "", 20);
  return place(bits, position).pad(272).raw();
}

function staticReport(message: AisMessage, { name = "", callsign = "", type = 0, dim }: AisStaticFields): AisRaw {
  const [bowM, sternM, portM, starboardM] = dim ?? [0, 0, 0, 0];
  // The gap up to bit 70 stays zero; the fields behind it lie where `staticFromType5` reads them.
  return header(5, message)
    .pad(70)
    .text(callsign, 7)
    .text(name, 20)
    .uint(type, 8)
    .uint(bowM, 9)
    .uint(sternM, 9)
    .uint(portM, 6)
    .uint(starboardM, 6)
    .pad(424)
    .raw();
}
