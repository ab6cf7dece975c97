/*
 * Checks which picked files are kept when a message is almost full, and how the note explains the
 * rest.
 */
import "../../../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import { CHAT_MEDIA_MAX_FILES } from "../../../../src/watch/chat/chatBody.ts";
import { pickedMedia } from "./pickedMedia.ts";

/**
 * Empty files will do, because the extension decides.
 */
const files = (...names: readonly string[]) => names.map((name) => new File([], name));

test("every file that does not go with the message is named, with the reason", () => {
  const full = files(...Array.from({ length: CHAT_MEDIA_MAX_FILES - 1 }, (_, i) => `${i}.jpg`));
  const fits = pickedMedia(full, files("last.png"));
  expect([fits.picks.length, fits.note]).toEqual([CHAT_MEDIA_MAX_FILES, ""]);

  // One slot is free. The PDF takes none, so last.png fits and cake.jpg does not.
  const { picks, note } = pickedMedia(full, files("log.pdf", "last.png", "cake.jpg"));
  expect(picks.map(({ name }) => name)).toEqual([...full.map(({ name }) => name), "last.png"]);
  expect(note).toMatch(/^log\.pdf is not .+ cake\.jpg is left out: at most \d+ files go with one message\.$/);
});
