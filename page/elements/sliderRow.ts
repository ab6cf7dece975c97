// A slider with its value in large figures and a button on either side, for fingers that don't hit the thumb.
import { html } from "lit-html";
import { live } from "lit-html/directives/live.js";
import type { SliderSpec } from "./sliderSpec.ts";
import "./sliderRow.css";

export interface SliderRow {
  readonly label: string;
  /** The value in words, which a screen reader says too. */
  readonly words: string;
  readonly spec: SliderSpec;
  readonly position: number;
  readonly less: string;
  readonly more: string;
  /** A value worth knowing, as a thin line over the track. */
  readonly mark?: { readonly position: number; readonly title: string } | null;
  /** While it moves. */
  readonly moved: (position: number) => void;
  /** Let go. */
  readonly released: () => void;
  /** The browser took the touch for scrolling: the slider goes back to where it was. */
  readonly cancelled: () => void;
  readonly pressed?: () => void;
  /** A button or an arrow key; Page Up and Page Down count as large steps. */
  readonly stepped: (direction: -1 | 1, large: boolean) => void;
}

const KEYS: Readonly<Record<string, readonly [direction: -1 | 1, large: boolean]>> = {
  ArrowUp: [1, false],
  ArrowRight: [1, false],
  ArrowDown: [-1, false],
  ArrowLeft: [-1, false],
  PageUp: [1, true],
  PageDown: [-1, true],
};

/** Sliders whose touch was taken for scrolling: what they still say of it counts for nothing. */
const taken = new WeakSet<EventTarget>();

export function sliderRow(row: SliderRow): unknown {
  const { label, words, spec, position, less, more, mark = null, moved, released, cancelled, pressed, stepped } = row;
  const onPress = ({ currentTarget }: Event) => {
    if (currentTarget) taken.delete(currentTarget);
    pressed?.();
  };
  const onCancel = ({ currentTarget }: Event) => {
    if (currentTarget) taken.add(currentTarget);
    cancelled();
  };
  const onKey = (event: KeyboardEvent) => {
    if (event.currentTarget) taken.delete(event.currentTarget);
    const key = KEYS[event.key];
    if (!key) return;
    event.preventDefault();
    stepped(...key);
  };
  const onInput = ({ target }: Event) => {
    if (target instanceof HTMLInputElement && !taken.has(target)) moved(target.valueAsNumber);
  };
  const onChange = ({ target }: Event) => (target && taken.has(target) ? cancelled() : released());
  const at = mark && (100 * (mark.position - spec.min)) / (spec.max - spec.min);
  return html`<div class="qm-slider">
    <div class="qm-slider-head"><span>${label}</span><output>${words}</output></div>
    <div class="qm-slider-row">
      <button type="button" class="qm-button" aria-label=${less} title=${less} @click=${() => stepped(-1, false)}>−</button>
      <div class="qm-slider-track">
        <input
          type="range"
          min=${spec.min}
          max=${spec.max}
          step=${spec.step}
          .value=${live(String(position))}
          aria-label=${label}
          aria-valuetext=${words}
          @input=${onInput}
          @change=${onChange}
          @pointerdown=${onPress}
          @pointercancel=${onCancel}
          @keydown=${onKey}
        />
        <div class="qm-slider-marks">
          <i ?hidden=${mark === null} title=${mark?.title ?? ""} style="left:${at ?? 0}%"></i>
        </div>
      </div>
      <button type="button" class="qm-button" aria-label=${more} title=${more} @click=${() => stepped(1, false)}>+</button>
    </div>
  </div>`;
}
