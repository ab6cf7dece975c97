// Starts what waits for a connection: the writes of the account and its photos.
import { outbox } from "../model/outbox/outbox.ts";
import { photoStore } from "../model/photos/photoStore.ts";

export function joinPhotos(): void {
  addEventListener("online", () => {
    void outbox.send();
    photoStore.backOnline();
  });
}
