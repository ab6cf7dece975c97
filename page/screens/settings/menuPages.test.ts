/*
 * Checks two promises of MenuPages: a page's head follows a name that changes while it is open,
 * and the rows of an open list stay where they are. The mocked View keeps the last template result
 * in `drawn` and lets `drawAgain` run the same template once more. Panel takes the place of the
 * task panel: it stores the callbacks that MenuPages registers, and the tests open pages by
 * calling those.
 */
import "../../../test/made/pageGlobals.ts";
import { html } from "lit-html";
import { expect, test, vi } from "vitest";
import { type Worded, worded } from "../../../src/i18n/index.ts";
import { pressesIn, said } from "../../../test/made/said.ts";
import type { TaskOptions, TaskPanel } from "../../layout/tasks.ts";
import { type MenuPage, MenuPages } from "./menuPages.ts";

/**
 * The mock's factory is hoisted above these lines, but its class touches them only in `drawNow`,
 * which runs inside the tests, when both have their values.
 */
let drawn: unknown;
let drawAgain = () => {};
vi.mock("../../elements/view.ts", () => ({
  View: class {
    root = {};
    private readonly template: () => unknown;
    constructor(template: () => unknown) {
      this.template = template;
    }
    drawNow() {
      drawn = this.template();
      drawAgain = () => this.drawNow();
    }
    close() {}
  },
}));

/** As far as the head of a page goes. */
class Panel {
  private words: Worded = "";
  private from: Worded = "";
  readonly pages = new Map<string, () => void>();
  addPage = (name: string, open: () => void) => this.pages.set(name, open);
  onClose() {}
  /**
   * Title and way back are kept as they come, function or text, and only `head` words them. Worded
   * here already, they would hide a name that changes later.
   */
  open(_name: string, title: Worded, _parts: unknown, { backFrom = "" }: TaskOptions) {
    [this.words, this.from] = [title, backFrom];
  }
  get wayHere() {
    return { back() {}, backFrom: this.words };
  }
  get head() {
    return [worded(this.words), worded(this.from)];
  }
}

test("the head of a page, and the way back to it, bear the name of whoever is signed in by now", () => {
  const panel = new Panel();
  const menu = new MenuPages(panel as unknown as TaskPanel);
  let user = "Ann";
  const page = { icon: "person", summary: () => "", template: (rows: unknown) => html`${rows}`, follows: [] } as const;
  const profile: MenuPage = {
    ...page,
    name: "profile",
    titleKey: "menu.title",
    title: () => user,
    leadsTo: ["friends"],
  };
  menu.add(profile);
  menu.add({ ...page, name: "friends", titleKey: "social.friends.heading" });
  panel.pages.get("profile")?.();
  expect(panel.head).toEqual(["Ann", "Menu"]);
  user = "Ben";
  expect(panel.head).toEqual(["Ben", "Menu"]);

  // Friends is reached through `leadsTo`, so the row opens it as led: its way back comes from
  // `wayHere`, which is the title function of the profile, and not from the menu.
  pressesIn(drawn)[0]?.();
  expect(panel.head).toEqual(["Friends", "Ben"]);
  user = "Cara";
  expect(panel.head).toEqual(["Friends", "Cara"]);
});

test("a row whose need ends or begins while the menu is open moves no other under the finger", () => {
  const panel = new Panel();
  const menu = new MenuPages(panel as unknown as TaskPanel);
  const needed = new Set(["unsent"]);
  const page = { icon: "person", summary: () => "", template: () => html``, follows: [] } as const;
  menu.add({ ...page, name: "unsent", titleKey: "places.notSentYet", isNeeded: () => needed.has("unsent") });
  menu.add({ ...page, name: "reports", titleKey: "social.friends.heading", isNeeded: () => needed.has("reports") });
  menu.add({ ...page, name: "units", titleKey: "menu.title" });
  const open = () => panel.pages.get("menu")?.();
  open();
  const before = said(drawn);
  expect(before).toContain("Not sent yet");
  needed.clear();
  needed.add("reports");
  // Only the drawing is repeated. The rows were picked in `open`, so the unsent row stays and the
  // reports row does not come yet.
  drawAgain();
  expect(said(drawn)).toBe(before);
  // Opening picks the rows anew: reports is now in, ahead of units, because it was added first.
  open();
  expect(said(drawn)).toMatch(/^ Friends .*Menu $/);
});
