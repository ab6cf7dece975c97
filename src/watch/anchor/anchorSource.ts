// Which GPS the anchor alarm judges.
import { t } from "../../i18n/index.ts";
import { isRecord } from "../../json.ts";

export type AnchorSource =
  /** This device's own GPS. */
  | { readonly kind: "self" }
  /** The boat's instrument GPS. */
  | { readonly kind: "boat" }
  /** A crew device's own GPS. */
  | { readonly kind: "device"; readonly id: string };

export const SELF_SOURCE: AnchorSource = { kind: "self" };

/** A source whose last judged position was observed this long ago counts as quiet. */
export const SOURCE_QUIET_MS = 45_000;
/** How long it may stay silent before the crew is warned, once. */
export const SOURCE_SILENT_WARN_MS = 180_000;

/** The id of a crew member, as it stands in sources and spans. */
const MEMBER_ID = /^[\w-]{1,64}$/;

export function parseAnchorSource(value: unknown): AnchorSource | undefined {
  if (!isRecord(value)) return undefined;
  const { kind, id } = value;
  if (kind === "self" || kind === "boat") return { kind };
  return kind === "device" && typeof id === "string" && MEMBER_ID.test(id) ? { kind, id } : undefined;
}

export function sameSource(a: AnchorSource, b: AnchorSource): boolean {
  return sourceKey(a) === sourceKey(b);
}

/** "boat", or "device:" and the member's id; null for this device's own GPS. */
export function sourceKey(source: AnchorSource): string | null {
  if (source.kind === "self") return null;
  return source.kind === "boat" ? "boat" : `device:${source.id}`;
}

export function isSourceKey(value: unknown): value is string {
  if (typeof value !== "string") return false;
  return value === "boat" || (value.startsWith("device:") && MEMBER_ID.test(value.slice("device:".length)));
}

/** The source in the user's words. `nameOf` names a crew device by its id, where it can. */
export function sourceLabel(source: AnchorSource, nameOf: (id: string) => string | null | undefined): string {
  if (source.kind === "device") return nameOf(source.id) || t("core.source.crew");
  return t(`core.source.${source.kind}`);
}
