// Ids that sort by the time at which the page made them.
import { uuidv7 } from "../../src/uuidv7.ts";

export const timeId = (): string => uuidv7(Date.now(), (count) => crypto.getRandomValues(new Uint8Array(count)));
