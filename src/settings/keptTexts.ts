/** Texts that a device keeps under names. A store that refuses to write only forgets. */
export interface KeptTexts {
  getItem(key: string): string | null;
  setItem(key: string, text: string): void;
}
