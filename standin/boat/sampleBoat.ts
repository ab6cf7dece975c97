// The boat in the sample waters with all her instruments on this computer's ports.
import { localDestination } from "../../src/geo.ts";
import { KNOT_MPS } from "../../src/units.ts";
import { pierHead } from "../data/charted/marks.ts";
import { HERE } from "../localServer.ts";
import { SentenceServer, type SentenceServerOptions } from "./sentenceServer.ts";
import { busSentences, gpsSentences } from "./sentences.ts";
import { TRANSDUCER_M } from "./signalkData.ts";
import { SignalKServer, type SignalKServerOptions } from "./signalkServer.ts";
import { type BoatNow, SimulatedBoat } from "./simulatedBoat.ts";
import { VesselsAbout } from "./vesselsAbout.ts";

/**
 * Left out, the servers take any free ports, no datagrams are sent, and Signal K is open to all.
 */
export interface SampleBoatOptions {
  readonly sentences?: SentenceServerOptions;
  readonly signalK?: SignalKServerOptions;
}

const EVERY_MS = 1000;
/**
 * For a "ship" command without a number.
 */
const SHIP_KNOTS = 12;
/** The pier of West Bay reaches west; boats lie off its head with their sterns to it. */
const TO_PIER_DEG = 90;
const OFF_PIER_M = 8;
const APPROACH_M = 110;

/**
 * Printed at the start by main.ts, and the answer to any line that can't be carried out.
 */
export const BOAT_COMMANDS = [
  "anchor            lie at anchor, here",
  "drag [KNOTS]      let the anchor drag",
  "sail COURSE [KNOTS]",
  "wind FROM         the wind shifts, and she swings",
  "silent            the instruments send nothing, though they stay connected",
  "talk              and send again",
  "pier [KNOTS]      back up to the pier, stern first",
  "ship [KNOTS]      a ship comes straight at her",
  "where             tell how she fares",
] as const;

/**
 * Joins one simulated boat to two servers. A timer takes her state about once a second and gives
 * the same state to both, so sentences and Signal K agree. Commands change the boat or the vessels
 * about her; apart from the silence, the servers learn of it with the next send.
 */
export class SampleBoat {
  readonly boat: SimulatedBoat;
  readonly sentences: SentenceServer;
  readonly signalK: SignalKServer;
  private readonly vessels = new VesselsAbout();
  /** A cable is out: connections stay, and nothing comes. */
  isSilent = false;
  private timer: NodeJS.Timeout;

  /**
   * Takes servers that already listen, so start is the way to make one. The first send comes a
   * second later.
   */
  private constructor(boat: SimulatedBoat, sentences: SentenceServer, signalK: SignalKServer) {
    this.boat = boat;
    this.sentences = sentences;
    this.signalK = signalK;
    this.timer = setTimeout(() => this.send(), EVERY_MS);
  }

  /**
   * The Signal K server gets a state at once, since a client may ask before the first send.
   */
  static async start({ sentences, signalK }: SampleBoatOptions = {}): Promise<SampleBoat> {
    const now = Date.now();
    const boat = new SimulatedBoat(now);
    const plotter = await SentenceServer.start(sentences);
    try {
      return new SampleBoat(boat, plotter, await SignalKServer.start(boat.at(now), signalK));
    } catch (error) {
      // The plotter already listens when Signal K fails to start, for example on a taken port it
      // may not swap; closing it frees its port before the error goes on.
      await plotter.close();
      throw error;
    }
  }

  /** Where programs find her. */
  get addresses(): { readonly tcp: string; readonly udpPort: number | undefined; readonly signalK: string } {
    const { port, udpPort } = this.sentences;
    return { tcp: `${HERE}:${port}`, udpPort, signalK: `${HERE}:${this.signalK.port}` };
  }

  /** What her instruments say now. */
  said(): readonly string[] {
    // Her own sentences only, without those of other vessels that send adds.
    return this.isSilent ? [] : sentencesOf(this.boat.at(Date.now()));
  }

  /** Does what a typed line says. Answers what to print. */
  command(line: string): string {
    // " Sail 270 5" gives the word "sail" and the numbers 270 and 5. An empty line gives an empty
    // word and ends in the default case.
    const [word = "", ...numbers] = line.trim().toLowerCase().split(/\s+/);
    const [first, second] = numbers.map(Number);
    // Knots become metres per second. A speed that wasn't typed stays undefined, which leaves the
    // choice to the boat.
    const speedOf = (knots: number | undefined) => (knots === undefined ? undefined : knots * KNOT_MPS);
    // Stands before the switch, so a line with a word where a number belongs changes nothing.
    if (numbers.some((text) => !Number.isFinite(Number(text)))) return BOAT_COMMANDS.join("\n");
    switch (word) {
      case "anchor":
        this.boat.dropAnchor();
        break;
      case "drag":
        this.boat.drag(speedOf(first));
        break;
      case "sail":
        // Compared with undefined because 0, due north, is a proper course.
        if (first === undefined) return BOAT_COMMANDS.join("\n");
        this.boat.sail(first, speedOf(second));
        break;
      case "wind":
        if (first === undefined) return BOAT_COMMANDS.join("\n");
        this.boat.shiftWind(first);
        break;
      case "silent":
      case "talk":
        this.isSilent = word === "silent";
        return this.isSilent ? "her instruments are silent" : "her instruments send again";
      case "pier": {
        // Her antenna stands amidships: her stern stays clear of the stones.
        const berth = localDestination(pierHead.lat, pierHead.lon, OFF_PIER_M, TO_PIER_DEG + 180);
        // The berth lies 8 m from the pier head on bearing 90 + 180 = 270, west of it, while the
        // bearing given here points from the berth to the pier.
        this.boat.backTo(berth, TO_PIER_DEG, APPROACH_M, speedOf(first));
        return "she backs up to the pier";
      }
      case "ship":
        // The ship's speed stays in knots, unlike the speeds handed to the boat.
        this.vessels.sendShip(this.boat.at(Date.now()), first ?? SHIP_KNOTS, Date.now());
        return "a ship comes at her";
      case "where":
        break;
      default:
        return BOAT_COMMANDS.join("\n");
    }
    // Reached by "anchor", "drag", "sail", "wind" and "where". The state is read after the
    // command, so the answer tells the new conduct.
    return `${this.boat.conduct.is}: ${described(this.boat.at(Date.now()))}`;
  }

  async close(): Promise<void> {
    // The timer goes first, so that no send reaches a server that is closing.
    clearTimeout(this.timer);
    await Promise.all([this.sentences.close(), this.signalK.close()]);
  }

  /**
   * Arms its own successor from her time rather than from the end of the last run, so delays don't
   * add up. With timeMs 5000 and the clock at 5400 the wait is 5000 + 1500 - 5400 = 1100 ms, and
   * the next run is due at 6500.
   */
  private send(): void {
    const nowMs = Date.now();
    const now = this.boat.at(nowMs);
    // In the middle of her next second: like any GPS she leaves none out, though a busy computer is late.
    this.timer = setTimeout(() => this.send(), now.timeMs + 1.5 * EVERY_MS - nowMs);
    // Only after the timer is armed: the rhythm goes on in silence, and "talk" needs to start
    // nothing.
    if (this.isSilent) return;
    this.sentences.send([...sentencesOf(now), ...this.vessels.sentences(now, now.timeMs)]);
    this.signalK.send(now, this.vessels.deltas(now, now.timeMs));
  }
}

/**
 * The sounder measures from below the surface, so its depth is the full depth less TRANSDUCER_M.
 */
const sentencesOf = (boat: BoatNow): string[] => [
  gpsSentences.rmc(boat, boat.timeMs),
  gpsSentences.gga(boat, boat.timeMs),
  busSentences.hdt(boat),
  busSentences.dpt(boat.depthM - TRANSDUCER_M),
  busSentences.mwv(boat.wind.angleDeg, boat.wind.speedMps),
  busSentences.mwd(boat.trueWind.fromDeg, boat.trueWind.speedMps),
  busSentences.mtw(boat.waterC),
  busSentences.baro(boat.pressureHpa),
];

/**
 * The wind told here is the one felt aboard, the same that MWV sends, not the true wind.
 */
function described({ lat, lon, speedMps, courseDeg, depthM, wind }: BoatNow): string {
  const where = `${lat.toFixed(5)}, ${lon.toFixed(5)}`;
  const way = `${(speedMps / KNOT_MPS).toFixed(1)} kn towards ${courseDeg.toFixed(0)}°`;
  return `${where}, ${way}, ${depthM.toFixed(1)} m deep, wind ${(wind.speedMps / KNOT_MPS).toFixed(0)} kn`;
}
