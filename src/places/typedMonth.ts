// The month of a visit, as a browser without a month picker lets the sailor type it.
const FORMS = [/^(?<year>\d{4})[-/. ]+(?<month>\d{1,2})$/, /^(?<month>\d{1,2})[-/. ]+(?<year>\d{4})$/];

/** "2026-07" for "7/2026" and the like; null when it is no month. */
export function typedMonth(text: string): string | null {
  const { year, month } = FORMS.map((form) => form.exec(text.trim())?.groups).find((found) => found) ?? {};
  if (year === undefined || month === undefined || Number(month) < 1 || Number(month) > 12) return null;
  return `${year}-${month.padStart(2, "0")}`;
}
