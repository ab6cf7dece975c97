// How people and their devices are named.
import { t } from "./i18n/index.ts";

/** A name as members, devices and vessels keep it. */
export function cleanName(value: unknown): string {
  return typeof value === "string" ? value.trim().replace(/\s+/g, " ").slice(0, 60) : "";
}

export function personName(name: string | null | undefined): string {
  return name?.trim() ?? "";
}

export function firstName(name: string | null | undefined): string {
  return personName(name).split(/\s+/)[0] ?? "";
}

export type KindNoun = "phone" | "tablet" | "laptop";

const KIND_NOUNS = new Map<string, KindNoun>([
  ["iPhone", "phone"],
  ["Android phone", "phone"],
  ["iPad", "tablet"],
  ["Android tablet", "tablet"],
]);

export function kindNoun(kind: string | null | undefined): KindNoun {
  return KIND_NOUNS.get(kind?.trim() ?? "") ?? "laptop";
}

function knownKind(kind: string | null | undefined): KindNoun | null {
  const trimmed = kind?.trim() ?? "";
  return trimmed === "" || trimmed === "device" ? null : kindNoun(trimmed);
}

/** The device's own label, else a name for its kind. */
export function deviceName(label: string | null | undefined, kind: string | null | undefined): string {
  const own = label?.trim();
  if (own) return own;
  const noun = knownKind(kind);
  return noun ? t(`crewCore.name.${noun}`) : t("crewCore.name.device");
}

/** “Ann's phone”; without a person's name the device's alone. */
export function personsDevice(
  name: string | null | undefined,
  label: string | null | undefined,
  kind: string | null | undefined,
): string {
  const person = firstName(name);
  if (!person) return deviceName(label, kind);
  const noun = knownKind(kind);
  const device = label?.trim() || (noun ? t(`core.noun.${noun}`) : t("crewCore.name.deviceNoun"));
  return t("crewCore.name.personsDevice", { person, device });
}

export interface NamedDevice {
  readonly id: string;
  readonly name?: string | null;
  readonly label?: string | null;
  readonly kind?: string | null;
}

/** A name for each device by its id. Equal names are told apart by numbers, on every device of the crew alike. */
export function crewDeviceNames(devices: readonly NamedDevice[], selfId: string | null): Map<string, string> {
  const names = new Map<string, string>();
  const uses = new Map<string, number>();
  for (const { id, name, label, kind } of devices.toSorted((a, b) => (a.id < b.id ? -1 : a.id > b.id ? 1 : 0))) {
    if (id === selfId) {
      names.set(id, t("core.source.self"));
      continue;
    }
    const shown = personsDevice(name, label, kind);
    const use = (uses.get(shown.toLowerCase()) ?? 0) + 1;
    uses.set(shown.toLowerCase(), use);
    names.set(id, use === 1 ? shown : `${shown} ${use}`);
  }
  return names;
}

/** In place: the captain first, the others by name. */
export function sortCrewDevices<D extends { readonly id: string; readonly name: string }>(
  devices: D[],
  captainId: string | null,
): D[] {
  const isCaptain = (device: D) => Number(device.id === captainId);
  return devices.sort((a, b) => isCaptain(b) - isCaptain(a) || a.name.localeCompare(b.name));
}
