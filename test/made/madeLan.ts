// One local network between made devices: it carries each line in a few milliseconds.
import type { CoreInput } from "../../src/watch/input.ts";
import type { CoreRequest } from "../../src/watch/request.ts";
import type { MadeClock } from "./madeClock.ts";

/**
 * Joins devices by passing one's requests on as inputs to the others, through the shared clock. A
 * device joins once and gets a function for its requests; a "lan" request opens or closes its
 * station, and a "lan-send" request carries a line to open stations. Whether the network is up and
 * who is open is judged when something is sent, not when it arrives.
 */
const DELAY_MS = 5;

interface Station {
  readonly address: string;
  readonly receive: (input: CoreInput) => void;
  isOpen: boolean;
}

export class MadeLan {
  /** Nothing is carried while it is down. */
  isDown = false;
  /** How many lines went, and their octets. */
  lines = 0;
  octets = 0;
  private readonly clock: MadeClock;
  private readonly stations: Station[] = [];

  constructor(clock: MadeClock) {
    this.clock = clock;
  }

  /** Answers what carries out a device's requests. */
  join(receive: (input: CoreInput) => void): (request: CoreRequest) => void {
    // Stations are never taken out, so their count gives each one a new address.
    const station: Station = { address: `10.0.0.${this.stations.length + 1}`, receive, isOpen: false };
    this.stations.push(station);
    return (request) => {
      if (request.kind === "lan") this.open(station, request.op === "start");
      else if (request.kind === "lan-send") this.send(station, String(request.line), request.to);
    };
  }

  private open(station: Station, isOpen: boolean): void {
    station.isOpen = isOpen;
    this.tell(station, { event: "state", running: isOpen });
    // Everyone open hears the new list, without itself: of three open stations, each hears of two.
    for (const other of this.stations) {
      const addresses = this.stations.filter((peer) => peer !== other && peer.isOpen).map(({ address }) => address);
      if (other.isOpen) this.tell(other, { event: "peers", count: addresses.length, addresses });
    }
  }

  private send(from: Station, line: string, to: unknown): void {
    this.lines += 1;
    // Four characters of a line count as three octets, so 400 make 300. Lines count even if nobody
    // gets them.
    this.octets += (line.length * 3) / 4;
    for (const station of this.stations) {
      // Without a list, a line is for all but its sender; an empty list reaches nobody.
      const isMeant = station !== from && (!Array.isArray(to) || to.includes(station.address));
      if (isMeant && station.isOpen) this.tell(station, { event: "line", line, from: from.address });
    }
  }

  private tell(station: Station, fields: object): void {
    if (!this.isDown) this.clock.set(() => station.receive({ kind: "lan", ...fields }), DELAY_MS);
  }
}
