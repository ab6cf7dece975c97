// Hears some seconds before it that the system shuts down or sleeps.
import { createClient } from "@homebridge/dbus-native";

const SYSTEM_BUS = process.env.DBUS_SYSTEM_BUS_ADDRESS || "unix:path=/run/dbus/system_bus_socket";
const NAME = "org.freedesktop.login1";

interface Signal {
  readonly member?: string;
  readonly body?: readonly unknown[];
}

/** `hear`: by the signal's name. Until the answer is called. Where nobody says so beforehand, nothing is heard. */
export function onSystemEnds(
  hear: { readonly PrepareForShutdown: () => void; readonly PrepareForSleep: () => void },
  busAddress = SYSTEM_BUS,
): () => void {
  if (process.platform !== "linux") return () => {};
  const bus = createClient({ busAddress });
  // A system without it.
  bus.connection.on("error", () => {});
  const hearers = new Map(Object.entries(hear));
  bus.connection.on("message", ({ member = "", body }: Signal) => {
    if (body?.[0] === true) hearers.get(member)?.();
  });
  const destination = "org.freedesktop.DBus";
  const call = { destination, path: "/org/freedesktop/DBus", interface: destination, member: "AddMatch" };
  for (const member of hearers.keys()) {
    const match = `type='signal',sender='${NAME}',interface='${NAME}.Manager',member='${member}'`;
    bus.invoke({ ...call, signature: "s", body: [match] }, () => {});
  }
  return () => bus.connection.stream.destroy();
}
