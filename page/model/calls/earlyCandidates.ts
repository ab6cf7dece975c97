// Candidates that came before this device opened the connection that they belong to.

type Candidate = RTCIceCandidateInit | null;

const CONNECTIONS_MAX = 16;
const CANDIDATES_MAX = 64;

export class EarlyCandidates {
  private readonly held = new Map<string, Candidate[]>();

  add(pcid: string, ice: Candidate): void {
    const known = this.held.get(pcid);
    if (known) {
      if (known.length < CANDIDATES_MAX) known.push(ice);
    } else if (this.held.size < CONNECTIONS_MAX) this.held.set(pcid, [ice]);
  }

  take(pcid: string): readonly Candidate[] {
    const taken = this.held.get(pcid) ?? [];
    this.held.delete(pcid);
    return taken;
  }

  clear(): void {
    this.held.clear();
  }
}
