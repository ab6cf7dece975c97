// Work for the next display frame: each job once, however often it was asked for.

type Job = () => void;

const waiting = new Set<Job>();

/** A page that is hidden has no frames: its jobs wait until it shows again. */
export function queueFrameJob(job: Job): void {
  if (waiting.size === 0) requestAnimationFrame(runJobs);
  waiting.add(job);
}

export function dropFrameJob(job: Job): void {
  waiting.delete(job);
}

/** Those queued meanwhile run at the frame after; one that throws is reported, and the others still run. */
function runJobs(): void {
  const jobs = [...waiting];
  waiting.clear();
  for (const job of jobs) {
    try {
      job();
    } catch (error) {
      reportError(error);
    }
  }
}
