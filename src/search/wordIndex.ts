// The words of a list of things by number: what is typed is compared once with each different word, not with each thing.
import { afterWord, isSaint, nearMiss, searchWords } from "./searchWords.ts";

/** What is looked through. */
export interface Searchable {
  readonly title: string;
  /** What it is found by, as `searchWords` cuts it: the title's words and others. */
  readonly words: readonly string[];
}

/** Best first: the title starts with the words, it or something else about the thing has them, or nearly so. */
export type MatchLevel = "starts" | "word" | "slip";

/** What a typed word is to one of the list: nothing, a slip, or its beginning. */
const SLIP = 1;
const BEGINNING = 2;
/** Beside those: the typed word goes on where this one ends, as if a blank were missing. */
const OPENS = 4;

interface TypedWord {
  readonly text: string;
  /** By the number of each word. */
  readonly like: Uint8Array;
  /** The words that begin with it and its neighbour as one: "l'orient" is Lorient. */
  readonly joined: readonly ReadonlySet<number>[];
}

export class WordIndex {
  private readonly things: readonly Searchable[];
  private readonly numbers = new Map<string, number>();
  private readonly texts: string[] = [];
  /** The numbers of all things' words, one thing behind the other, and where each thing ends. */
  private readonly words: Int32Array;
  private readonly wordEnds: Int32Array;
  /** The same of the titles that were asked for: cutting up thousands takes longest of all. */
  private readonly titles: number[] = [];
  private readonly titleStarts: Int32Array;
  private readonly titleLengths: Int32Array;

  constructor(things: readonly Searchable[]) {
    this.things = things;
    this.wordEnds = new Int32Array(things.length);
    this.titleStarts = new Int32Array(things.length).fill(-1);
    this.titleLengths = new Int32Array(things.length);
    const words: number[] = [];
    for (let i = 0; i < things.length; i += 1) {
      for (const word of things[i]?.words ?? []) words.push(this.numberOf(word));
      this.wordEnds[i] = words.length;
    }
    this.words = Int32Array.from(words);
  }

  /** Calls for each thing that has something like every typed word. */
  match(typed: readonly string[], common: ReadonlySet<string>, take: (at: number, level: MatchLevel) => void): void {
    if (typed.length === 0) return;
    const pairs = typed.slice(1).map((one, i) => this.beginningWith(`${typed[i]}${one}`));
    const asked = typed.map(
      (text, i): TypedWord => ({
        ...{ text, like: this.likenesses(text) },
        joined: [pairs[i - 1], pairs[i]].filter((pair) => pair !== undefined && pair.size > 0) as ReadonlySet<number>[],
      }),
    );
    const startsTitle = this.titleTest(typed, asked.at(-1)?.like, common);
    for (let i = 0; i < this.wordEnds.length; i += 1) {
      const likeness = this.leastLikeness(i, asked);
      if (likeness === 0) continue;
      take(i, likeness === SLIP ? "slip" : startsTitle(i) ? "starts" : "word");
    }
  }

  private numberOf(word: string): number {
    const known = this.numbers.get(word);
    if (known !== undefined) return known;
    this.numbers.set(word, this.numbers.size);
    this.texts.push(word);
    return this.numbers.size - 1;
  }

  private beginningWith(text: string): ReadonlySet<number> {
    const found = new Set<number>();
    for (const [at, word] of this.texts.entries()) if (word.startsWith(text)) found.add(at);
    return found;
  }

  private likenesses(typed: string): Uint8Array {
    const { texts } = this;
    const like = new Uint8Array(texts.length);
    const typedSaint = isSaint(typed);
    for (let at = 0; at < texts.length; at += 1) {
      const word = texts[at] ?? "";
      if (word.startsWith(typed) || (typedSaint && isSaint(word))) like[at] = BEGINNING;
      else like[at] = (nearMiss(typed, word) ? SLIP : 0) | (afterWord(typed, word) === null ? 0 : OPENS);
    }
    return like;
  }

  /** Of the typed word that the thing's words are least like. */
  private leastLikeness(thing: number, asked: readonly TypedWord[]): number {
    const { words, wordEnds } = this;
    const from = thing === 0 ? 0 : (wordEnds[thing - 1] ?? 0);
    const end = wordEnds[thing] ?? 0;
    let least = BEGINNING;
    for (const typed of asked) {
      const { like } = typed;
      let best = 0;
      for (let at = from; at < end; at += 1) best = Math.max(best, like[words[at] ?? 0] ?? 0);
      if (best >= OPENS || typed.joined.length > 0) best = this.likenessAcross(typed, from, end);
      if (best < least) least = best;
      if (least === 0) break;
    }
    return least;
  }

  /** Where words of the thing, or those that were typed, may have to be read as one. */
  private likenessAcross({ text, like, joined }: TypedWord, from: number, end: number): number {
    let best = 0;
    for (let at = from; at < end; at += 1) {
      const word = this.words[at] ?? 0;
      const likeness = like[word] ?? 0;
      const isJoined = joined.some((pair) => pair.has(word)) || (likeness >= OPENS && this.goesOn(text, at, end));
      best = Math.max(best, isJoined ? BEGINNING : likeness % OPENS);
    }
    return best;
  }

  /** Whether the thing's words from there on, written as one, begin with it. */
  private goesOn(typed: string, from: number, end: number): boolean {
    let rest: string | null = typed;
    for (let at = from; at < end && rest !== null; at += 1) {
      const word = this.texts[this.words[at] ?? 0] ?? "";
      if (word.startsWith(rest)) return true;
      rest = afterWord(rest, word);
    }
    return false;
  }

  /** "bay" and "west" both start "Bay of West": common words may be left out. */
  private titleTest(
    typed: readonly string[],
    lastLike: Uint8Array | undefined,
    common: ReadonlySet<string>,
  ): (thing: number) => boolean {
    const { titles } = this;
    const whole = typed.map((one) => this.numbers.get(one));
    const last = typed.length - 1;
    const isCommon = new Uint8Array(this.numbers.size);
    for (const word of common) {
      const number = this.numbers.get(word);
      if (number !== undefined) isCommon[number] = 1;
    }
    const standsAt = (from: number): boolean => {
      for (let k = 0; k < last; k += 1) if (titles[from + k] !== whole[k]) return false;
      return lastLike?.[titles[from + last] ?? 0] === BEGINNING;
    };
    return (thing) => {
      const start = this.titleStart(thing);
      const end = start + (this.titleLengths[thing] ?? 0);
      for (let from = start; from + last < end; from += 1) {
        if (standsAt(from)) return true;
        if (isCommon[titles[from] ?? 0] !== 1) return false;
      }
      return false;
    };
  }

  private titleStart(thing: number): number {
    const known = this.titleStarts[thing] ?? -1;
    if (known >= 0) return known;
    const start = this.titles.length;
    for (const word of searchWords(this.things[thing]?.title ?? "")) this.titles.push(this.numberOf(word));
    this.titleStarts[thing] = start;
    this.titleLengths[thing] = this.titles.length - start;
    return start;
  }
}
