// The status lines under the readouts: one for each thing that is wrong, the watch's before all others, the worst first.
import { html } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { type Worded, worded } from "../../src/i18n/index.ts";
import { View } from "../elements/view.ts";
import type { PageLayout } from "./pageLayout.ts";

/** A "note" says how things are, and warns of nothing. */
export type StatusLevel = "error" | "warn" | "note";

/** What pressing a line does, and how that is called. */
export interface StatusPress {
  readonly title: Worded;
  readonly run: () => void;
}

/** The sources that tell of the watch. On a low screen only the first lines are in sight. */
const OF_WATCH: ReadonlySet<string> = new Set([
  ...["core", "storage", "watch", "position", "notes", "battery"],
  ...["phone-watch", "watch gap", "raised anchor", "vessels"],
]);

interface Line {
  readonly text: Worded;
  readonly level: StatusLevel;
  readonly press: StatusPress | null;
}

export class StatusStack {
  private readonly lines = new Map<string, Line>();
  private readonly layout: PageLayout;
  private readonly view = new View(() => this.template());

  constructor(layout: PageLayout) {
    this.layout = layout;
    this.view.root.className = "qm-status-box";
    layout.mount("band", this.view.root, "status");
  }

  /** One line for each `source`; no text takes it away. */
  show(source: string, text: Worded | null, level: StatusLevel = "warn", press: StatusPress | null = null): void {
    const line = this.lines.get(source);
    if (line && text !== null && worded(line.text) === worded(text) && line.level === level) return;
    if (!text) {
      if (!this.lines.delete(source)) return;
    } else this.lines.set(source, { text, level, press });
    this.view.drawNow();
    this.layout.queueFit("status lines");
  }

  text(source: string): string | null {
    const line = this.lines.get(source);
    return line ? worded(line.text) : null;
  }

  private template(): unknown {
    const rank = ([source, { level }]: readonly [string, Line]) =>
      (OF_WATCH.has(source) ? 0 : 2) + (level === "error" ? 0 : 1);
    const ordered = [...this.lines].sort((one, other) => rank(one) - rank(other));
    return repeat(
      ordered,
      ([source]) => source,
      ([, line]) => lineTemplate(line),
    );
  }
}

function lineTemplate({ text, level, press }: Line): unknown {
  const words =
    press &&
    html`<button type="button" class="qm-plain qm-sline-press" title=${worded(press.title)} @click=${press.run}>${worded(text)}</button>`;
  return html`<p
    class=${level === "error" ? "qm-sline qm-status-safety" : "qm-sline"}
    data-whole
    data-sev=${level}
    role="status"
  >${words ?? worded(text)}</p>`;
}
