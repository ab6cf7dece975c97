/*
 * Drives a real DestinationCard through a small fake of the task panel, which keeps the current
 * task's name and calls the card back when its form loses the panel. One test follows typed words
 * through each way a form can end, the other follows the pin through opening, hiding, tapping and
 * dismissal. Both read plain arrays that the callbacks fill, so order and number of calls count as
 * much as values.
 */
import { expect, test } from "vitest";
import type { LatLon } from "../../../src/geo.ts";
import { Listeners } from "../../../storage/listeners.ts";
import { DestinationCard } from "./destinationCard.ts";

/** One panel, as the page has it. */
function madeCard() {
  const pins: (LatLon | null)[] = [];
  const closing = new Listeners<void>();
  let closed = () => {};
  const tasks = {
    ...{ closing, current: null as string | null, panel: { show: () => {} } as never },
    open(name: string) {
      const left = tasks.current;
      tasks.current = name;
      if (left === "form" && name !== "form") closed();
    },
    close() {
      // `closing` is told before the form's own callback: only so does the card know in time that
      // the user left, and drop the words.
      closing.tell();
      const left = tasks.current;
      tasks.current = null;
      if (left === "form") closed();
    },
    onClose(_: string, hear: () => void) {
      closed = hear;
      return () => {};
    },
  };
  return { tasks, pins, card: new DestinationCard({ tasks, pin: (at) => pins.push(at), shown: () => {} }) };
}

const SPOT = { lat: 38, lon: 20 };

test("a form ends once, and only words that were left behind come back", () => {
  const { card, tasks } = madeCard();
  const ends: string[] = [];
  const open = (value = "") => {
    const field = { value } as HTMLInputElement;
    const words = { key: "k", fields: [field] };
    const end = card.openForm({
      title: "",
      parts: [],
      words,
      dismissed: "left",
      done: (how: string) => ends.push(how),
    });
    return { field, end };
  };
  const first = open("start");
  first.field.value = "typed";
  // Another task takes the panel.
  tasks.open("anchor");
  // The form had already ended with "left" when "anchor" took the panel, so this late end adds
  // nothing.
  first.end("sent");
  expect([ends, card.isOpen]).toEqual([["left"], false]);

  const second = open("start");
  expect(second.field.value).toBe("typed");
  tasks.close();
  // Closing the panel dropped "typed". This third form is dismissed unchanged, so it keeps no
  // words either.
  expect(open("start").field.value).toBe("start");
  card.dismiss();
  const last = open("start");
  last.field.value = "more";
  last.end("sent");
  expect(open("start").field.value).toBe("start");
  // Five forms were opened, but the last is still open: four ends.
  expect(ends).toEqual(["left", "left", "left", "sent"]);
});

test("a tap moves the pin that is shown", () => {
  const { card, pins } = madeCard();
  const moves: LatLon[] = [];
  const form = { title: "", parts: [], dismissed: null, done: () => {} };
  card.openForm(form);
  expect(card.takesTaps).toBe(false);
  card.openForm({ ...form, at: SPOT, moved: (at) => moves.push(at) });
  card.showPin(false);
  card.tap({ lat: 1, lon: 1 });
  card.showPin(true);
  card.tap({ lat: 2, lon: 2 });
  expect(moves).toEqual([{ lat: 2, lon: 2 }]);
  // The hidden pin gives the null, and the tap at 1 1 leaves no trace.
  expect(pins.slice(-4)).toEqual([SPOT, null, SPOT, { lat: 2, lon: 2 }]);
  card.dismiss();
  expect([pins.at(-1), card.takesTaps]).toEqual([null, false]);
});
