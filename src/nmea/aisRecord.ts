// One decoded AIS message, whatever protocol it came by, and the cleaning rules that all of them share.

/** A field may be absent (the message says nothing of it) or null (it says "not available"): the store keeps the two apart. */
export interface AisPosition {
  readonly lat: number;
  readonly lon: number;
  /** Null for an aid to navigation, and where the source does not tell. */
  readonly cls: "A" | "B" | null;
  /** Knots. */
  readonly sog?: number | null;
  /** Degrees true. */
  readonly cog?: number | null;
  /** True heading, whole degrees. */
  readonly hdg?: number | null;
  /** Degrees a minute. */
  readonly rot?: number | null;
  /** Navigational status, 0 to 14. */
  readonly status?: number | null;
  readonly accurate?: boolean;
}

/** Metres from the position's reference point to bow, stern, port and starboard. */
export type AisDimensions = readonly [bowM: number, sternM: number, portM: number, starboardM: number];

export interface AisStaticFields {
  readonly name?: string;
  readonly callsign?: string;
  /** ITU ship and cargo type, 1 to 99. */
  readonly type?: number;
  readonly dim?: AisDimensions;
}

/** One radio message as heard. */
export interface AisRaw {
  /** The armoured six-bit payload, one character for six bits. */
  readonly payload: string;
  /** Bits at the end of the last character that carry no data, 0 to 5. */
  readonly fill: number;
  readonly channel: string;
}

export interface AisMessage {
  readonly messageType: number;
  readonly mmsi: number;
  /** This boat's own transponder. */
  readonly own: boolean;
  /** The UTC second in the report, as sent; 60 and above mean not available. */
  readonly utcSecond?: number;
  readonly position?: AisPosition;
  readonly static?: AisStaticFields;
  readonly raw?: AisRaw;
  /** GPS time of receipt, ms. */
  readonly receivedAt?: number;
  /** GPS time at which the report was made, ms. */
  readonly observedAt?: number;
}

const MMSI_MAX = 999_999_999;

/** Whether a value is an MMSI: a whole number of at most nine digits, above 0. */
export function mmsiOf(value: unknown): value is number {
  return Number.isInteger(value) && (value as number) >= 1 && (value as number) <= MMSI_MAX;
}

/** The text of a fixed-length character field without its filler ("@" and blanks), or nothing when only that was there. */
export function cleanAisText(text: string): string | undefined {
  return text.replace(/[@\s]+/g, " ").trim() || undefined;
}

/** What a static report truly says of the vessel: types outside 1 to 99 and all-zero dimensions mean "not given". */
export function cleanStatic(fields: {
  readonly name?: string | undefined;
  readonly callsign?: string | undefined;
  readonly type?: number | undefined;
  readonly dim?: AisDimensions | undefined;
}): AisStaticFields | undefined {
  const { name, callsign, type, dim } = fields;
  const clean: { -readonly [K in keyof AisStaticFields]: AisStaticFields[K] } = {};
  if (name) clean.name = name;
  if (callsign) clean.callsign = callsign;
  if (type !== undefined && type >= 1 && type <= 99) clean.type = type;
  if (dim?.some((metres) => metres > 0)) clean.dim = dim;
  return clean.name || clean.callsign || clean.type || clean.dim ? clean : undefined;
}
