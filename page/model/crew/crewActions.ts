// What messages, calls and the chart bring to the crew's screens. Where one is absent, so is its button.

export interface CrewActions {
  /** Opens the crew's thread. */
  messageCrew?: () => void;
  /** Opens a thread with one person. */
  messagePerson?: (account: string, name: string) => void;
  /** Rings these devices of the crew. */
  call?: (devices: readonly string[]) => void;
  /** Asks for the camera where it must, and shares it with the crew or no more. */
  setCameraShared?: (on: boolean) => void;
  /** Opens the viewer of a device's camera. */
  watchCamera?: (device: string) => void;
  /** Asks a crew that is aboard already to take this device in. "alone": there is none, or the user begins another. */
  askAboard?: (vessel: string, name: string) => Promise<"joined" | "alone" | "left">;
  /** Moves the chart to a device. */
  showOnChart?: (device: string) => void;
}
