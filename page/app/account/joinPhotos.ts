// Starts what waits for a connection: the writes of the account and its photos.
import { accountStore } from "../../model/account/accountStore.ts";
import { chatFileStore } from "../../model/chat/media/chatFileStore.ts";
import { fileMessages } from "../../model/chat/media/fileMessages.ts";
import { outbox } from "../../model/outbox/outbox.ts";
import { photoStore } from "../../model/photos/photoStore.ts";

export function joinPhotos(): void {
  // The profile may have been read before the backend had the user's word: she would be asked once more.
  let isAgreeing = false;
  outbox.onChange(() => {
    const was = isAgreeing;
    isAgreeing = outbox.items("set_contributor_since").length > 0;
    if (was && !isAgreeing) void accountStore.refreshProfile();
  });
  addEventListener("online", () => {
    void outbox.send();
    photoStore.backOnline();
    fileMessages.backOnline();
    chatFileStore.retry();
  });
}
