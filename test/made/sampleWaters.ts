// The sample waters, served on this computer to the tests of one file.
import { afterAll, afterEach, beforeAll, vi } from "vitest";
import { type DataServer, serveData } from "../../standin/data/server.ts";
import { madeBlockDevice } from "./madeBlockDevice.ts";

/** Made once, outside the tests. Each test begins with a service in order, and with nothing asked for. */
export class SampleWaters {
  asked: string[] = [];
  /** Closed after the test. */
  readonly open: { close(): void }[] = [];
  private started: DataServer | undefined;

  constructor() {
    beforeAll(async () => {
      vi.spyOn(console, "warn").mockImplementation(() => undefined);
      this.started = await serveData({ heard: (path) => this.asked.push(path) });
    }, 120_000);
    afterEach(() => {
      for (const one of this.open.splice(0)) one.close();
      Object.assign(this.service, { fault: undefined, faulty: /^/, release: "first" });
      this.asked = [];
    });
    afterAll(() => this.started?.close());
  }

  /** The switches for what can go wrong. */
  get service(): DataServer["service"] {
    return this.server.service;
  }

  /** The data root. */
  get origin(): string {
    return this.server.origin;
  }

  /** A device that reads them, with a disk of its own. */
  device(open = this.open) {
    return madeBlockDevice(this.origin, open);
  }

  private get server(): DataServer {
    if (!this.started) throw new Error("the sample waters are not served yet");
    return this.started;
  }
}
