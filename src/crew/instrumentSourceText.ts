/** The label of a reading, naming the device of the crew that relayed it. */
export function crewInstrumentSourceText(label: string, source?: { readonly name: string } | null): string {
  return source ? `${label} · via ${source.name || "crew"}` : label;
}
