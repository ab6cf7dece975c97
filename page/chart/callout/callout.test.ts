/*
 * Tests how things under one tap are spread out, from the single steps to the whole. First come
 * the slots around a centre, the shift of that centre away from edges and panels, the matching of
 * things to slots and the placing of labels, each with small numbers. Then arrangeThings, which
 * joins these steps, is run on two phone screens with panels in the way. Most checks ask for
 * properties, such as nothing overlapping, and not for exact places.
 */
import { expect, test } from "vitest";
import { around, type Box, overlaps } from "../../layout/box.ts";
import { arrangeThings } from "./arrangeThings.ts";
import { placeLabels } from "./placeLabels.ts";
import { assignSlots, bestCentre, ringSlots, spreadSlots } from "./ringSlots.ts";

/**
 * Reduces each slot to its direction from the centre: -1, 0 or 1 on each axis. Rounding first
 * drops tiny remainders of the trigonometry, and adding 0 turns -0 into 0, which toEqual would
 * tell apart.
 */
const rounded = (slots: readonly { readonly x: number; readonly y: number }[]) =>
  slots.map(({ x, y }) => [Math.sign(Math.round(x)) + 0, Math.sign(Math.round(y)) + 0]);

test("two stand left and right, three begin straight up, many stand in two rings, and none meet", () => {
  expect(rounded(ringSlots(2, 60, 40, 3))).toEqual([
    [-1, 0],
    [1, 0],
  ]);
  expect(rounded(ringSlots(3, 60, 40, 3))[0]).toEqual([0, -1]);
  for (const n of [3, 8, 9, 12]) {
    const slots = ringSlots(n, 60, 40, 3);
    expect(slots).toHaveLength(n);
    for (const [i, a] of slots.entries()) {
      // Two 60 by 40 buttons with a gap of 3 keep apart if their centres differ by 63 across or by
      // 43 down; one of the two is enough.
      for (const b of slots.slice(0, i)) expect(Math.abs(a.x - b.x) >= 63 || Math.abs(a.y - b.y) >= 43).toBe(true);
    }
  }
  // Of ten slots the first belongs to the inner ring and the fifth to the outer one, so the fifth
  // must lie further out.
  const [first, , , , fifth] = ringSlots(10, 60, 40, 3);
  expect(Math.hypot(fifth?.x ?? 0, fifth?.y ?? 0)).toBeGreaterThan(Math.hypot(first?.x ?? 0, first?.y ?? 0));
});

test("a tap in the corner moves the buttons inward, and off what stands there", () => {
  const slots = ringSlots(4, 60, 40, 3);
  const area = { left: 0, top: 0, right: 800, bottom: 400 };
  const panel = { left: 0, top: 0, right: 300, bottom: 200 };
  // The size passed here is the button with its gap, 60 + 3 by 40 + 3, while the boxes checked
  // below are the bare buttons.
  const { middle } = bestCentre({ x: 5, y: 5 }, slots, { width: 63, height: 43 }, area, [panel]);
  const { x, y } = middle;
  for (const slot of slots) {
    const box = { left: x + slot.x - 30, right: x + slot.x + 30, top: y + slot.y - 20, bottom: y + slot.y + 20 };
    expect([box.left >= 0, box.top >= 0, overlaps(box, panel)]).toEqual([true, true, false]);
  }
  // A tap with room on all sides must stay the exact centre.
  const free = bestCentre({ x: 400, y: 300 }, slots, { width: 63, height: 43 }, area, [panel]);
  expect(free.middle).toEqual({ x: 400, y: 300 });
});

test.each([2, 5, 8, 12])("%d buttons on a low phone lie under nothing that stands there", (n) => {
  const area = { left: 0, top: 0, right: 740, bottom: 360 };
  const blocks = [
    { left: 0, top: 0, right: 625, bottom: 125 },
    { left: 110, top: 280, right: 630, bottom: 360 },
    { left: 685, top: 120, right: 740, bottom: 280 },
  ];
  // The panels leave mainly a band between y 125 and 280, too low for a full ring of buttons 66
  // high, so the slots have to fit the free space. The boxes below take half of 88 and 66 around
  // each centre.
  const { slots, middle } = spreadSlots({ x: 300, y: 200 }, n, { width: 88, height: 66, gap: 3 }, area, blocks);
  const boxes = slots.map((slot) => {
    const [x, y] = [middle.x + slot.x, middle.y + slot.y];
    return { left: x - 44, right: x + 44, top: y - 33, bottom: y + 33 };
  });
  // Compares each button with the panels and with the buttons before it, so that every pair is
  // tested once.
  const covered = boxes.filter((box, i) => [...blocks, ...boxes.slice(0, i)].some((other) => overlaps(box, other)));
  expect(covered).toEqual([]);
});

test("each thing gets the slot on its own side, also where the nearest one is another's", () => {
  const slots = [
    { x: 0, y: -50 },
    { x: 50, y: 0 },
    { x: 0, y: 50 },
    { x: -50, y: 0 },
  ];
  const things = [
    { x: -8, y: 0 },
    { x: 0, y: 9 },
    { x: 9, y: 1 },
    { x: 1, y: -7 },
  ];
  // The result holds a slot index for each thing: the one on the left gets slot 3, the one below
  // slot 2, and so on, however near the tap they lie.
  expect(assignSlots(things, slots, { x: 0, y: 0 })).toEqual([3, 2, 1, 0]);
  const crowded = [
    { x: 40, y: 0 },
    { x: 49, y: 0 },
  ];
  const two = [
    { x: -50, y: 0 },
    { x: 50, y: 0 },
  ];
  // Both things are nearest to the right slot. Sending the one at 40 to the left costs 90 + 1 = 91
  // px in all, the other way round 10 + 99 = 109, so the one further right keeps its side.
  expect(assignSlots(crowded, two, { x: 0, y: 0 })).toEqual([0, 1]);
});

test("a label stands under its sign, beside it where something lies there, and stays where nothing is free", () => {
  const sign: Box = { left: 100, top: 100, right: 130, bottom: 130 };
  const base: Box = { left: 90, top: 132, right: 140, bottom: 148 };
  const forms = [
    { width: 50, height: 16, isWhole: false, room: 40 },
    { width: 90, height: 16, isWhole: true, room: 80 },
  ];
  const label = { sign, base, forms, outward: { x: 1, y: 0 }, isDanger: false };
  const area = { left: 0, top: 0, right: 400, bottom: 400 };
  const room = { area, blocks: [], leaders: [], gap: 3, rowGap: 2 };
  // The wider, whole form wins where there is room: 90 px centred on the sign's middle at 115
  // gives 70 to 160, and its top is rowGap below the sign, 130 + 2.
  expect(placeLabels([label], room)).toEqual([{ form: 1, box: { left: 70, right: 160, top: 132, bottom: 148 } }]);
  // Starts 1 px below the sign, so no label fits underneath. The label moves to the right, 2 px
  // from the sign, with its middle at the sign's own height of 115.
  const under = { left: 0, top: 131, right: 400, bottom: 200 };
  expect(placeLabels([label], { ...room, blocks: [under] })).toEqual([
    { form: 1, box: { left: 132, right: 222, top: 107, bottom: 123 } },
  ]);
  // An upright line at x 200 cuts through the place found above, 132 to 222, so the label has to
  // end before it.
  const leader = [
    { x: 200, y: 0 },
    { x: 200, y: 400 },
  ] as const;
  const [aside] = placeLabels([label], { ...room, blocks: [under], leaders: [leader] });
  expect(aside?.box.right).toBeLessThan(200);
  // With the whole area blocked no form is chosen, but the box is still given, as the base place
  // under the sign.
  expect(placeLabels([label], { ...room, blocks: [area] })).toEqual([{ form: null, box: base }]);
});

test("two labels side by side do not read as one", () => {
  const form = (width: number) => ({ width, height: 17, isWhole: true, room: width });
  const things = [
    { at: { x: 0, y: 0 }, sign: { width: 52, height: 52 }, forms: [form(167)], isDanger: true },
    { at: { x: 20, y: 0 }, sign: { width: 40, height: 40 }, forms: [form(75)], isDanger: false },
  ];
  // The area is given from the tap, here the middle of a screen of 844 by 390.
  const [rock, disc] = arrangeThings(things, { left: -422, top: -195, right: 422, bottom: 195 }, []);
  const { left = 0, right = 0, ...across } = rock?.label.box ?? { top: 0, bottom: 0 };
  // Widens the first label by 5 px on either side, so labels in the same row must stand further
  // apart than that, while labels in different rows may be as close as they like.
  expect(disc && overlaps({ ...across, left: left - 5, right: right + 5 }, disc.label.box)).toBe(false);
});

/**
 * Screen sizes and panels in page coordinates; the test moves them to the tap before use.
 */
const LOW_PHONE = {
  ...{ width: 740, height: 360 },
  blocks: [
    { left: 8, top: 8, right: 622, bottom: 118 },
    { left: 114, top: 288, right: 626, bottom: 352 },
    { left: 688, top: 125, right: 732, bottom: 275 },
    { left: 113, top: 209, right: 158, bottom: 254 },
  ],
};
const PHONE = { width: 390, height: 844, blocks: [{ left: 338, top: 105, right: 382, bottom: 515 }] };

// Six taps across the upright phone with two things each, and on the low one 2, 5, 8 and 12 things
// at three taps each.
test.each([
  ...[15, 60, 90, 125, 200, 330].map((x) => [2, x, 420, PHONE] as const),
  ...[2, 5, 8, 12].flatMap((n) => [120, 350, 600].map((x) => [n, x, 200, LOW_PHONE] as const)),
])("of %d things under a tap at %d, %d a danger says what it is, and nothing is covered", (n, x, y, screen) => {
  const form = (width: number, height: number, isWhole: boolean) => ({ width, height, isWhole, room: width });
  const name = [form(65, 17, true)];
  // Only the last two forms are whole, one in two lines and one in a single long line. The shorter
  // ones fit more easily but do not pass for a danger.
  const danger = [
    form(89, 17, false),
    form(141, 17, false),
    form(89, 34, false),
    form(100, 34, true),
    form(167, 17, true),
  ];
  // The first thing is the danger and has the larger sign. All lie exactly at the tap, so none has
  // a side of its own.
  const things = Array.from({ length: n }, (_, i) => ({
    ...{ at: { x: 0, y: 0 }, sign: i === 0 ? { width: 52, height: 52 } : { width: 40, height: 40 } },
    ...{ forms: i === 0 ? danger : name, isDanger: i === 0 },
  }));
  // arrangeThings counts from the tap: for a tap at 15, 420 the upright screen reaches from -15 to
  // 375 across and from -420 to 424 down.
  const fromTap = ({ left, top, right, bottom }: Box) => ({
    ...{ left: left - x, top: top - y, right: right - x, bottom: bottom - y },
  });
  const area = fromTap({ left: 0, top: 0, right: screen.width, bottom: screen.height });
  const blocks = screen.blocks.map(fromTap);
  const places = arrangeThings(things, area, blocks);
  // A danger without any label falls back to form 0, which is not whole, so that case fails here
  // too.
  expect(danger[places[0]?.label.form ?? 0]?.isWhole).toBe(true);
  const labels = places.map(({ label }) => label.box);
  // Joining all the labels to the area must not make it grow, which means that none sticks out.
  expect(labels.reduce(around, area)).toEqual(area);
  // Only the danger's label has to be clear of everything, along with all the signs; the names of
  // the others may overlap where space runs out.
  const clear = [...labels.slice(0, 1), ...places.map(({ sign }) => sign)];
  for (const [i, box] of clear.entries()) {
    expect([...blocks, ...clear.slice(0, i)].filter((other) => overlaps(other, box))).toEqual([]);
  }
});
