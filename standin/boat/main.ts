// `npm run boat` lets the sample boat live on this computer's ports until Ctrl+C, and does what is typed.
import { createInterface } from "node:readline";
import { BOAT_COMMANDS, SampleBoat } from "./sampleBoat.ts";

const boat = await SampleBoat.start({ sentences: { port: 10110, udpPort: 10110 }, signalK: { port: 3000 } });
const { tcp, udpPort, signalK } = boat.addresses;
console.log(`She lies at anchor in West Bay.
  NMEA sentences over TCP at ${tcp}, and over UDP to port ${udpPort}
  Signal K at http://${signalK}/signalk

${BOAT_COMMANDS.join("\n")}
`);
createInterface({ input: process.stdin }).on("line", (line) => console.log(boat.command(line)));
