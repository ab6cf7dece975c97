// Hears some seconds before it that the system shuts down.
import { createClient } from "@homebridge/dbus-native";

const SYSTEM_BUS = process.env.DBUS_SYSTEM_BUS_ADDRESS || "unix:path=/run/dbus/system_bus_socket";
const [NAME, MEMBER] = ["org.freedesktop.login1", "PrepareForShutdown"];
const MATCH = `type='signal',sender='${NAME}',interface='${NAME}.Manager',member='${MEMBER}'`;

/** Until the answer is called. Where nobody says so beforehand, nothing is heard. */
export function onShutdown(hear: () => void, busAddress = SYSTEM_BUS): () => void {
  if (process.platform !== "linux") return () => {};
  const bus = createClient({ busAddress });
  // A system without it.
  bus.connection.on("error", () => {});
  bus.connection.on("message", ({ member, body }: { member?: string; body?: readonly unknown[] }) => {
    if (member === MEMBER && body?.[0] === true) hear();
  });
  const destination = "org.freedesktop.DBus";
  const call = { destination, path: "/org/freedesktop/DBus", interface: destination, member: "AddMatch" };
  bus.invoke({ ...call, signature: "s", body: [MATCH] }, () => {});
  return () => bus.connection.stream.destroy();
}
