// All streaks of a frame as one triangle strip: each tapers and fades towards its tail.

export const HALO_PX = 1.1;
export const TAIL_PX = 52;
const HEAD_WIDTH_PX = 2.4;
const TAIL_WIDTH_PX = 0.7;
/** x and y; then the way across, half the width, the way ahead of the head, and the opacity. */
export const FLOATS = 6;

export class StreakStrip {
  private data = new Float32Array(FLOATS * 4096);
  private used = 0;
  streaks = 0;

  get vertices(): number {
    return this.used / FLOATS;
  }

  get floats(): Float32Array {
    return this.data.subarray(0, this.used);
  }

  clear(): void {
    this.used = 0;
    this.streaks = 0;
  }

  /**
   * Points as x and y by turns, from the head to the tail; `ratio`: device pixels in one. Runs for thousands of points in
   * each frame, and makes nothing that has to be cleared away.
   */
  add(points: Float32Array, count: number, opacity: number, ratio: number): void {
    const margin = HALO_PX + 1 / ratio;
    let gone = 0;
    // The way from each point towards the head: the one before told it for this one.
    let [headX, headY, headPx] = [0, 0, 0];
    for (let i = 0; i < count; i++) {
      const x = points[2 * i] ?? 0;
      const y = points[2 * i + 1] ?? 0;
      let [tailX, tailY, tailPx] = [0, 0, 0];
      if (i < count - 1) {
        tailX = x - (points[2 * i + 2] ?? 0);
        tailY = y - (points[2 * i + 3] ?? 0);
        tailPx = Math.sqrt(tailX * tailX + tailY * tailY);
        tailX /= tailPx || 1;
        tailY /= tailPx || 1;
      }
      gone += headPx;
      // Between two pieces the middle of their ways.
      const ux = headX + tailX;
      const uy = headY + tailY;
      const length = Math.sqrt(ux * ux + uy * uy) || 1;
      [headX, headY, headPx] = [tailX, tailY, tailPx];
      const part = gone / TAIL_PX;
      const half = (HEAD_WIDTH_PX + (TAIL_WIDTH_PX - HEAD_WIDTH_PX) * part) / 2;
      const edge = half + margin;
      const left = Math.max(0, 1 - part);
      const seen = opacity * left * Math.sqrt(left);
      const [alongX, alongY] = [(ux / length) * edge, (uy / length) * edge];
      const [across, width] = [edge * ratio, half * ratio];
      if (i === 0) {
        const [capX, capY] = [x + alongX, y + alongY];
        // Two equal corners make triangles of no area between this streak and the last one.
        if (this.used > 0) this.push(capX - alongY, capY + alongX, across, width, across, seen);
        this.push(capX - alongY, capY + alongX, across, width, across, seen);
        this.push(capX + alongY, capY - alongX, -across, width, across, seen);
      }
      this.push(x - alongY, y + alongX, across, width, 0, seen);
      this.push(x + alongY, y - alongX, -across, width, 0, seen);
      if (i === count - 1) this.push(x + alongY, y - alongX, -across, width, 0, seen);
    }
    this.streaks += 1;
  }

  private push(x: number, y: number, across: number, width: number, ahead: number, opacity: number): void {
    if (this.used + FLOATS > this.data.length) {
      const grown = new Float32Array(2 * this.data.length);
      grown.set(this.data);
      this.data = grown;
    }
    const { data, used } = this;
    data[used] = x;
    data[used + 1] = y;
    data[used + 2] = across;
    data[used + 3] = width;
    data[used + 4] = ahead;
    data[used + 5] = opacity;
    this.used = used + FLOATS;
  }
}
