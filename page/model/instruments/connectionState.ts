// How the connection to the boat's instruments stands, as its host tells it.
import { asText, type JsonRecord } from "../../../src/json.ts";
import { isFiniteNumber, isPositiveNumber } from "../../../src/numbers.ts";

const LINK_STATES = ["off", "starting", "connecting", "connected", "disconnected", "no-data", "error"] as const;
export type InstrumentLinkState = (typeof LINK_STATES)[number];

export interface ConnectionState {
  readonly state: InstrumentLinkState;
  /** A host's own words or one of the page's markers; never shown as it is. */
  readonly message?: string;
  /** The raw text of a failure. */
  readonly detail?: string;
  readonly mode?: string;
  readonly time: number;
  readonly host?: string;
  readonly port?: number;
  readonly sourceName?: string;
  readonly sourceType?: string;
}

const TEXTS = ["message", "detail", "mode", "host", "sourceName", "sourceType"] as const;

/** Nothing for a state that there is no word for. */
export function parseConnectionState(data: JsonRecord): ConnectionState | undefined {
  const state = LINK_STATES.find((known) => known === data.state);
  if (state === undefined) return undefined;
  const { time, port } = data;
  const texts = TEXTS.flatMap((field) => {
    const text = asText(data[field]);
    return text ? [[field, text] as const] : [];
  });
  return {
    state,
    time: isFiniteNumber(time) ? time : Date.now(),
    ...(isPositiveNumber(port) && { port }),
    ...Object.fromEntries(texts),
  };
}
