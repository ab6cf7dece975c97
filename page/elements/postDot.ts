// The colours of the kinds of posts, on the chart and as a round dot in lists.
import { html } from "lit-html";
import type { Theme } from "../../src/settings/themeRecord.ts";
import type { PostKind } from "../../src/social/sharingRules.ts";
import "./postDot.css";

interface Colours {
  readonly fill: string;
  readonly ink: string;
}

const CREW = { day: { fill: "#3c6b4a", ink: "#ffffff" }, night: { fill: "#2f4b39", ink: "#c6dbcc" } };

export const POST_COLOURS: Readonly<Record<PostKind, Readonly<Record<Theme, Colours>>>> = {
  warning: { day: { fill: "#f2b52c", ink: "#2a1f05" }, night: { fill: "#8a6514", ink: "#fff0cc" } },
  question: { day: { fill: "#1d5c8f", ink: "#ffffff" }, night: { fill: "#274c66", ink: "#c9d9e3" } },
  event: { day: { fill: "#6a3d8f", ink: "#ffffff" }, night: { fill: "#4b3560", ink: "#d9cbe4" } },
  crew_wanted: CREW,
  crew_available: CREW,
};

/** It says nothing to a screen reader: the kind's name stands beside it. */
export function postDot(kind: PostKind): unknown {
  const { day, night } = POST_COLOURS[kind];
  return html`<span class="qm-post-dot" aria-hidden="true" style="--day:${day.fill};--night:${night.fill}"></span>`;
}
