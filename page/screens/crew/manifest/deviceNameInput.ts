// The field in which this device's name is edited, in the place of the name.
import { html } from "lit-html";
import { createRef, ref } from "lit-html/directives/ref.js";
import { deviceName } from "../../../../src/deviceNames.ts";
import { t } from "../../../../src/i18n/index.ts";

/** As `cleanName` keeps it. */
export const NAME_MAX = 60;

/** `answer` is called once: with the text, or with null when nothing is to change. */
export function deviceNameInput(label: string, kind: string, answer: (text: string | null) => void): () => unknown {
  const field = createRef<HTMLInputElement>();
  let isOpen = true;
  const end = (saves: boolean) => {
    if (!isOpen) return;
    isOpen = false;
    const text = field.value?.value ?? "";
    answer(saves && text.trim() !== label ? text : null);
  };
  const pressed = (event: KeyboardEvent) => {
    if (event.key !== "Enter" && event.key !== "Escape") return;
    // Escape would also close the task.
    event.stopPropagation();
    event.preventDefault();
    end(event.key === "Enter");
  };
  let isNew = true;
  const shown = (element: Element | undefined) => {
    if (!isNew || !(element instanceof HTMLInputElement)) return;
    isNew = false;
    // It stands in the page once the drawing is done.
    queueMicrotask(() => element.select());
  };
  const save = () => end(true);
  const keepFocus = (event: Event) => event.preventDefault();
  return () => html`<span class="qm-crew-edit">
    <input
      class="qm-input"
      maxlength=${NAME_MAX}
      autocomplete="off"
      .defaultValue=${label}
      placeholder=${deviceName("", kind)}
      aria-label=${t("crew.deviceNameLabel")}
      ${ref(field)}
      ${ref(shown)}
      @keydown=${pressed}
      @blur=${save}
    />
    <button
      type="button"
      class="qm-button"
      aria-label=${t("crew.saveName")}
      @pointerdown=${keepFocus}
      @mousedown=${keepFocus}
      @click=${save}
    >
      ${t("crew.save")}
    </button>
  </span>`;
}
