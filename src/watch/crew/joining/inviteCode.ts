// What an invite code holds.

export interface CrewInvite {
  /** The inviter's member id. */
  readonly inviter: string;
  /** 16 bytes, base64url: both devices derive their channel from it. */
  readonly secret: string;
  /** The hash of the inviter's key for this invite, base64url: only its holder can answer. */
  readonly hostKey: string;
  /** Wall ms, whole seconds. */
  readonly expires: number;
  /** The inviter's name, at most 40 bytes. */
  readonly name: string;
}
