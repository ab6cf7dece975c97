// Says words with the browser's speech, one text at a time.
import { type Lang, langOf } from "../../src/i18n/languages.ts";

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

type Voice = Pick<SpeechSynthesisVoice, "lang" | "default" | "localService">;

/**
 * The voice for words in a language. One on the device goes first: at anchor there may be no network. Where it has none
 * of that language, the one it speaks with otherwise: an alarm's word that a foreign voice garbles is understood by nobody.
 */
export function voiceFor<V extends Voice>(voices: readonly V[], lang: Lang): V | undefined {
  const best = (fits: (voice: V) => boolean) => {
    const fitting = voices.filter(fits);
    const local = fitting.filter((voice) => voice.localService);
    return local.find((voice) => voice.default) ?? local[0] ?? fitting[0];
  };
  return (
    best((voice) => langOf(voice.lang) === lang) ??
    best((voice) => voice.default && langOf(voice.lang) !== null) ??
    best((voice) => langOf(voice.lang) === "en")
  );
}

const voicesNow = () => ("speechSynthesis" in window ? speechSynthesis.getVoices() : []);

export class Speaker {
  private now: { readonly saying: Saying; timer: number } | undefined;
  /** Somebody relies on hearing the depth as it changes. */
  saysDepths = false;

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

  /** The tag of the voice that words for readers of that language are said with; null while none is known. */
  voiceTag(lang: Lang): string | null {
    return voiceFor(voicesNow(), lang)?.lang ?? null;
  }

  onVoices(hear: () => void): void {
    if ("speechSynthesis" in window) speechSynthesis.addEventListener("voiceschanged", hear);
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
    words.voice = voiceFor(voicesNow(), langOf(saying.lang) ?? "en") ?? null;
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
