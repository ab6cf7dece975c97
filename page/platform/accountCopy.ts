// A last answer kept on this device, for the account that it was given to.
import { parseJson, recordOf } from "../../src/json.ts";
import { type DeviceTexts, deviceTexts } from "./deviceTexts.ts";

export interface AccountCopy {
  /** Undefined where there is none of this account's. */
  load(): unknown;
  save(value: unknown): void;
  forget(): void;
}

export function accountCopy(key: string, account: () => string | null, texts: DeviceTexts = deviceTexts): AccountCopy {
  return {
    load: () => {
      const { of, value } = recordOf(parseJson(texts.getItem(key)));
      return of !== undefined && of === account() ? value : undefined;
    },
    save: (value) => {
      const of = account();
      if (of !== null) texts.setItem(key, JSON.stringify({ of, value }));
    },
    forget: () => texts.removeItem(key),
  };
}
