// Says words with the browser's speech, one text at a time.

export interface Saying {
  readonly text: string;
  /** A language tag. */
  readonly lang: string;
  /** From 0 to 1. */
  readonly volume?: number;
  readonly onStart?: () => void;
  /** Called once: said, cut off, or not said at all. */
  readonly onEnd?: () => void;
}

/** Some browsers never tell of an utterance's end, or of one that they refuse. */
const UNSTARTED_MS = 4000;
const UNENDED_MS = 30_000;
const VOICES_MS = 3000;

export class Speaker {
  private now: { readonly saying: Saying; timer: number } | undefined;

  get isSpeaking(): boolean {
    return this.now !== undefined;
  }

  /** Whether this browser can speak. Voices may come a little after the page. */
  async ready(): Promise<boolean> {
    if (!("speechSynthesis" in window)) return false;
    if (speechSynthesis.getVoices().length > 0) return true;
    await new Promise((resolve) => {
      speechSynthesis.addEventListener("voiceschanged", resolve, { once: true });
      setTimeout(resolve, VOICES_MS);
    });
    return speechSynthesis.getVoices().length > 0;
  }

  /** Cuts off what is being said. Answers how to cut this off. */
  say(saying: Saying): () => void {
    this.stop();
    if (!("speechSynthesis" in window)) {
      saying.onEnd?.();
      return () => {};
    }
    const words = new SpeechSynthesisUtterance(saying.text);
    words.lang = saying.lang;
    words.volume = saying.volume ?? 1;
    const now = { saying, timer: 0 };
    const end = () => {
      if (this.now === now) this.end();
    };
    now.timer = window.setTimeout(end, UNSTARTED_MS);
    this.now = now;
    words.onstart = () => {
      if (this.now !== now) return;
      clearTimeout(now.timer);
      now.timer = window.setTimeout(end, UNENDED_MS);
      saying.onStart?.();
    };
    words.onend = end;
    words.onerror = end;
    speechSynthesis.speak(words);
    return end;
  }

  stop(): void {
    if (this.now !== undefined) this.end();
  }

  private end(): void {
    const { now } = this;
    if (now === undefined) return;
    clearTimeout(now.timer);
    this.now = undefined;
    speechSynthesis.cancel();
    now.saying.onEnd?.();
  }
}
