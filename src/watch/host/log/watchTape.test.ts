/*
 * Builds rows with tapeRow, so redaction has run before the writer sees anything. One writer and
 * one reader then go through the same lines in the same order, because each holds the row before
 * and a delta has a meaning only against that row. The later cases leave the tape aside and look
 * at what redaction keeps of a row.
 */
import { expect, test } from "vitest";
import { tapeRow } from "./tapeRedaction.ts";
import { WatchTapeReader, WatchTapeWriter } from "./watchTape.ts";

/**
 * One number serves both clocks. With the default, rows differ only in input and output, so
 * neither clock shows up in the deltas below.
 */
const row = (input: object, output: object | null = null, t = 1) =>
  tapeRow(t, t, JSON.stringify(input), output && JSON.stringify(output), null);

test("what was written reads back, and only changes are written", () => {
  const [writer, reader] = [new WatchTapeWriter(), new WatchTapeReader()];
  const rows = [
    row({ kind: "nmea", t: 5, sentence: "$A B*00", host: { a: 1, b: { c: [1] } } }, { log: [1], wakeAt: null }),
    row({ kind: "nmea", t: 6, sentence: "$A B*00", host: { a: 1, b: { c: [1, 2] } } }, { log: [1], wakeAt: 5 }),
    row({ kind: "wake", host: { a: 1 } }),
    row({ kind: "wake", host: { a: 1 } }),
  ];
  // Going through JSON text gives the reader what a parsed line of a file would give, and no
  // object shared with the writer.
  const lines = rows.map((one) => JSON.parse(JSON.stringify(writer.write(one))));
  expect(lines[0].tape).toBe(1);
  // The time is folded into the sentence, so 5 to 6 rewrites that one text. Lists are not compared
  // item by item: `c` comes whole, while `log`, equal as JSON, is left out.
  expect(lines[1]).toEqual({ input: { nmea: "6 $A B*00", host: { b: { c: [1, 2] } } }, output: { wakeAt: 5 } });
  // The short form of a sentence has no `kind`, so the step to "wake" removes `nmea` and adds
  // `kind`.
  expect(lines[2]).toEqual({
    $remove: ["output"],
    input: { $remove: ["nmea"], kind: "wake", host: { $remove: ["b"] } },
  });
  expect(lines[3]).toEqual({});
  // All rows are collected before they are compared, so this also fails if the reader hands out
  // its own row, which later deltas change. The blank inside "$A B*00" survives because the reader
  // splits at the first one only.
  expect(lines.map((line) => reader.read(line))).toEqual(rows);
  writer.reset();
  expect(writer.write(row({}))).toHaveProperty("tape");
  expect(() => new WatchTapeReader().read(lines[1])).toThrow("watch tape missing segment header");
  expect(() => new WatchTapeReader().read({ tape: 2, row: {} })).toThrow("unknown watch tape header");
});

const SECRET = "s3cret";

// A case without an output passes undefined, for which `row` puts its default null.
test.each<[string, object, object?]>([
  [
    "a start",
    {
      kind: "core-start",
      snapshot: { instruments: { link: { token: SECRET } } },
      execution: { calls: { power: { running: { instruments: { token: SECRET } } } } },
    },
  ],
  ["a sign-in", { kind: "command", cmd: { type: "crew.session", session: { accessToken: SECRET } } }],
  ["a message", { kind: "command", cmd: { type: "chat.send", thread: "t", body: SECRET } }],
  ["a link", { kind: "command", cmd: { type: "instruments.link", link: { token: SECRET } } }],
  ["a block", { kind: "command", cmd: { type: "blocks.give", bin: SECRET } }],
  ["an answer", { kind: "fetched", body: SECRET, bin: SECRET }],
  ["a live topic", { kind: "socket", data: SECRET, bin: SECRET }],
  ["the phone's own record", { kind: "power", running: { instruments: { token: SECRET } } }],
  [
    "requests",
    {},
    {
      state: { chat: SECRET },
      requests: [
        { kind: "http", url: `https://a.example/x?qmp=${SECRET}&b=1`, headers: { a: SECRET }, body: SECRET },
        { kind: "socket", url: `wss://a.example/?token=${SECRET}#b`, data: SECRET, bin: SECRET },
        { kind: "notify", title: SECRET, body: SECRET, tag: "kept" },
        { kind: "log-upload", opts: { url: SECRET, headers: { a: SECRET }, offset: 3 } },
      ],
    },
  ],
])("%s stands on the tape without its secret", (_, input, output) => {
  // Every hiding place of a case holds the same secret, so one search over the whole text finds
  // any that was missed.
  const text = JSON.stringify(row(input, output));
  expect(text).toContain("[redacted]");
  expect(text).not.toContain(SECRET);
});

test("the rest of an address stays", () => {
  // The match ends at "&" or "#", which keeps the other parameter and the fragment.
  const requests = [{ kind: "http", url: "https://a.example/x?qmp=1&b=1#c" }];
  expect(row({}, { requests }).output).toEqual({
    requests: [{ kind: "http", url: "https://a.example/x?qmp=[redacted]&b=1#c" }],
  });
});
