// The watch state as its JSON text, put together from the texts of its sections: only those that changed are written anew.
import type { WatchState } from "../watch/watchState.ts";

interface KeptText {
  readonly section: unknown;
  readonly text: string;
}

/** A section that did not change is the same object as before. */
export class SectionTexts {
  private readonly kept = new Map<string, KeptText>();

  of(state: WatchState | null): string {
    if (state === null) return "null";
    const members: string[] = [];
    for (const [name, section] of Object.entries(state)) {
      if (section === undefined) continue;
      let kept = this.kept.get(name);
      if (kept === undefined || kept.section !== section) {
        kept = { section, text: `${JSON.stringify(name)}:${JSON.stringify(section)}` };
        this.kept.set(name, kept);
      }
      members.push(kept.text);
    }
    return `{${members.join(",")}}`;
  }
}
