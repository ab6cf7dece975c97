// Looks for what may keep a sleeping crew from being woken by this computer, while a watch is set.
import type { Hindrance, SoundHindrance } from "../src/coreHost/hostMessages.ts";

export interface HindrancesOptions {
  readonly askSound: () => Promise<SoundHindrance | null>;
  /** Told when something changed. */
  readonly tell: (found: readonly Hindrance[]) => void;
}

/** Somebody who turned the volume up wants to see that it helped. */
const ASK_MS = 10_000;

export class WatchHindrances {
  private readonly options: HindrancesOptions;
  private sound: SoundHindrance | null = null;
  private system: readonly Hindrance[] = [];
  private told = "[]";
  private asking: NodeJS.Timeout | undefined;

  constructor(options: HindrancesOptions) {
    this.options = options;
  }

  watch(isSet: boolean): void {
    clearInterval(this.asking);
    this.asking = undefined;
    this.sound = null;
    this.system = [];
    this.tell();
    if (!isSet) return;
    this.asking = setInterval(() => this.askSound(), ASK_MS).unref();
    void this.askSound();
  }

  /** What the system does in spite of the watch. */
  systemDoes(found: readonly Hindrance[]): void {
    this.system = found;
    this.tell();
  }

  private async askSound(): Promise<void> {
    const sound = await this.options.askSound();
    if (this.asking === undefined) return;
    this.sound = sound;
    this.tell();
  }

  private tell(): void {
    const found = [...(this.sound === null ? [] : [this.sound]), ...this.system];
    const text = JSON.stringify(found);
    if (text === this.told) return;
    this.told = text;
    this.options.tell(found);
  }
}
