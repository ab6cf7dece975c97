// Looks for updates, and lets one be installed only while no watch runs.
import { errorMessage } from "../src/errorMessage.ts";
import type { UpdateFacility } from "./shell/desktopShell.ts";

export interface UpdatesHost {
  /** A watch is armed or an alarm is up. */
  readonly busy: () => boolean;
  readonly log: (line: string) => void;
  /** Asks the user whether to restart now. */
  readonly offer: (version: string) => Promise<boolean>;
}

const FIRST_CHECK_MS = 60_000;
const CHECK_EVERY_MS = 6 * 60 * 60_000;

export class Updates {
  private readonly facility: UpdateFacility;
  private readonly host: UpdatesHost;
  /** The version that waits to be installed. */
  private ready: string | undefined;
  private isAsking = false;

  constructor(facility: UpdateFacility, host: UpdatesHost) {
    this.facility = facility;
    this.host = host;
    facility.installAtQuit(false);
    facility.on("available", () => this.attempt(facility.download()));
    facility.on("downloaded", (version) => {
      this.ready = version;
      this.busyChanged();
    });
    facility.on("error", (error) => this.failed(error));
  }

  start(): void {
    setTimeout(() => this.check(), FIRST_CHECK_MS).unref();
    setInterval(() => this.check(), CHECK_EVERY_MS).unref();
  }

  busyChanged(): void {
    this.facility.installAtQuit(this.ready !== undefined && !this.host.busy());
    this.offerIfIdle();
  }

  check(): void {
    if (this.ready === undefined) this.attempt(this.facility.check());
  }

  private async offerIfIdle(): Promise<void> {
    const { ready, host } = this;
    if (ready === undefined || this.isAsking || host.busy()) return;
    this.isAsking = true;
    try {
      // An alarm may have begun while the question stood.
      if ((await host.offer(ready)) && !host.busy()) this.facility.quitAndInstall();
    } finally {
      this.isAsking = false;
    }
  }

  private attempt(work: Promise<void>): void {
    work.catch((error: unknown) => this.failed(error));
  }

  private failed(error: unknown): void {
    this.host.log(`update check failed: ${errorMessage(error)}`);
  }
}
