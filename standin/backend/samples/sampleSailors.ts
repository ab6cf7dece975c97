// Sailors who are there from the start, so that whoever opens the page sees others.

export const SAILORS = {
  mara: { name: "Mara Lind", about: "Slowly round the islands in an old wooden sloop." },
  tom: { name: "Tom Hale", about: "Weekends, when the wind allows." },
  ines: { name: "Ines Roca", about: "Cook, navigator, and owner of a very small dog." },
} as const;

/** By account id. */
export type SampleSailors = Readonly<Record<keyof typeof SAILORS, string>>;
