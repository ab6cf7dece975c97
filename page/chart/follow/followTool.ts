// The button that brings the boat back into the middle of the chart, and keeps her there.
import { html } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { View } from "../../elements/view.ts";

interface FollowTool {
  readonly root: HTMLElement;
  show(isFollowing: boolean): void;
}

export function followTool(pressed: () => void): FollowTool {
  let isFollowing = false;
  const view = new View(
    () => html`<button
      class="qm-tool"
      aria-pressed=${isFollowing}
      aria-label=${t("chart.tool.followTip")}
      title=${t("chart.tool.followTip")}
      @click=${pressed}
    >
      <svg viewBox="0 0 24 24" fill="none" stroke="currentColor" stroke-width="2" aria-hidden="true">
        <path d="M12 2v4M12 18v4M2 12h4M18 12h4" stroke-linecap="round" />
        <path d="M12 7l3.2 9.5h-6.4z" fill="currentColor" stroke-linejoin="round" stroke-width="1.5" />
      </svg>
      <span>${t("chart.tool.follow")}</span>
    </button>`,
  );
  return {
    root: view.root,
    show(on) {
      isFollowing = on;
      view.draw();
    },
  };
}
