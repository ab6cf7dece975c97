export const socialCore = {
  // the kinds of a map post in the order the post composer offers them; their wire values are `question`, `warning`, `event`, `crew_wanted` and `crew_available`
  "socialCore.kind.question": "Question",
  "socialCore.kind.warning": "Warning",
  "socialCore.kind.event": "Event",
  "socialCore.kind.crewWanted": "Crew wanted",
  "socialCore.kind.crewAvailable": "Crew available",
  // the word for a post of any other kind
  "socialCore.post": "Post",
} as const;
