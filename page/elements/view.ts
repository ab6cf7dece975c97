// A piece of screen: one root, one template, drawn at most once a frame.
import { nothing, render } from "lit-html";
import { AsyncDirective, directive } from "lit-html/async-directive.js";
import { Listeners } from "../../storage/listeners.ts";
import { dropFrameJob, queueFrameJob } from "../run/frameJobs.ts";
import { keepScrollAnchors } from "./scrollAnchors.ts";

/** How a piece hears that something it shows has changed. Answers how to end it. */
export type Follow = (changed: () => void) => () => void;

export interface ViewOptions {
  /** A plain block unless it is given. */
  readonly root?: HTMLElement;
  /** What draws the piece again, while it is open. */
  readonly follows?: readonly Follow[];
  /** A selector of its rows, for a long piece that changes while it is read: they stay where they are in sight. */
  readonly rows?: string;
}

const openViews = new Set<View>();

/** For words that stand outside a view, such as those on the map: they may read otherwise now. */
export const reworded = new Listeners<void>();

/** For a change that any template may show, such as the language. */
export function redrawAll(): void {
  for (const view of openViews) view.draw();
  reworded.tell();
}

/** Only its view writes into a root. */
export class View {
  readonly root: HTMLElement;
  private readonly template: () => unknown;
  private readonly follows: readonly Follow[];
  private readonly rows: string | undefined;
  private readonly job = () => this.drawNow();
  private ends: (() => void)[] | null = null;

  /** It is open at once and first drawn at the next frame, when whoever makes it has set all its fields. */
  constructor(template: () => unknown, { root, follows = [], rows }: ViewOptions = {}) {
    this.template = template;
    this.rows = rows;
    this.root = root ?? document.createElement("div");
    this.follows = follows;
    this.open();
  }

  /** Shows it again after `close`. */
  open(): void {
    if (this.ends) return;
    const changed = () => this.draw();
    openViews.add(this);
    this.ends = [];
    for (const follow of this.follows) this.ends.push(follow(changed));
    this.draw();
  }

  /** Draws at the next frame; nothing while closed, so that a late answer may still call it. */
  draw(): void {
    if (this.ends) queueFrameJob(this.job);
  }

  /** For one who measures the piece or puts the focus into it right after. */
  drawNow(): void {
    if (!this.ends) return;
    dropFrameJob(this.job);
    const { root, rows } = this;
    const draw = () => void render(this.template(), root);
    if (rows === undefined) draw();
    else keepScrollAnchors(root, root.querySelectorAll(rows), draw);
  }

  /** Empties the root and ends all that the piece and its template followed. */
  close(): void {
    if (!this.ends) return;
    for (const end of this.ends) end();
    this.ends = null;
    openViews.delete(this);
    dropFrameJob(this.job);
    render(nothing, this.root);
  }
}

class Followed extends AsyncDirective {
  private follow: Follow | null = null;
  private template: () => unknown = () => nothing;
  private end: (() => void) | null = null;
  private readonly job = () => {
    if (this.end) this.setValue(this.template());
  };

  render(follow: Follow, template: () => unknown): unknown {
    this.template = template;
    if (follow !== this.follow || !this.end) {
      this.end?.();
      this.follow = follow;
      this.end = this.isConnected ? follow(() => queueFrameJob(this.job)) : null;
    }
    return template();
  }

  protected override disconnected(): void {
    this.end?.();
    this.end = null;
    dropFrameJob(this.job);
  }

  protected override reconnected(): void {
    if (this.follow) this.end = this.follow(() => queueFrameJob(this.job));
    queueFrameJob(this.job);
  }
}

/**
 * A part of a template that follows a source of its own, such as a figure that changes every second on a long page: it
 * alone is drawn again, and the following ends with the part. Hand in the same function at every drawing.
 */
export const followed = directive(Followed);
