// Who said a reading, where several speak on one link: an address of the network, a device of the bus, a server's source.
import { type SentenceReading, valuesOf } from "./reading.ts";

const UDP = "nmea-udp://";

/** The sender of a line: on UDP anybody may speak, while every other connection has one device at its end. */
export function lineSender(source: string): string | undefined {
  // A gateway may send from another port each time.
  return source.startsWith(UDP) ? source.replace(/:\d+$/, "") : undefined;
}

/** The device of an NMEA 2000 bus, behind the gateway that the frame came through. */
export const busSender = (source: string, busAddress: number): string => `${lineSender(source) ?? "n2k"} ${busAddress}`;

/** The address of the network that a sender speaks from; empty where the link itself says that it is aboard. */
export const addressOf = (sender: string | undefined): string =>
  sender?.startsWith(UDP) ? (sender.split(" ", 1)[0] ?? "") : "";

/** Names the sender in the reading and in each of its values, and answers the reading. */
export function saidBy(reading: SentenceReading, sender: string | undefined): SentenceReading {
  if (sender === undefined) return reading;
  for (const value of valuesOf(reading)) value.sender = sender;
  return { ...reading, sentence: { ...reading.sentence, sender } };
}
