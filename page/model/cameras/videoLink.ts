// The media connection of one camera: from device to device, on the boat's own network.

/** How long candidates are waited for. */
const GATHER_MS = 3000;

export type Connect = (settings: RTCConfiguration) => RTCPeerConnection;

/** Without servers: nobody outside the boat learns of it. */
export const videoLink: Connect = (settings) => new RTCPeerConnection({ ...settings, iceServers: [] });

/** Its description with all the ways to this device: cameras have no second message for them. */
export async function wholeDescription(connection: RTCPeerConnection): Promise<string> {
  await connection.setLocalDescription();
  if (connection.iceGatheringState !== "complete") {
    await new Promise<void>((resolve) => {
      const timer = setTimeout(resolve, GATHER_MS);
      connection.addEventListener("icegatheringstatechange", () => {
        if (connection.iceGatheringState !== "complete") return;
        clearTimeout(timer);
        resolve();
      });
    });
  }
  return connection.localDescription?.sdp ?? "";
}
