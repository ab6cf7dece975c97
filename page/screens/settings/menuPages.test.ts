import "../../../test/made/pageGlobals.ts";
import { html } from "lit-html";
import { expect, test, vi } from "vitest";
import { pressesIn } from "../../../test/made/said.ts";
import type { TaskOptions, TaskPanel } from "../../layout/tasks.ts";
import { type MenuPage, MenuPages } from "./menuPages.ts";

let drawn: unknown;
vi.mock("../../elements/view.ts", () => ({
  View: class {
    root = {};
    private readonly template: () => unknown;
    constructor(template: () => unknown) {
      this.template = template;
    }
    drawNow() {
      drawn = this.template();
    }
    close() {}
  },
}));

/** As far as the head of a page goes. */
class Panel {
  title = "";
  backFrom: string | undefined;
  readonly pages = new Map<string, () => void>();
  addPage = (name: string, open: () => void) => this.pages.set(name, open);
  onClose() {}
  open(_name: string, title: string, _parts: unknown, { backFrom }: TaskOptions) {
    this.retitle(title, backFrom);
  }
  retitle(title: string, from: string | undefined) {
    [this.title, this.backFrom] = [title, from];
  }
  get wayHere() {
    return { back() {}, backFrom: this.title };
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
  expect(panel).toMatchObject({ title: "Ann", backFrom: "Menu" });
  user = "Ben";
  menu.retitle();
  expect(panel).toMatchObject({ title: "Ben", backFrom: "Menu" });

  pressesIn(drawn)[0]?.();
  expect(panel).toMatchObject({ title: "Friends", backFrom: "Ben" });
  user = "Cara";
  menu.retitle();
  expect(panel.backFrom).toBe("Cara");
  // Opened from elsewhere, it leads back there.
  panel.backFrom = "Social";
  user = "Dan";
  menu.retitle();
  expect(panel.backFrom).toBe("Social");
});
