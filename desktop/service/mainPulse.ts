// Ends a main process that hangs while a watch is set: it sounds no alarm, and the next one does.

/** The main process says something at least this often. */
export const PULSE_MS = 5000;
const SILENT_LOOKS = 12;

export interface MainPulseOptions {
  readonly isWatching: () => boolean;
  readonly end: () => void;
}

export class MainPulse {
  private readonly options: MainPulseOptions;
  /** Counted, not timed: a computer that sleeps looks at nothing. */
  private silentLooks = 0;
  private looking: NodeJS.Timeout | undefined;

  constructor(options: MainPulseOptions) {
    this.options = options;
  }

  heard(): void {
    this.silentLooks = 0;
    this.looking ??= setInterval(() => this.look(), PULSE_MS).unref();
  }

  private look(): void {
    this.silentLooks += 1;
    if (this.silentLooks > SILENT_LOOKS && this.options.isWatching()) this.options.end();
  }
}
