// What users are told of newer builds, the newest first. In English alone: each is told once, soon after it was written.

export interface Change {
  /** Stays as it is: devices remember up to which one was read. */
  readonly id: string;
  readonly words: string;
}

export const CHANGES: readonly Change[] = [
  { id: "zoom", words: "Buttons beside the chart bring it closer and further away." },
  { id: "more-tools", words: "On a phone held sideways every tool can be reached, behind “More”." },
  { id: "measured-depth", words: "A depth measured at the boat corrects the chart’s depths." },
  { id: "undo-raise", words: "A raised anchor can be taken back for half a minute." },
  { id: "callouts", words: "The depth under the boat can be said aloud as it changes." },
];
