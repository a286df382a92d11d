import {
  candidateTimes,
  type DiscoveryInput,
  type MachineDiscoveryEvent,
  type MachineDiscoveryServices,
} from '@zorlen/runtime/machines';
import { longMillModel } from './manifest.ts';

/** The makers of the USB serial chips that such controllers have. */
const bridges: ReadonlySet<string> = new Set([
  '2341', // Arduino
  '2a03', // Arduino, other maker
  '1a86', // CH340
  '0403', // FTDI
  '10c4', // CP210x
  '067b', // PL2303
  '0483', // STM32, with grblHAL
  '16c0', // Teensy, with grblHAL
  '2e8a', // RP2040, with grblHAL
]);

/** Offers the serial ports behind which a controller may be, or the one that a person entered. */
export async function* discoverGrblPorts(
  { endpoint, signal }: Pick<DiscoveryInput, 'endpoint' | 'signal'>,
  { listSerialPorts, clock }: Pick<MachineDiscoveryServices, 'listSerialPorts' | 'clock'>,
): AsyncGenerator<MachineDiscoveryEvent> {
  if (endpoint && endpoint.transport !== 'serial') return;
  const listed = endpoint ? [endpoint] : ((await listSerialPorts?.({ signal })) ?? []);
  const ports: readonly { path: string; vendorId?: string; serialNumber?: string }[] = listed;
  const times = candidateTimes(clock.now());
  for (const { path, vendorId, serialNumber } of ports) {
    if (vendorId !== undefined && !bridges.has(vendorId.toLowerCase())) continue;
    yield {
      type: 'found',
      candidate: {
        id: `serial:${path}`,
        name: `Grbl controller on ${path}`,
        endpoint: { transport: 'serial', path },
        claimedIdentity: {
          ...(serialNumber !== undefined && { serial: serialNumber }),
          model: longMillModel,
        },
        ...times,
      },
    };
  }
}
