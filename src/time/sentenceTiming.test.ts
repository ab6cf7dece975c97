/*
 * Checks when a sentence may be dated by its own UTC label and when its receipt is the better
 * guide, because the receiver holds the label while newer positions go out. Sentences are fed to
 * `time` in the order of a stream, for each answer rests on what came before. `changes` hands out
 * the switches between the two rules since it was last asked. The later tests are streams that
 * look odd but must keep their label, and a limit on what is remembered.
 */
import { describe, expect, test } from "vitest";
import { SentenceTiming, type TimingAnswer, type TimingRequest } from "./sentenceTiming.ts";

const T0 = Date.UTC(2026, 5, 1, 12);
const AT_LABEL: TimingAnswer = { at: "label" };

/** A sentence that came `lateMs` after its label, on clocks that both count from the stream's start. */
function sentence(label: number, lateMs: number, more: Partial<TimingRequest> = {}): TimingRequest {
  // Both `m` and the receipt follow from the label, so the lateness is the same on either clock
  // unless `more` overrides one of them.
  const m = label + lateMs;
  return {
    source: "tcp",
    talker: "GP",
    type: "RMC",
    label: T0 + label,
    m,
    receipt: T0 + m,
    receiptIsGpsTime: true,
    position: undefined,
    ...more,
  };
}

/** Feeds a second's sentences one after the other, and answers each. */
function second(timing: SentenceTiming, i: number, lateMs = 400): TimingAnswer[] {
  // Both sentences bear the label of second `i`, but the RMC comes 500 ms later with a position
  // further on. One label for two positions is the proof of a held one.
  return [
    timing.time(sentence(i * 1000, lateMs, { type: "GGA", position: [`1000.${100 + i}`, "06000.000"] })),
    timing.time(sentence(i * 1000, lateMs + 500, { type: "RMC", position: [`1000.${105 + i}`, "06000.000"] })),
  ];
}

function heldStream(seconds: number): SentenceTiming {
  const timing = new SentenceTiming();
  for (let i = 0; i < seconds; i += 1) second(timing, i);
  return timing;
}

describe("a receiver whose label covers two fixes", () => {
  test("is stamped at its receipt from the sixteenth sentence on", () => {
    const timing = heldStream(15);
    // Fifteen such seconds are not enough yet; the sixteenth turns both sentence types at once.
    expect(timing.changes()).toEqual([]);
    const answers = second(timing, 15);
    expect(answers).toEqual([
      { at: "receipt", delayMs: 250, uncertaintyMs: 150 },
      { at: "receipt", delayMs: 250, uncertaintyMs: 150 },
    ]);
    const changes = timing.changes();
    expect(changes.map(({ sentence, rule }) => [sentence, rule])).toEqual([
      ["GPGGA", "send"],
      ["GPRMC", "send"],
    ]);
    expect(changes[0]?.why).toMatch(/^15 of its UTC seconds each carried two different positions: /);
    // Asking for the changes empties the list.
    expect(timing.changes()).toEqual([]);
  });

  test("has its delay learned after 32 sentences", () => {
    const timing = new SentenceTiming();
    // Every fourth sentence is 100 ms quicker: the median lies 100 ms above the quickest.
    for (let i = 0; i < 48; i += 1) second(timing, i, i % 4 === 0 ? 300 : 400);
    // Learning from the sentences themselves gives the same 250 ms that stood in before there were
    // enough of them.
    expect(second(timing, 48)[0]).toEqual({ at: "receipt", delayMs: 250, uncertaintyMs: 150 });
    expect(timing.time(sentence(49_000, 2400, { type: "GGA" }))).toEqual({
      at: "receipt",
      // Later than a held label explains by 1000 ms: that much was spent on the way.
      delayMs: 1250,
      uncertaintyMs: 150,
    });
  });

  test("goes back to its label when three in a row come too late", () => {
    const timing = heldStream(20);
    // Takes away the two switches to the receipt, so that only the way back is left to compare.
    timing.changes();
    // Each comes 4000 ms late. Less the usual 400 and the 1000 that a held label explains, that is
    // the 2600 ms of the message.
    const late = [20, 21, 22].map((i) => timing.time(sentence(i * 1000, 4000, { type: "GGA" })).at);
    expect(late).toEqual(["receipt", "receipt", "label"]);
    expect(timing.changes()).toEqual([
      {
        source: "tcp",
        sentence: "GPGGA",
        rule: "label",
        why: "its UTC fell 2600 ms further behind than a held label does: the receiver may have lost its fix, or the source or link changed: stamped at its own UTC again until shown otherwise",
      },
    ]);
  });

  test("starts anew after a pause of more than ten seconds", () => {
    for (const [pauseMs, at] of [
      [10_000, "receipt"],
      [10_001, "label"],
    ] as const) {
      const timing = heldStream(20);
      // The last GGA had label 19 000 and the same lateness, so exactly `pauseMs` lies between the
      // two. Ten seconds still belong to the stream.
      expect(timing.time(sentence(19_000 + pauseMs, 400, { type: "GGA" })).at).toBe(at);
    }
  });

  test.each([15_000, -1500])("is none while it comes %d ms after its label: its clock is off", (lagMs) => {
    const timing = new SentenceTiming();
    for (let i = 0; i < 40; i += 1) {
      for (const type of ["GGA", "RMC"]) {
        // Two positions under one label would prove a held label elsewhere. Here the receipt is
        // used from the first sentence on, and no change may be reported.
        const position = [`1000.${100 + i}`, type === "GGA" ? "1.000" : "1.500"] as const;
        const answer = timing.time(sentence(i * 1000, lagMs, { type, position }));
        expect(answer).toEqual({ at: "receipt", delayMs: 0, uncertaintyMs: 150 });
      }
    }
    expect(timing.changes()).toEqual([]);
  });
});

test("what always comes later than a clock may be off is late, where GPS time is known", () => {
  const timing = new SentenceTiming();
  // The 15 s of the test before still pass for a wrong clock, and 21 s do not: the label is kept,
  // and the sentence counts as old.
  for (let i = 0; i < 40; i += 1) expect(timing.time(sentence(i * 1000, 21_000))).toEqual(AT_LABEL);
});

test("a computer's clock that is set by a day proves nothing about a label without a date", () => {
  const timing = new SentenceTiming();
  for (let i = 0; i < 200; i += 1) {
    const label = T0 + i * 1000 - (i < 40 ? 0 : 86_400_000);
    // Only the monotonic time runs on through the leap at 40. Label and receipt go back a day
    // together, so by the wall clock the lateness stays 400 ms.
    const m = i * 1000 + 400;
    expect(timing.time(sentence(0, 0, { type: "GLL", label, m, receipt: label + 400 }))).toEqual(AT_LABEL);
  }
});

test("a link that stalls now and then is no held label", () => {
  const timing = new SentenceTiming();
  for (let i = 0; i < 300; i += 1) {
    // Every half minute, eight sentences wait and come at once; the last of them is in time.
    const stalled = i % 30 >= 22 ? 29 - (i % 30) : 0;
    // The lateness jumps from 300 to 7300 ms and falls back to 300, second by second. Catching up
    // like this must not pass for the held label that is tested further down.
    expect(timing.time(sentence(i * 1000, 300 + stalled * 1000))).toEqual(AT_LABEL);
  }
});

test("on a link that stalls, a position stamped at its receipt is good until the next one comes", () => {
  const timing = heldStream(40);
  for (let i = 40; i < 300; i += 1) {
    const left = 20 - (i % 20);
    // The last three seconds of every twenty wait 3, 2 and 1 s, and so arrive together with the
    // first of the next twenty.
    const stalledMs = left <= 3 ? left * 1000 : 0;
    const [answer] = second(timing, i, 400 + stalledMs);
    if (stalledMs > 0 || answer?.at !== "receipt") continue;
    // Of the five seconds two go for what this device's own clock may be off, and one until the next position.
    expect(answer.delayMs + answer.uncertaintyMs).toBeLessThan(2000);
  }
  // These are the two switches made while the stream was built up; the stalls added none.
  expect(timing.changes()).toHaveLength(2);
});

test("a label that falls behind and catches up is a held one, too", () => {
  const timing = new SentenceTiming();
  // The receiver sends every 1020 ms and labels with the whole second before: it lags up to a second more, then none.
  let label = 0;
  const answers = Array.from({ length: 120 }, (_, i) => {
    const m = i * 1020;
    // Sentence 49 goes out at 49 980 with label 49 000, 980 ms behind; sentence 50 at 51 000 has
    // label 51 000 and is not behind at all. Second 50 is skipped.
    label = Math.floor(m / 1000) * 1000;
    return timing.time(sentence(label, m - label + 300)).at;
  });
  expect(answers.slice(0, 32)).toEqual(Array(32).fill("label"));
  expect(answers.at(-1)).toBe("receipt");
  expect(timing.changes()[0]?.why).toMatch(/^its UTC fell \d+ ms behind the stream and caught up: /);
});

test("a steady receiver keeps its label for good", () => {
  const timing = new SentenceTiming();
  for (let i = 0; i < 2000; i += 1) {
    // Both sentences of a label carry this one position, and their lateness varies by some 50 ms
    // at most, so neither sign of a held label appears.
    const position = [`1000.${i % 1000}`, "1.0"] as const;
    expect(timing.time(sentence(i * 100, 80 + (i % 7) * 9, { position }))).toEqual(AT_LABEL);
    expect(timing.time(sentence(i * 100, 90 + (i % 5) * 9, { type: "GGA", position }))).toEqual(AT_LABEL);
  }
});

test("made-up talkers do not pile up", () => {
  const timing = new SentenceTiming();
  for (let i = 0; i < 5000; i += 1) {
    timing.time(sentence(i, 0, { talker: `T${i}`, position: [String(i), "0"] }));
  }
  // The map is private, and no answer shows its size, so the test reaches in by a cast. Renaming
  // the field breaks this test alone.
  const held = timing as unknown as { talkers: Map<string, unknown> };
  expect(held.talkers.size).toBeLessThanOrEqual(64);
});
