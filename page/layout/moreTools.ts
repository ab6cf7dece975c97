// One more tool, where the screen is too low for all of them: it opens the others beside itself.
import { html, nothing } from "lit-html";
import { t } from "../../src/i18n/index.ts";
import { icon } from "../elements/icon.ts";
import { View } from "../elements/view.ts";
import { BackStep } from "../run/backStack.ts";
import type { Drawer } from "./drawers.ts";
import type { LayoutParts } from "./layoutParts.ts";

/** Where the tools stand. */
interface ToolRoom {
  readonly parts: LayoutParts;
  /** Answers how to close it. */
  openDrawer(drawer: Drawer): () => void;
}

export class MoreTools {
  private readonly layout: ToolRoom;
  private readonly drawer = document.createElement("div");
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;
  private readonly back = new BackStep(() => this.close());
  /**
   * Set exactly while the drawer is open: the template, `toggle` and `close` all read the state
   * from it.
   */
  private release: (() => void) | null = null;
  /** Where the tools in the drawer belong. */
  private readonly places = new Map<Element, Comment>();

  constructor(layout: ToolRoom) {
    this.layout = layout;
    this.root.className = "qm-tool-more";
    this.drawer.className = "qm-drawer";
    // The open drawer is drawn inside the root, so a press on a tool in it does not count as
    // outside.
    document.addEventListener("pointerdown", ({ target }) => {
      if (target instanceof Node && !this.root.contains(target)) this.close();
    });
  }

  private template(): unknown {
    const isOpen = this.release !== null;
    const words = t("places.more");
    return html`<button class="qm-tool" aria-expanded=${isOpen} title=${words} @click=${() => this.toggle()}>
        ${icon("more")}<span>${words}</span>
      </button>
      ${isOpen ? this.drawer : nothing}`;
  }

  private toggle(): void {
    if (this.release) this.close();
    else this.open();
  }

  private open(): void {
    // The query's list is fixed when it is made, so moving tools out of the rail skips none.
    for (const tool of this.layout.parts.regions.rail.querySelectorAll(':scope > [data-goes="tools"]')) {
      // The comment node keeps the tool's exact spot among its neighbours, so closing restores the
      // order.
      const place = document.createComment("tool");
      this.places.set(tool, place);
      tool.replaceWith(place);
      this.drawer.append(tool);
    }
    // Set before the redraw below, which puts the drawer into the page only when this is not null.
    this.release = this.layout.openDrawer({
      element: this.drawer,
      anchor: this.root,
      lost: () => this.close(),
    });
    this.back.set(true);
    this.view.drawNow();
  }

  private close(): void {
    const { release } = this;
    if (!release) return;
    // Cleared first, so that a further call during the steps below returns at once and the redraw
    // leaves the drawer out.
    this.release = null;
    this.back.set(false);
    // Read before the tools move, because an element that is moved in the page loses its focus.
    // The button then takes it, and keyboard users keep their place.
    const hadFocus = this.drawer.contains(document.activeElement);
    for (const [tool, place] of this.places) place.replaceWith(tool);
    this.places.clear();
    this.view.drawNow();
    if (hadFocus) this.root.querySelector("button")?.focus();
    release();
  }
}
