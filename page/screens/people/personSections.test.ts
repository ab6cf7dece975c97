/*
 * Tests what PersonSections tells the owner of a profile and what it tells others, and where a
 * press on a boat leads. The sections are rendered and turned into plain text, which the tests
 * search for words. Their data comes from the shared voyageReads entry of "ben", which outlasts a
 * single test, so each test sets it before rendering. The import of the page globals stands first
 * because modules run in the order of their imports.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import type { PersonVoyages } from "../../../src/social/personVoyages.ts";
import { pressesIn, said } from "../../../test/made/said.ts";
import { logReads } from "../../model/social/logReads.ts";
import { voyageReads } from "../../model/social/voyageReads.ts";
import { PersonSections } from "./personSections.ts";

const MAY = Date.parse("2026-05-01T12:00:00Z");
const boat = { vessel: "v", name: "Solveig", cover: null, fromMs: MAY, toMs: null, hidden: false };
/**
 * One boat that is shown and one that is hidden, so that a single render can tell the two apart.
 */
const voyages = {
  boats: [boat, { ...boat, vessel: "w", name: "Pimienta", hidden: true }],
  ...{ trips: [], names: new Map(), readAtMs: MAY },
};

/**
 * Openers that do nothing, with every boat on the chart; a test replaces only what it looks at.
 */
const HOST = {
  ...{ openTrip() {}, openBoat() {}, showBoat: () => true, openEntry() {}, write() {} },
  hideBoat: async () => ({ ok: true }),
};

/**
 * Builds new sections on each call, so that nothing but the shared stores carries over between the
 * two points of view.
 */
function pageOf(isOwn: boolean): string {
  const sections = new PersonSections(HOST, () => {});
  const person = { id: "ben", name: "Ben", isOwn };
  return `${said(sections.map(person))} ${said(sections.template(person))}`;
}

test("others see what somebody shows, who in turn sees what is hidden", () => {
  voyageReads.of("ben").set(voyages);
  expect(pageOf(false)).toContain("Solveig");
  // Each phrase is checked from both sides: its absence for others would prove little if the owner
  // did not see it either.
  for (const words of ["Pimienta", "Hide from my profile", "No trips yet", "Your log"]) {
    expect(pageOf(false)).not.toContain(words);
    expect(pageOf(true)).toContain(words);
  }
  expect(pageOf(true)).toContain("Hidden from your profile Show");
  // Whether there are photos is not known yet.
  expect(pageOf(true)).not.toContain("once you say yes");
});

test("only whose trip it is reads that others see it once the boat has sailed on: whoever sees it does already", () => {
  const trip = { id: "t", vessel: "v", startMs: MAY, endMs: MAY, sketch: [], hidden: false };
  voyageReads.of("ben").set({ ...voyages, trips: [trip] });
  const waits = "once the boat has sailed on";
  // The results stand in the order others, owner: only the second may contain the words.
  expect([false, true].map((isOwn) => pageOf(isOwn).includes(waits))).toEqual([false, true]);
  expect(pageOf(false)).toContain("1 trip");
});

// With a trip aboard the boat the press opens that trip; with no trips it opens the boat herself.
test.each([
  [[{ id: "t", vessel: "v" }], "trip t"],
  [[], "boat v"],
])("a boat that is not on the chart shows a voyage aboard her, or what she tells of herself: %o", (trips, shown) => {
  // The cast is needed because these trips have only an id and a vessel.
  voyageReads.of("ben").set({ ...voyages, boats: [boat], trips } as unknown as PersonVoyages);
  const opened: string[] = [];
  const host = {
    ...{ ...HOST, showBoat: () => false },
    // These come after the spread of HOST and so replace its openers, noting which one was called
    // and with what id.
    openTrip: (id: string) => void opened.push(`trip ${id}`),
    openBoat: (id: string) => void opened.push(`boat ${id}`),
  };
  const [open] = pressesIn(new PersonSections(host, () => {}).template({ id: "ben", name: "Ben", isOwn: false }));
  open?.();
  expect(opened).toEqual([shown]);
});

test("who shows it to friends only shows a stranger nothing of it", () => {
  voyageReads.of("ben").set(null);
  vi.spyOn(logReads, "log").mockReturnValue([]);
  // Compared as a whole and not searched for a phrase, so that any further text, such as a
  // heading, would fail the test.
  expect(pageOf(false).trim()).toBe("Ben shows their trips, boats and log to friends and crew only.");
});
