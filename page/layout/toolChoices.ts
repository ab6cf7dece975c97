// What a tool offers to choose from, in a drawer beside it.
import { html, nothing } from "lit-html";
import { View } from "../elements/view.ts";
import { BackStep } from "../run/backStack.ts";
import type { Drawer } from "./drawers.ts";

export interface ToolChoice {
  readonly label: string;
  readonly run: () => void;
}

export interface ChoiceRoom {
  /** Answers how to close it. */
  openDrawer(drawer: Drawer): () => void;
  queueFit(why: string): void;
}

const FIT = "choices of a tool";

export class ToolChoices {
  private readonly layout: ChoiceRoom;
  private readonly tool: View;
  /**
   * Asked anew at each drawing, so the choices may differ from one opening to the next.
   */
  private readonly choices: () => readonly ToolChoice[];
  private readonly drawer = document.createElement("div");
  private readonly view: View;
  private readonly back = new BackStep(() => this.close());
  /**
   * Not null exactly while the choices are open, even where there is no drawer of their own to
   * close.
   */
  private release: (() => void) | null = null;

  /** The tool's own template ends with `template()`. */
  constructor(layout: ChoiceRoom, tool: View, choices: () => readonly ToolChoice[]) {
    this.layout = layout;
    this.tool = tool;
    this.choices = choices;
    this.view = new View(
      () =>
        html`${this.choices().map(
          (choice) => html`<button class="qm-button" @click=${() => this.choose(choice)}>${choice.label}</button>`,
        )}`,
    );
    this.drawer.className = "qm-tool-choices";
    this.drawer.append(this.view.root);
    // Stays for as long as the document does. The tool's template holds the drawer, so a press on
    // a choice counts as inside and still gets its click.
    document.addEventListener("pointerdown", ({ target }) => {
      if (target instanceof Node && !tool.root.contains(target)) this.close();
    });
  }

  get isOpen(): boolean {
    return this.release !== null;
  }

  open(): void {
    // On a low screen the tool itself stands in a drawer, which grows for the choices.
    const isInDrawer = this.tool.root.closest(".qm-drawer") !== null;
    this.drawer.classList.toggle("qm-drawer", !isInDrawer);
    const drawer = { element: this.drawer, anchor: this.tool.root, lost: () => this.close() };
    // Must be set before the tool is drawn, since `template()` shows the drawer only while
    // `isOpen` holds. Inside another drawer there is nothing to release, but the empty function
    // still marks it as open.
    this.release = isInDrawer ? () => {} : this.layout.openDrawer(drawer);
    this.back.set(true);
    this.view.drawNow();
    this.tool.drawNow();
    this.layout.queueFit(FIT);
  }

  close(): void {
    const { release } = this;
    if (!release) return;
    // Cleared before anything else runs: the tool is then drawn without its choices, and should
    // `release` lead back here through `lost`, the second call ends at the check above.
    this.release = null;
    this.back.set(false);
    this.tool.drawNow();
    release();
    this.layout.queueFit(FIT);
  }

  template(): unknown {
    return this.isOpen ? this.drawer : nothing;
  }

  /**
   * Closes before it runs, so that whatever `run` opens, even these choices again, is not shut
   * afterwards.
   */
  private choose({ run }: ToolChoice): void {
    this.close();
    run();
  }
}
