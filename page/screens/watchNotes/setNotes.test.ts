/*
 * Drives SetNotes without a DOM: the mocked `html` keeps the values of the last line drawn, and
 * the mocked View draws at once. Pressing a button is thus calling a function out of `press`, and
 * `told` says which note has its turn.
 */
import { expect, test, vi } from "vitest";
import { SetNotes } from "./setNotes.ts";

/**
 * Holds the handlers of the last line drawn, in template order: `press[0]` dismisses, and an
 * answer's `run` would follow it. When no line is drawn, the old values stay.
 */
let press: (() => void)[] = [];
let said: unknown[] = [];
vi.mock("lit-html", async (importActual) => ({
  ...(await importActual<object>()),
  html: (_: unknown, ...values: unknown[]) => {
    said = values;
    press = values.filter((value): value is () => void => typeof value === "function");
    return values;
  },
}));
vi.mock("../../elements/view.ts", () => ({
  View: class {
    /**
     * SetNotes sets `className` on it, so an object has to be there.
     */
    root = {};
    drawNow: () => void;
    constructor(draw: () => void) {
      this.drawNow = draw;
    }
  },
}));

test("what is said at Set comes one by one, the gravest first, and once for an anchor", () => {
  const notes = new SetNotes(() => {});
  for (const name of ["notify", "screen", "tab"] as const) notes.show(name, { words: name });
  const told = [notes.told];
  notes.setAnchored(true);
  // Each press dismisses the note just recorded: tab, then screen, then notify.
  for (let i = 0; i < 3; i += 1) {
    told.push(notes.told);
    press[0]?.();
  }
  // Taking a note away and showing it with new words does not undo its dismissal; only a change of
  // `isAnchored` does, as the next lines show.
  notes.show("screen", null);
  notes.show("screen", { words: "again" });
  told.push(notes.told);
  notes.setAnchored(false);
  notes.setAnchored(true);
  told.push(notes.told);
  expect(told).toEqual([undefined, "tab", "screen", "notify", undefined, "tab"]);
});

test("while the alarm is off nothing else is said of the watch, and then what was not answered yet", () => {
  const notes = new SetNotes(() => {});
  for (const name of ["screen", "tab"] as const) notes.show(name, { words: name });
  notes.setAnchored(true);
  press[0]?.();
  // Still anchored, so the dismissed "tab" stays dismissed and "screen" is next once the alarm is
  // on.
  notes.setAnchored(true, false);
  const whileOff = notes.told;
  notes.setAnchored(true);
  expect([whileOff, notes.told]).toEqual([undefined, "screen"]);
});

test("while she drags nobody is asked anything, and warnings stay", () => {
  const notes = new SetNotes(() => {});
  notes.show("size", { words: "How long is she?", answer: { words: "Enter", run: () => {} } });
  notes.setAnchored(true, true, true);
  const asked = notes.told;
  notes.show("sound", { words: "sound" });
  const warned = notes.told;
  // Dragging falls back to false, and "size" goes before "sound" again.
  notes.setAnchored(true);
  expect([asked, warned, notes.told]).toEqual([undefined, "sound", "size"]);
});

test("a line that stands reads in the language that is chosen now", () => {
  const notes = new SetNotes(() => {});
  let words = "Hold skærmen tændt";
  notes.show("screen", { words: () => words });
  notes.setAnchored(true);
  words = "Håll skärmen tänd";
  // Off and on again, because repeating the same state would return before drawing.
  notes.setAnchored(true, false);
  notes.setAnchored(true);
  expect(said).toContain(words);
});
