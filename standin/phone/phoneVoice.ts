// The phone's voice: what the core has said is written down, and takes as long as if it were heard.
import { asText, type JsonRecord } from "../../src/json.ts";
import type { HostTimers } from "../../src/watch/host/shell/hostClock.ts";

const CHAR_MS = 70;

export interface PhoneVoiceOptions {
  readonly timers: HostTimers;
  readonly say: (words: string) => void;
  /** Hears the core's "tts" inputs. */
  readonly receive: (raw: object) => void;
}

export class PhoneVoice {
  private readonly options: PhoneVoiceOptions;
  private spoken: { readonly id: string; readonly timer: number | undefined } | undefined;

  constructor(options: PhoneVoiceOptions) {
    this.options = options;
  }

  /** A "speak" request of the core. */
  perform({ op, id, text }: JsonRecord): void {
    if (op === "prepare") this.options.receive({ kind: "tts", event: "ready", ready: true });
    else if (op === "speak") this.speak(asText(id) ?? "", asText(text) ?? "");
    else if (op === "stop" && this.spoken?.id === id) this.end();
  }

  /** Cuts off what is being said. */
  end(): void {
    const { spoken, options } = this;
    if (spoken === undefined) return;
    this.spoken = undefined;
    if (spoken.timer !== undefined) options.timers.clear(spoken.timer);
    options.receive({ kind: "tts", event: "done", id: spoken.id });
  }

  private speak(id: string, text: string): void {
    const { timers, say, receive } = this.options;
    this.end();
    say(`says: ${text}`);
    this.spoken = { id, timer: timers.set(() => this.end(), text.length * CHAR_MS) };
    receive({ kind: "tts", event: "started", id });
  }
}
