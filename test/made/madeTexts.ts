// The short texts that a page keeps on its device, in memory.
export const madeTexts = (kept = new Map<string, string>()) => ({
  getItem: (key: string): string | null => kept.get(key) ?? null,
  setItem: (key: string, text: string): void => void kept.set(key, text),
  removeItem: (key: string): void => void kept.delete(key),
});
