// The button that keeps the boat in view, and steps through the ways in which the camera follows.
import { html, svg } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { View } from "../../elements/view.ts";
import type { FollowModeName } from "../../model/followMode.ts";

interface FollowTool {
  readonly root: HTMLElement;
  show(mode: FollowModeName): void;
}

/**
 * First the key of the word on the button, then that of the tip, which is its aria-label too.
 */
const WORDS = {
  free: ["chart.tool.follow", "chart.tool.followTip"],
  north: ["chart.follow.north", "chart.follow.northTip"],
  cog: ["chart.follow.cog", "chart.follow.cogTip"],
  me: ["chart.follow.me", "chart.follow.meTip"],
  "me-boat": ["chart.follow.both", "chart.follow.bothTip"],
} as const satisfies Readonly<Record<FollowModeName, readonly string[]>>;

/**
 * The arms stop 6 units from the middle of the 24-unit box, which leaves room for the boat or the
 * device between them. Pieces set into the button's picture need the svg tag: html would not make
 * SVG elements of them.
 */
const CROSS = svg`<path d="M12 2v4M12 18v4M2 12h4M18 12h4" stroke-linecap="round" />`;
const BOAT = svg`<path d="M12 7l3.2 9.5h-6.4z" fill="currentColor" stroke-linejoin="round" stroke-width="1.5" />`;
const DEVICE = svg`<circle cx="12" cy="12" r="3.4" fill="currentColor" stroke-width="1.5" />`;
/**
 * Free and north share one picture: aria-pressed and the word tell them apart.
 */
const SIGNS: Readonly<Record<FollowModeName, unknown>> = {
  free: [CROSS, BOAT],
  north: [CROSS, BOAT],
  // The boat lower, with room ahead.
  cog: svg`<path d="M12 2.5v6M9.3 5l2.7-2.7L14.7 5" stroke-linecap="round" stroke-linejoin="round" />
    <path d="M12 11l3.2 9.5h-6.4z" fill="currentColor" stroke-linejoin="round" stroke-width="1.5" />`,
  me: [CROSS, DEVICE],
  "me-boat": svg`<path d="M4 8V4h4M16 4h4v4M20 16v4h-4M8 20H4v-4" stroke-linecap="round" stroke-linejoin="round" />
    <path d="M9 8l2 6H7z" fill="currentColor" stroke-width="1" /><circle cx="15.5" cy="14" r="2" fill="currentColor" stroke-width="1" />`,
};

/**
 * A press only calls back. Word and picture change when the owner calls show with the new mode.
 */
export function followTool(pressed: () => void): FollowTool {
  // The cameras start free as well and report only changes, so the first drawing has to agree with
  // them.
  let mode: FollowModeName = "free";
  const view = new View(() => {
    const [word, tip] = WORDS[mode];
    return html`<button
      class="qm-tool"
      aria-pressed=${mode !== "free"}
      aria-label=${t(tip)}
      title=${t(tip)}
      @click=${pressed}
    >
      <svg viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" aria-hidden="true">${SIGNS[mode]}</svg>
      <span>${t(word)}</span>
    </button>`;
  });
  return {
    root: view.root,
    show(now) {
      mode = now;
      view.draw();
    },
  };
}
