// The tickets with which a boat's devices come onto her topic: 1, 0, the end in seconds, boat and account, and a seal.
import { joinedBytes } from "../../../src/bytes.ts";
import { ticketExpiry } from "../../../src/watch/crew/transport/relayMessages.ts";
import { isSeal, sealOf } from "../accounts/tokens.ts";

export interface BoatTicket {
  readonly vessel: string;
  readonly account: string;
  /** Wall ms, in whole seconds. */
  readonly untilMs: number;
}

/** Less than two minutes would be renewed without end. */
export const TICKET_LIFE_MS = 10 * 60_000;
const HEAD_BYTES = 6;
const SEAL_BYTES = 32;

export function boatTicket({ vessel, account, untilMs }: BoatTicket, secret: string): Uint8Array {
  const head = Buffer.from([1, 0, 0, 0, 0, 0]);
  head.writeUInt32BE(Math.floor(untilMs / 1000), 2);
  const content = joinedBytes([head, Buffer.from(JSON.stringify([vessel, account]))]);
  return joinedBytes([content, sealOf(textOf(content), secret)]);
}

/** Null for one that is forged or at its end. */
export function readBoatTicket(ticket: Uint8Array, secret: string, nowMs: number): BoatTicket | null {
  const content = ticket.subarray(0, -SEAL_BYTES);
  const seal = Buffer.from(ticket.subarray(-SEAL_BYTES)).toString("base64url");
  const untilMs = ticketExpiry(ticket);
  if (untilMs <= nowMs || !isSeal(seal, textOf(content), secret)) return null;
  const [vessel, account] = JSON.parse(Buffer.from(content.subarray(HEAD_BYTES)).toString()) as [string, string];
  return { vessel, account, untilMs };
}

const textOf = (content: Uint8Array): string => Buffer.from(content).toString("base64url");
