// The losing version of a conflict between two devices, which stays beside the other one.
import { cutText } from "../../../src/route/planRecord.ts";
import { timeId } from "../../run/timeId.ts";

interface NamedRecord {
  readonly id: string;
  readonly name: string;
  readonly createdAt: number;
  readonly updatedAt: number;
}

/** `worded`: its name as it is told from the other one's, cut to `nameMax` characters. */
export function otherVersion<Row extends NamedRecord>(
  row: Row,
  name: string,
  worded: (name: string) => string,
  nameMax: number,
): Row {
  const now = Date.now();
  const over = Math.max(0, worded(name).length - nameMax);
  return { ...row, id: timeId(), name: worded(cutText(name, name.length - over)), createdAt: now, updatedAt: now };
}
