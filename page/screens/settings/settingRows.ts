// One setting each: a number on a slider, a choice, or a yes or no, with its help below.
import { html, nothing } from "lit-html";
import { live } from "lit-html/directives/live.js";
import { t } from "../../../src/i18n/index.ts";
import { clamp } from "../../../src/numbers.ts";
import { type Segment, segments } from "../../elements/segments.ts";
import { sliderRow } from "../../elements/sliderRow.ts";
import { type SliderRange, sliderSpec } from "../../elements/sliderSpec.ts";

export interface NumberSetting {
  readonly key: string;
  readonly label: string;
  readonly help?: string;
  readonly range: SliderRange;
  /** Null while nobody has set it. */
  readonly value: number | null;
  /** What counts meanwhile. */
  readonly assumed?: number;
  readonly words: (value: number) => string;
  readonly set: (value: number) => void;
}

/** Page Up and Page Down move so many steps. */
const LARGE_STEPS = 10;

/** The sliders of one page. A value is taken over when its slider is let go. */
export class SettingSliders {
  private readonly changed: () => void;
  private moving: { readonly key: string; readonly position: number } | null = null;
  /** Where a button or a key has brought the value since the last drawing. */
  private stepped: { readonly key: string; readonly value: number } | null = null;

  constructor(changed: () => void) {
    this.changed = changed;
  }

  row(setting: NumberSetting): unknown {
    const { key, label, help, range, words, set } = setting;
    const { moving } = this;
    if (this.stepped?.key === key) this.stepped = null;
    const spec = sliderSpec(range);
    const held = moving?.key === key ? moving.position : null;
    const value = held === null ? (setting.value ?? setting.assumed ?? range.min) : spec.value(held);
    const isAssumed = held === null && setting.value === null;
    const row = sliderRow({
      label,
      words: words(value),
      spec,
      position: held ?? spec.position(value),
      less: t("settings.less", { name: label }),
      more: t("settings.more", { name: label }),
      moved: (position) => {
        this.moving = { key, position };
        this.changed();
      },
      released: () => {
        const last = this.moving;
        this.moving = null;
        if (last?.key === key) set(spec.value(last.position));
        this.changed();
      },
      cancelled: () => {
        this.moving = null;
        this.changed();
      },
      stepped: (direction, large) => {
        const from = this.stepped?.key === key ? this.stepped.value : value;
        const next = from + direction * range.step * (large ? LARGE_STEPS : 1);
        this.stepped = { key, value: clamp(Number(next.toPrecision(12)), range.min, range.max) };
        set(this.stepped.value);
        this.changed();
      },
    });
    return html`<div class="qm-setting" ?data-assumed=${isAssumed}>
      ${row}
      <p class="qm-hint"><strong ?hidden=${!isAssumed}>${t("settings.assumed")}</strong> ${help ?? nothing}</p>
    </div>`;
  }
}

export const choiceRow = <Value>(
  label: string,
  choices: readonly Segment<Value>[],
  chosen: Value,
  choose: (value: Value) => void,
): unknown => html`<div class="qm-setting">
  <span class="qm-setting-name">${label}</span>${segments(label, choices, chosen, choose)}
</div>`;

export const checkRow = (
  words: string,
  isOn: boolean,
  set: (on: boolean) => void,
): unknown => html`<label class="qm-check">
  <input
    type="checkbox"
    .checked=${live(isOn)}
    @change=${({ target }: Event) => target instanceof HTMLInputElement && set(target.checked)}
  />${words}
</label>`;

/** Without a title where the page's own says it. */
export const settingGroup = (title: string | null, rows: unknown, isLocked = false): unknown => html`<fieldset
  class="qm-setting-group"
  ?disabled=${isLocked}
>
  <legend ?hidden=${title === null}>${title}</legend>
  ${rows}
</fieldset>`;
