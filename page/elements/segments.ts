// A row of buttons of which one is chosen.
import { html } from "lit-html";
import { chooseByKeys } from "./focusKeys.ts";

export interface Segment<Value> {
  readonly value: Value;
  readonly words: string;
  /** Said by a screen reader and shown when pointed at, where the words are short. */
  readonly title?: string;
}

/**
 * `label` names the group to a screen reader. Nothing is marked while `chosen` is none of the values. `disabled`: what
 * stands beside it says why.
 */
export function segments<Value>(
  label: string,
  choices: readonly Segment<Value>[],
  chosen: Value | null,
  choose: (value: Value) => void,
  disabled = false,
): unknown {
  const at = choices.findIndex((choice) => choice.value === chosen);
  const buttons = choices.map(
    ({ value, words, title }, i) => html`<button
        type="button"
        class="qm-segment"
        role="radio"
        aria-checked=${i === at}
        aria-label=${title ?? words}
        title=${title ?? ""}
        tabindex=${i === Math.max(at, 0) ? 0 : -1}
        ?disabled=${disabled}
        @click=${() => value !== chosen && choose(value)}
      >${words}</button>`,
  );
  return html`<div class="qm-segments" role="radiogroup" aria-label=${label} @keydown=${chooseByKeys}>${buttons}</div>`;
}
