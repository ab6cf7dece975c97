// Who may do what. Each call names one of these rules, and each table one of the conditions.
// A rule stands in these files even when a single call uses it: whoever asks "who sees this?" reads them alone.
export * from "./rights/aboard.ts";
export * from "./rights/boats.ts";
export * from "./rights/crews.ts";
export * from "./rights/flotillas.ts";
export * from "./rights/messages.ts";
export * from "./rights/passedKeys.ts";
export * from "./rights/people.ts";
export * from "./rights/places.ts";
export * from "./rights/posts.ts";
export * from "./rights/seats.ts";
export * from "./rights/stays.ts";
export * from "./rights/ties.ts";
export * from "./rights/voyages.ts";
