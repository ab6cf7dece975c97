/*
 * Follows one tag from a refusal through the question and the yes to its removal, with Ann and Ben
 * each holding a PhotoTags of their own over one made backend. Neither instance hears of the
 * other's changes, so each reads again before it is checked. The steps build on each other: the
 * friendship permits the tag, and Ben's yes puts the photo on his profile.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test } from "vitest";
import { type MadePerson, madeBackend } from "../../../test/made/madeBackend.ts";
import { BackendError } from "../../backend/backendError.ts";
import { timeId } from "../../run/timeId.ts";
import { PhotoTags } from "./photoTags.ts";

const { backend, ann, ben } = await madeBackend();

/**
 * Turns a status of 300 or more into a BackendError, so that PhotoTags finds the problem and hint
 * that it words its refusals from.
 */
const tagsOf = (who: MadePerson) =>
  new PhotoTags(async (name, args) => {
    const { status, body } = await who.rpc(name, args);
    return status < 300 ? { data: body, problem: null } : { data: null, problem: BackendError.ofAnswer(status, body) };
  });

test("who is tagged shows on no profile before a yes, and can take it back", async () => {
  const [photo, entry] = [timeId(), timeId()];
  // Puts a finished photo of Ann's straight into the database, for the log entry below to refer
  // to.
  backend.perform(({ db }) => {
    db.run("INSERT INTO photos (id, kind, author, is_done, at) VALUES (:photo, 'log', :id, TRUE, 1)", {
      photo,
      id: ann.id,
    });
  });
  const words = { p_aboard: null, p_title: "Out", p_body: null, p_lon: null, p_lat: null };
  await ann.rpc("log_entry_add", { ...words, p_id: entry, p_photos: [photo] });
  const [anns, bens] = [tagsOf(ann), tagsOf(ben)];
  expect(await anns.add(photo, { person: ben.id }, "Ben")).toEqual({
    ok: false,
    message: "Ben cannot be tagged. You can tag friends, your crew and the crews of boats in your flotillas.",
  });
  await ann.rpc("friend_request", { p_user: ben.id });
  await ben.rpc("friend_request_answer", { p_user: ann.id, p_accept: true });
  expect(await anns.add(photo, { person: ben.id }, "Ben")).toEqual({ ok: true });
  expect(anns.of(photo)).toMatchObject([{ name: "Ben", state: "asked", mine: true, canAnswer: false }]);

  // Awaited before of(), which would otherwise return null while its own first read is still
  // running.
  await bens.read(photo);
  const [tag] = bens.of(photo) ?? [];
  expect(tag).toMatchObject({ byName: "Ann", canAnswer: true, entry });
  // Reads as Ann each time, so it gives what somebody other than the tagged person sees.
  const shown = async () => {
    await anns.readPhotosOf({ person: ben.id });
    return anns.photosOf({ person: ben.id })?.map((one) => one.photo);
  };
  expect(await shown()).toEqual([]);
  // Needed before the answer: only a list that was read once is read again after a change. Without
  // it, Ben's photosOf would be null below.
  await bens.readPhotosOf({ person: ben.id });
  await bens.answer(tag?.id ?? "", true);
  expect([bens.of(photo)?.[0]?.state, await shown(), bens.photosOf({ person: ben.id })?.length]).toEqual([
    "shown",
    [photo],
    1,
  ]);
  await bens.remove(tag?.id ?? "");
  expect([await shown(), bens.photosOf({ person: ben.id })]).toEqual([[], []]);
});
