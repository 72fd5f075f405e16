import dbus, { type MessageBus } from "dbus-native";

/** A message bus inside the test's process, with as many connections as the test asks for. */
export interface TestBus {
  connect(): MessageBus;
  close(): Promise<void>;
}

export async function openTestBus(): Promise<TestBus> {
  const broker = dbus.createBroker();
  const busAddress = await new Promise<string>((resolve, reject) => {
    broker.listen((error, address) => (error ? reject(error) : resolve(address)));
  });
  const open: MessageBus[] = [];
  return {
    connect: () => {
      const bus = dbus.sessionBus({ busAddress, plainValues: true, timeout: 60_000 });
      open.push(bus);
      return bus;
    },
    close: async () => {
      for (const bus of open) await bus.close();
      broker.close();
    },
  };
}
