// Small texts that the page keeps on this device. A browser that keeps nothing for this page reads as an empty one.

/** What there was no room for holds until the page closes. */
const unkept = new Map<string, string>();

export const deviceTexts = {
  getItem(key: string): string | null {
    const text = unkept.get(key);
    if (text !== undefined) return text;
    try {
      return localStorage.getItem(key);
    } catch {
      return null;
    }
  },

  setItem(key: string, text: string): void {
    try {
      localStorage.setItem(key, text);
      unkept.delete(key);
    } catch {
      unkept.set(key, text);
      console.warn(`not kept on this device: ${key}`);
    }
  },

  removeItem(key: string): void {
    unkept.delete(key);
    try {
      localStorage.removeItem(key);
    } catch {
      // There is nothing to remove.
    }
  },
} as const;

export type DeviceTexts = Pick<Storage, "getItem" | "setItem" | "removeItem">;
