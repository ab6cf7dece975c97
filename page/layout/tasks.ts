// The one task or menu page that is open: what it shows, how one leaves it, and who hears of that.

import type { Worded } from "../../src/i18n/index.ts";
import { Listeners } from "../../storage/listeners.ts";
import type { WayBack } from "../model/social/socialOpeners.ts";
import { BackStep } from "../run/backStack.ts";
import type { PageLayout } from "./pageLayout.ts";
import { TaskPanelFrame } from "./taskPanelFrame.ts";

export interface TaskOptions {
  /** A menu page covers the chart on a narrow screen; a task leaves it in use. */
  readonly surface?: "sheet" | "task";
  readonly allowFullscreen?: boolean;
  readonly tall?: boolean;
  /** Fields to fill in, over a button that stays in sight. */
  readonly form?: boolean;
  /** Where the back button and the system's Back lead; without it they close the task. */
  readonly back?: () => void;
  /** The name of what `back` leads to. */
  readonly backFrom?: Worded;
  /** Opens the same once more, for whatever leads back to it. A menu page needs none. */
  readonly again?: () => void;
  /** The task that was open is not told that it closes: this one goes on with it. */
  readonly skipClose?: boolean;
}

export class TaskPanel {
  readonly panel: TaskPanelFrame;
  /** Hear that the panel is about to leave the chart, whichever task it showed. */
  readonly closing = new Listeners<void>();
  private readonly layout: PageLayout;
  private readonly closers = new Map<string, Set<() => void>>();
  private readonly pages = new Map<string, () => void>();
  private readonly systemBack = new BackStep(() => this.goBack());
  private options: TaskOptions = {};
  private openName: string | null = null;
  /** The user's last wish, for every task that may fill the screen. */
  fullscreenWanted = false;
  /** What comes back when any other task closes, such as the console of a set anchor. */
  base: (() => void) | null = null;

  constructor(layout: PageLayout) {
    this.layout = layout;
    this.panel = new TaskPanelFrame({
      back: () => this.goBack(),
      fullscreen: (on) => this.setFullscreen(on),
      close: () => this.close(),
    });
  }

  /** The name of the open task. */
  get current(): string | null {
    return this.openName;
  }

  /** Leads back to what is open now, and from there where that led. */
  get wayHere(): WayBack | undefined {
    const { openName, options, panel } = this;
    const again = openName === null ? undefined : (options.again ?? this.pages.get(openName));
    if (!again) return undefined;
    const back = () => {
      again();
      // It may be gone.
      if (this.openName === openName) this.setBack(options.back, options.backFrom);
    };
    return { back, backFrom: panel.title };
  }

  open(name: string, title: Worded, parts: readonly HTMLElement[], options: TaskOptions = {}): void {
    const left = this.openName;
    // Who hears that it was left may take away what was pressed.
    const hadFocus = this.panel.root.contains(document.activeElement);
    this.openName = name;
    this.options = options;
    if (left !== null && left !== name && !options.skipClose) this.tellClosed(left);
    // Somebody who heard of that may have opened another one.
    if (this.openName !== name) return;
    this.panel.show(title, options.allowFullscreen ?? false);
    this.panel.body.replaceChildren(...parts);
    this.panel.body.scrollTop = 0;
    this.setBack(options.back, options.backFrom);
    this.setFullscreen(this.fullscreenWanted);
    // What was pressed has gone with the page before: the keys go on in this one.
    if (hadFocus && !this.panel.root.contains(document.activeElement)) this.panel.root.focus();
  }

  /** Words the head of the open task anew. `from`: the name of what its back button leads to. */
  retitle(title: Worded, from?: Worded): void {
    this.panel.show(title, this.options.allowFullscreen ?? false);
    this.setBack(this.options.back, from);
  }

  /** Another way back for the task that is open. */
  setBack(back: (() => void) | undefined, from?: Worded): void {
    const { back: _back, backFrom: _from, ...others } = this.options;
    this.options = { ...others, ...(back && { back }), ...(from !== undefined && { backFrom: from }) };
    this.panel.setBack(back !== undefined, from ?? null);
    this.systemBack.set(this.openName !== null);
  }

  setFullscreen(on: boolean): void {
    const mayFill = this.options.allowFullscreen ?? false;
    if (mayFill) this.fullscreenWanted = on;
    this.panel.setFullscreen(on);
    this.layout.setTask({
      frame: this.panel,
      surface: this.options.surface ?? "task",
      tall: this.options.tall ?? false,
      fullscreen: mayFill && on,
      form: this.options.form ?? false,
    });
  }

  /** Calls whenever that task is left, however. Answers how to end it. */
  onClose(name: string, hear: () => void): () => void {
    const hearers = this.closers.get(name) ?? new Set();
    this.closers.set(name, hearers.add(hear));
    return () => hearers.delete(hear);
  }

  close(): void {
    const left = this.openName;
    if (left !== null) this.closing.tell();
    this.closeLayoutOnly();
    if (left !== null) this.tellClosed(left);
    if (this.openName === null) this.base?.();
  }

  /** Takes the panel away while its task goes on. */
  closeLayoutOnly(): void {
    this.openName = null;
    this.systemBack.set(false);
    this.layout.setTask(null);
  }

  /** Says how a menu page opens, for those who know only its name. */
  addPage(name: string, open: () => void): void {
    this.pages.set(name, open);
  }

  /** Answers whether there is such a page. */
  openPage(name: string): boolean {
    const open = this.pages.get(name);
    open?.();
    return open !== undefined;
  }

  private goBack(): void {
    if (this.options.back) this.options.back();
    else this.close();
  }

  private tellClosed(name: string): void {
    for (const hear of [...(this.closers.get(name) ?? [])]) hear();
  }
}
