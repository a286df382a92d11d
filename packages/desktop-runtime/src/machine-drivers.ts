import type { MachineProvider } from '@zorlen/runtime/machines';

/** What a driver's package exports: one factory for each type of machine, in the order in which they are listed. */
type MachineFactories = readonly (() => MachineProvider)[];

/** The drivers of this application, one line each. Their code is loaded when somebody asks for machines. */
const drivers: readonly (() => Promise<MachineFactories>)[] = [
  async () => (await import('@zorlen/bambu-plugin')).machines,
  async () => (await import('@zorlen/grbl-plugin')).machines,
  async () => (await import('@zorlen/carvera-plugin')).machines,
];

/** The types of machines that this application can find, bind and drive. */
export async function loadMachineProviders(): Promise<readonly MachineProvider[]> {
  const factories = await Promise.all(drivers.map((load) => load()));
  return factories.flat().map((create) => create());
}
