// How far from the bow this device was when it measured the drop, and when the boat had backed down.
import { html, nothing } from "lit-html";
import { t } from "../../../src/i18n/index.ts";
import { fmtLen } from "../../../src/units.ts";
import type { FromBow } from "../../../src/watch/crew/document/crewDoc.ts";
import { sliderRow } from "../../elements/sliderRow.ts";
import { sliderSpec } from "../../elements/sliderSpec.ts";
import { View } from "../../elements/view.ts";

export interface FromBowSettings {
  values(): FromBow;
  boatLengthM(): number;
  set(kind: keyof FromBow, metres: number): void;
}

const STEP_M = 0.5;

/**
 * The owner names the kinds to show, and each gets its own slider row. While a finger moves, the
 * distance stays in `moving`; the settings get it when the finger lets go, or at once on a button
 * step.
 */
export class FromBowSliders {
  private readonly settings: FromBowSettings;
  private readonly view = new View(() => this.template());
  readonly root = this.view.root;
  private kinds: readonly (keyof FromBow)[] = [];
  /** What the finger moves, before it is let go. */
  private moving: { readonly kind: keyof FromBow; readonly metres: number } | null = null;

  constructor(settings: FromBowSettings) {
    this.settings = settings;
    this.root.className = "qm-from-bow";
  }

  show(kinds: readonly (keyof FromBow)[]): void {
    this.kinds = kinds;
    // Without kinds the whole root is hidden, so no empty frame stays.
    this.root.hidden = kinds.length === 0;
    this.view.draw();
  }

  private template(): unknown {
    if (this.kinds.length === 0) return nothing;
    return html`<p class="qm-hint">${t("anchorConsole.fromBowHint")}</p>${this.kinds.map((kind) => this.slider(kind))}`;
  }

  private slider(kind: keyof FromBow): unknown {
    const { settings } = this;
    const length = settings.boatLengthM();
    const spec = sliderSpec({ min: 0, max: length, step: STEP_M });
    const { moving } = this;
    // A distance not yet set stands at half the boat's length, such as 6 m on a 12 m boat. Showing
    // it doesn't store it.
    const held = () => settings.values()[kind] ?? length / 2;
    const metres = moving?.kind === kind ? moving.metres : held();
    const keep = (next: number) => {
      // Cleared first, so that the redraw reads the settings again and not the finger's last
      // place.
      this.moving = null;
      settings.set(kind, spec.value(next));
      this.view.draw();
    };
    return sliderRow({
      label: t(kind === "drop" ? "anchorConsole.fromBowDrop" : "anchorConsole.fromBowSet"),
      words: fmtLen(metres),
      spec,
      position: metres,
      less: t("anchorConsole.nearerBow"),
      more: t("anchorConsole.furtherFromBow"),
      moved: (position) => {
        this.moving = { kind, metres: spec.value(position) };
        this.view.draw();
      },
      // A press that moved nothing leaves `moving` null, and nothing is stored.
      released: () => this.moving && keep(this.moving.metres),
      cancelled: () => {
        this.moving = null;
        this.view.draw();
      },
      // Steps count from the stored distance: from 6 m, a large step forward asks for 8 m and a
      // small step back for 5.5 m.
      stepped: (direction, large) => keep(held() + direction * (large ? 2 : STEP_M)),
    });
  }
}
