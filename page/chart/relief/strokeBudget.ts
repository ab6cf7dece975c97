// How many strokes may be drawn at a time, by how fast the graphics processor drew the last ones.

/** A frame that is asked for meanwhile waits for about so long. */
const TARGET_MS = { moving: 4, resting: 14 } as const;
/** Without a graphics processor. One that draws more says so with the first strokes. */
const FIRST_PER_MS = 300;
const [LEAST, MOST] = [6000, 400_000];
/** The measured time holds whatever else the processor did: the quicker ones tell more. */
const SLOWER_PART = 0.1;

export class StrokeBudget {
  private readonly gl: WebGL2RenderingContext;
  private perMs = FIRST_PER_MS;
  private running: { readonly fence: WebGLSync; readonly count: number; readonly startedAt: number } | null = null;

  constructor(gl: WebGL2RenderingContext) {
    this.gl = gl;
  }

  /** 0 while the last ones are still being drawn. */
  strokes(isMoving: boolean): number {
    this.look();
    if (this.running) return 0;
    const most = this.perMs * TARGET_MS[isMoving ? "moving" : "resting"];
    return Math.min(MOST, Math.max(LEAST, most));
  }

  private look(): void {
    const { gl, running } = this;
    if (!running || gl.getSyncParameter(running.fence, gl.SYNC_STATUS) !== gl.SIGNALED) return;
    gl.deleteSync(running.fence);
    this.running = null;
    const perMs = running.count / Math.max(1, performance.now() - running.startedAt);
    this.perMs += (perMs - this.perMs) * (perMs > this.perMs ? 1 : SLOWER_PART);
  }

  drew(count: number): void {
    const { gl } = this;
    const fence = gl.fenceSync(gl.SYNC_GPU_COMMANDS_COMPLETE, 0);
    gl.flush();
    if (fence) this.running = { fence, count, startedAt: performance.now() };
  }
}
