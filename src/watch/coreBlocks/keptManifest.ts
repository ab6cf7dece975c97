// The release manifest as this program keeps it, in a store of its own or the page's.
import { type BlockManifest, type FileRef, isHash } from "../../data/blocks/releaseManifest.ts";
import { isRecord, isTextList } from "../../json.ts";
import { isFiniteNumber } from "../../numbers.ts";

const isText = (value: unknown): value is string => typeof value === "string";
const isFile = (value: unknown): value is FileRef =>
  isRecord(value) &&
  isText(value.url) &&
  isFiniteNumber(value.bytes) &&
  isFiniteNumber(value.size) &&
  isHash(value.sha256);
const isTier = (value: unknown): boolean =>
  isRecord(value) && isFiniteNumber(value.extentFrom) && isFiniteNumber(value.z);

/** Whether nothing that reads it can trip over it. Its content was checked when it was parsed. */
export function isKeptManifest(value: unknown): value is BlockManifest {
  if (!isRecord(value) || !isRecord(value.index) || !isRecord(value.docRefs)) return false;
  const { version, reader, built, url, withdrawn, overview, index, docRefs } = value;
  return (
    isText(version) &&
    version !== "" &&
    isFiniteNumber(reader) &&
    isText(built) &&
    isText(url) &&
    (withdrawn === undefined || isTextList(withdrawn)) &&
    isTextList(overview) &&
    Array.isArray(index.tiers) &&
    index.tiers.every(isTier) &&
    isRecord(index.root) &&
    Object.values(index.root).every((files) => isRecord(files) && Object.values(files).every(isFile)) &&
    Object.values(docRefs).every((doc) => isRecord(doc) && isText(doc.id) && isFile(doc))
  );
}
