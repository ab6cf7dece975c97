// What the page's own modules find in a browser, for tests of those that need no more than this.

class MadeStorage {
  private readonly texts = new Map<string, string>();
  getItem = (key: string): string | null => this.texts.get(key) ?? null;
  setItem = (key: string, text: string): void => void this.texts.set(key, text);
  removeItem = (key: string): void => void this.texts.delete(key);
}

/** Keeps cookies as a browser does: each written alone, all read at once. */
export class MadeCookies {
  private readonly kept = new Map<string, string>();

  get cookie(): string {
    return [...this.kept].map(([name, value]) => `${name}=${value}`).join("; ");
  }

  set cookie(written: string) {
    const [pair = "", ...attributes] = written.split("; ");
    const at = pair.indexOf("=");
    if (pair.length > 4096) return;
    if (attributes.includes("max-age=0")) this.kept.delete(pair.slice(0, at));
    else this.kept.set(pair.slice(0, at), pair.slice(at + 1));
  }
}

const PAGE = {
  document: Object.assign(new MadeCookies(), {
    visibilityState: "visible",
    addEventListener() {},
    createTreeWalker() {},
  }),
  localStorage: new MadeStorage(),
  location: new URL("http://127.0.0.1/"),
  navigator: { onLine: true },
  addEventListener() {},
};

for (const [name, value] of Object.entries(PAGE)) {
  if (!(name in globalThis)) Object.defineProperty(globalThis, name, { value, configurable: true, writable: true });
}
