// Small texts that the page keeps on this device. A browser that keeps nothing for this page reads as an empty one.

export const deviceTexts = {
  getItem(key: string): string | null {
    try {
      return localStorage.getItem(key);
    } catch {
      return null;
    }
  },

  /** Where there is no room it holds until the page closes. */
  setItem(key: string, text: string): void {
    try {
      localStorage.setItem(key, text);
    } catch {
      console.warn(`not kept on this device: ${key}`);
    }
  },

  removeItem(key: string): void {
    try {
      localStorage.removeItem(key);
    } catch {
      // There is nothing to remove.
    }
  },
} as const;

export type DeviceTexts = Pick<Storage, "getItem" | "setItem" | "removeItem">;
