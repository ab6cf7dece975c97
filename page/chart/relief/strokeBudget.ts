// How many strokes a frame may draw, by how long the last ones took the graphics processor.

/** Drawing them holds up the frame by about so much. */
const TARGET_MS = { moving: 4, resting: 12 } as const;
const FIRST = 40_000;
const [LEAST, MOST] = [1500, 400_000];

export class StrokeBudget {
  private readonly gl: WebGL2RenderingContext;
  private perMs = FIRST / TARGET_MS.resting;
  private running: { readonly fence: WebGLSync; readonly count: number; readonly startedAt: number } | null = null;

  constructor(gl: WebGL2RenderingContext) {
    this.gl = gl;
  }

  /** 0 while the last ones are still being drawn. */
  strokes(isMoving: boolean, now: number): number {
    this.look(now);
    if (this.running) return 0;
    const most = this.perMs * (isMoving ? TARGET_MS.moving : TARGET_MS.resting);
    return Math.min(MOST, Math.max(LEAST, most));
  }

  private look(now: number): void {
    const { gl, running } = this;
    if (!running || gl.getSyncParameter(running.fence, gl.SYNC_STATUS) !== gl.SIGNALED) return;
    gl.deleteSync(running.fence);
    this.running = null;
    // Looked at once a frame only: what took no longer than that may have taken much less.
    const perMs = running.count / Math.max(1, now - running.startedAt - 12);
    this.perMs += (perMs - this.perMs) * 0.5;
  }

  drew(count: number, now: number): void {
    const fence = this.gl.fenceSync(this.gl.SYNC_GPU_COMMANDS_COMPLETE, 0);
    if (fence) this.running = { fence, count, startedAt: now };
  }
}
