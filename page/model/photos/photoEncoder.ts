// Photos made ready for sending: upright, in two sizes, without what the camera wrote into them.
import type { EncodedPhoto, PhotoAnswer, PhotoCrop, PhotoRequest } from "../../../storage/photos/photoMessages.ts";

export type { EncodedPhoto, PhotoCrop } from "../../../storage/photos/photoMessages.ts";

interface Waiter {
  readonly resolve: (photo: EncodedPhoto) => void;
  readonly reject: (error: Error) => void;
}

/** One worker for all who pick photos. It ends when nobody waits: a photo's memory is worth more elsewhere. */
export class PhotoEncoder {
  private readonly start: () => Worker;
  private worker: Worker | null = null;
  private readonly waiters = new Map<number, Waiter>();
  private lastId = 0;

  constructor(start: () => Worker) {
    this.start = start;
  }

  /** Fails for what is no picture. */
  encode(file: Blob, crop: PhotoCrop | null = null): Promise<EncodedPhoto> {
    this.worker ??= this.open();
    const { worker } = this;
    const id = ++this.lastId;
    return new Promise((resolve, reject) => {
      this.waiters.set(id, { resolve, reject });
      worker.postMessage({ id, file, crop } satisfies PhotoRequest);
    });
  }

  private open(): Worker {
    const worker = this.start();
    worker.onmessage = ({ data }: MessageEvent<PhotoAnswer>) => {
      const waiter = this.waiters.get(data.id);
      this.waiters.delete(data.id);
      if ("photo" in data) waiter?.resolve(data.photo);
      else waiter?.reject(new Error(data.error));
      if (this.waiters.size === 0) this.end();
    };
    worker.onerror = () => {
      for (const { reject } of this.waiters.values()) reject(new Error("The photo worker has ended"));
      this.waiters.clear();
      this.end();
    };
    return worker;
  }

  private end(): void {
    this.worker?.terminate();
    this.worker = null;
  }
}

export const photoEncoder = new PhotoEncoder(
  () =>
    new Worker(new URL("../../../workers/photo/photoWorker.ts", import.meta.url), { type: "module", name: "photo" }),
);
