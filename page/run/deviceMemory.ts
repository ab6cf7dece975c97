/** Gigabytes that the device has, in coarse steps; null: not every browser tells. */
export function deviceMemoryGiB(): number | null {
  const memory: unknown = Reflect.get(navigator, "deviceMemory");
  return typeof memory === "number" ? memory : null;
}
