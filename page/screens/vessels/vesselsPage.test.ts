/*
 * Draws the two pages of this folder with made hosts and checks the words and presses that come
 * out. The mocks for view and dialogs put their templates into one shared object, so a test can
 * read a page or an open dialog without a real one on screen. Pressing means calling the handlers
 * found in a template, by their order in it; a button added to the page shifts those numbers.
 * After a press the template is made again, as nothing redraws by itself here.
 */
import "../../../test/made/pageGlobals.ts";
import { expect, test, vi } from "vitest";
import { pressesIn, said } from "../../../test/made/said.ts";
import { BoatProfilePage } from "./boatProfilePage.ts";
import { VesselsPage } from "./vesselsPage.ts";

/**
 * Hoisted, because vi.mock is moved above the imports and its factories need this object by then.
 */
const made = vi.hoisted(() => ({ page: (): unknown => null, dialog: (): unknown => null }));
vi.mock("../../elements/dialogs.ts", () => ({
  openDialog: ({ content }: { content: () => unknown }) => {
    // Keeps the content function, not its result, so a dialog is drawn when the test asks for it.
    made.dialog = content;
    return { close() {} };
  },
}));
vi.mock("../../elements/view.ts", async () => (await import("../../../test/made/shownView.ts")).viewInto(made));
vi.mock("../../model/boats/boatProfiles.ts", () => ({
  boatProfiles: { state: () => "ok", profile: () => null, read() {}, onChange() {} },
}));

test("others' boats whose crews were left are named while their settings are used, and lead to an invite alone", () => {
  // Heron is in use, Gull has no tie left, Tern has an own device aboard; Wren is the user's own.
  const others = ["Heron", "Gull", "Tern"];
  const vessels = [...others, "Wren"].map((name) => ({ id: name, name }));
  const host = {
    vessels: {
      vessels,
      active: vessels[0],
      isOthers: (id: string) => others.includes(id),
      locked: () => true,
      get() {},
    },
    others: { deviceOn: (id: string) => (id === "Tern" ? "Tablet" : null) },
    sync: { removeRefusal: () => null },
    ...{ aboard: () => null, personOn: () => "Ann", profileOf: () => null, sharingRow: () => null },
    ...{ board: vi.fn(), joinByInvite: vi.fn(), maySwitch: vi.fn(async () => false) },
  };
  const list = new VesselsPage(host as never).menuPage.template("");
  const words = said(list);
  expect(words).toMatch(
    /Heron Press to join by invite · her settings are used here .*Tern Tablet is aboard · press to join/,
  );
  expect(words).toMatch(/Wren Ann is aboard · press to join/);
  // personOn names Ann for Gull too, yet a person aboard another's boat opens no way to her, so
  // she isn't offered.
  expect(words).not.toContain("Gull");

  // The first two presses belong to Heron's row: the row itself and its button for more.
  const [press, more] = pressesIn(list);
  press?.();
  expect([host.joinByInvite, host.board, host.maySwitch].map(({ mock }) => mock.calls.length)).toEqual([1, 0, 0]);
  more?.();
  expect(said(made.dialog())).toMatch(/Only the owner can change this\. .*Remove/);
  expect(said(made.dialog())).not.toContain("Transfer");
});

test("who goes aboard and finds nobody reads that all others need an invite, and can invite at once", () => {
  const wren = { id: "wren", name: "Wren" };
  // Changed by hand below, since the made board() puts nobody aboard.
  let aboard: string | null = null;
  const host = {
    vessels: { vessels: [wren], active: wren, isOthers: () => false, locked: () => false },
    others: { deviceOn: () => null },
    profileOf: () => null,
    ...{ aboard: () => aboard, isAlone: vi.fn(() => true), personOn: () => null, sharingRow: () => null },
    ...{ board: vi.fn(async () => ({ ok: true })), invite: vi.fn() },
  };
  const { menuPage } = new VesselsPage(host as never);
  const list = () => menuPage.template("");
  pressesIn(list())[0]?.();
  aboard = "wren";
  expect(said(list())).toMatch(/On board .*Others need an invite, even if they were aboard before\. Invite/);
  pressesIn(list())[2]?.();
  expect(host.invite).toHaveBeenCalledOnce();
  // Being aboard settles why she is kept before vessels.get is needed, which this host doesn't
  // have.
  pressesIn(list())[1]?.();
  expect(said(made.dialog())).toContain("Leave the crew to transfer or remove it.");
  // Holds for one drawing. In the next, isAlone is true again, so it is leaving the page that
  // takes the line away.
  host.isAlone.mockReturnValueOnce(false);
  expect(said(list())).not.toContain("need an invite");
  menuPage.left?.();
  expect(said(list())).not.toContain("need an invite");
});

// Columns: the case, the sharing status, whether the device knows her as another's, and whether
// she may be changed. In the second and third rows the status overrules isOthers.
test.each([
  ["whose crew was left", undefined, true, false],
  ["of whose crew this device is captain", { editor: true }, true, true],
  ["that is sold", { editor: false }, false, false],
  ["that is this account's", undefined, false, true],
])("what a boat tells of herself can be changed or not: one %s", (_, status, isOthers, mayEdit) => {
  const sharing = { of: () => ({ status }), follow: () => () => () => {} };
  const page = new BoatProfilePage({ sharing, isOthers: () => isOthers, tasks: { open() {}, onClose() {} } } as never);
  page.open("Heron", "Heron", {});
  expect(said(made.page()).includes("Only the owner can change this.")).toBe(!mayEdit);
});
