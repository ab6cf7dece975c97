// The crew's local-network line of this computer, as the core asks for it and hears of it.

import type { CrewLine } from "../src/coreHost/webRequestPerformer.ts";
import { errorMessage } from "../src/errorMessage.ts";
import type { CoreInput } from "../src/watch/input.ts";

export interface CrewLanService {
  /** Answers why it could not start, or nothing. */
  start(): Promise<string | undefined>;
  stop(): void;
  networkChanged(): void;
  send(line: string, to?: readonly string[]): unknown;
  keep(address: string): void;
}

export interface CrewLanEvents {
  line(line: string, from: string): void;
  peers(count: number, addresses: readonly string[]): void;
}

export type MakeCrewLan = (events: CrewLanEvents) => CrewLanService;

export interface CrewLineOptions {
  readonly make: MakeCrewLan;
  /**
   * Called at each start, before the service is made or started, even if that start then fails.
   */
  readonly beforeListen: (why: string) => void;
  readonly input: (input: CoreInput) => void;
}

export class CrewLineOfCore implements CrewLine {
  private readonly options: CrewLineOptions;
  /** Made at the first start. */
  private lan: CrewLanService | undefined;
  private isWanted = false;

  constructor(options: CrewLineOptions) {
    this.options = options;
  }

  /**
   * A service that fails to start does not reject this promise: the core hears of the failure as a
   * state input.
   */
  async start(): Promise<void> {
    const { make, beforeListen, input } = this.options;
    beforeListen("the crew line");
    this.lan ??= make({
      line: (line, from) => input({ kind: "lan", event: "line", line, from }),
      peers: (count, addresses) => input({ kind: "lan", event: "peers", count, addresses }),
    });
    // Set before the wait, so that a stop during it can clear the flag. Set afterwards, it would
    // undo that stop.
    this.isWanted = true;
    // A rejection is turned into a reason here and then takes the same path as a reason that the
    // service answers itself.
    const error = await this.lan.start().catch(errorMessage);
    // A start that a stop has overtaken is taken back.
    if (!this.isWanted) this.lan.stop();
    else if (error === undefined) input({ kind: "lan", event: "state", running: true });
    else input({ kind: "lan", event: "state", running: false, error });
  }

  /**
   * Tells the core at once, even if the line never ran. A start still waiting then reports
   * nothing, unless a newer start wants the line again.
   */
  stop(): void {
    this.close();
    this.options.input({ kind: "lan", event: "state", running: false });
  }

  send(line: string, to: readonly string[] | undefined): void {
    this.lan?.send(line, to);
  }

  keep(address: string): void {
    this.lan?.keep(address);
  }

  networkChanged(): void {
    this.lan?.networkChanged();
  }

  /**
   * Stops without telling the core, unlike stop. The service is kept, so a later start uses the
   * same one.
   */
  close(): void {
    this.isWanted = false;
    this.lan?.stop();
  }
}
