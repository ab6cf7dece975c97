// What a screen's template says, for tests of its words without a browser.
import { nothing, type TemplateResult } from "lit-html";

/** Without its elements. */
export function said(part: unknown): string {
  // Goes down through nested templates and lists. Handlers, null and lit's `nothing` add no words.
  const flat = (value: unknown): string => {
    if (value === nothing || typeof value === "function" || value == null) return "";
    if (Array.isArray(value)) return value.map(flat).join("");
    if (typeof value !== "object" || !("values" in value) || !Array.isArray(value.values)) return String(value);
    const { values } = value;
    if ("strings" in value && Array.isArray(value.strings)) {
      // There is one more string than values, so the last round flattens undefined to an empty
      // text.
      return value.strings.map((text, i) => text + flat(values[i])).join("");
    }
    // Without strings this takes the arguments of lit's `repeat` with a key function: items, key,
    // template. The template is run here for each item.
    const [items, , template] = values;
    return Array.isArray(items) && typeof template === "function"
      ? items.map((item) => flat(template(item))).join("")
      : "";
  };
  return flat(part)
    .replaceAll(/<[^>]*>/g, " ")
    .replaceAll(/\s+/g, " ");
}

/** What its buttons run, in their order. */
export function pressesIn(part: unknown): readonly (() => void)[] {
  if (Array.isArray(part)) return part.flatMap(pressesIn);
  const { strings, values = [] } = (part ?? {}) as Partial<TemplateResult>;
  if (strings) {
    return values.flatMap((value, i) => (strings[i]?.endsWith("@click=") ? [value as () => void] : pressesIn(value)));
  }
  const [rows, , template] = values;
  return Array.isArray(rows) && typeof template === "function" ? rows.flatMap((row) => pressesIn(template(row))) : [];
}
