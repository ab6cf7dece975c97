/**
 * English chip texts for grounding; {time} and {judge} stay as placeholders.
 */
export const grounding = {
  "grounding.chipAground": "⚠ AGROUND",
  "grounding.chipShallow": "⚠ SHALLOW",
  "grounding.chipMuted": "muted {time} · {judge}",
  "grounding.chipSilence": "Silence · {judge}",
} as const;
