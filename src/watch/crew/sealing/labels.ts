// The words that keep keys and boxes of different uses apart. Every device must have the same; changing one locks out the others.

/** What is derived from a crew key, a pairing secret or two devices' keys. */
export const LABELS = {
  pairingSeal: "quillomarn pairing seal v2",
  pairingChannel: "quillomarn pairing channel v2",
  pairingRelay: "quillomarn pairing relay v2",
  frameKey: "quillomarn crew frame",
  crewChannel: "quillomarn crew channel",
  crewRelay: "quillomarn crew relay",
  boatProof: "quillomarn boat proof",
  crewEnd: "quillomarn crew end",
  crewRemoved: (memberId: string) => `quillomarn crew removed ${memberId}`,
  sharedTag: "quillomarn shared tag",
  sealedDoc: "quillomarn sealed doc",
  box: (use: string) => `quillomarn box ${use}`,
  /** In front of what each frame is bound to: 22 characters. */
  frameBinding: "quillomarn-crew-frame2",
  /** In the tag of each line on the local network: 21 characters. */
  lanTag: "quillomarn-crew-line1",
} as const;

/** What a sealed box is for. A box for one use never opens for another. */
export const BOX_USES = {
  /** The crew, handed to a joiner. */
  handOver: "pairing",
  /** A new crew key for one member. */
  epoch: "epoch",
  /** An invite code, as the answer to a request to join. */
  joinAnswer: "join-request",
  directMessage: (messageId: string) => `chat-dm ${messageId}`,
} as const;
