/*
 * Lists and opens serial ports through a driver that the host supplies. Whatever the driver
 * reports is treated as unknown data and reduced to checked text fields, and an opened port is
 * wrapped by boundStream under the limits of the request.
 */
import type { Duplex } from 'node:stream';
import { isPlainRecord } from '@zorlen/core';
import type {
  ByteStream,
  OpenSerialRequest,
  SerialPortDescription,
} from '@zorlen/runtime/machines';
import { MachineError } from '../machine-error.ts';
import { boundStream } from './streams.ts';

/** What reaches the serial ports of a computer. The desktop application has none. */
export interface SerialDriver {
  list(): Promise<readonly unknown[]>;
  /** Gives an open port. */
  open(path: string, baudRate: number): Promise<Duplex>;
}

export async function listSerialPorts(
  driver: SerialDriver,
  signal: AbortSignal,
): Promise<readonly SerialPortDescription[]> {
  signal.throwIfAborted();
  const ports = await driver.list();
  // An entry that portOf can't use becomes an empty array, which flatMap drops, so one bad port
  // doesn't spoil the list.
  return ports.flatMap((port) => portOf(port) ?? []);
}

/** What is usable of a port's description; nothing without a path. */
export function portOf(port: unknown): SerialPortDescription | undefined {
  if (!isPlainRecord(port)) return undefined;
  const { path, vendorId, productId, manufacturer, serialNumber } = port;
  if (typeof path !== 'string' || path === '') return undefined;
  const vendor = usbIdOf(vendorId);
  const product = usbIdOf(productId);
  return {
    path,
    ...(vendor && { vendorId: vendor }),
    ...(product && { productId: product }),
    ...(isText(manufacturer) && { manufacturer }),
    ...(isText(serialNumber) && { serialNumber }),
  };
}

const isText = (value: unknown): value is string => typeof value === 'string' && value !== '';

/**
 * Brings USB ids to four lower-case digits, so that they compare equal however a driver writes
 * them: '2A3' becomes '02a3', while '0x2a3' is left out.
 */
function usbIdOf(id: unknown): string | undefined {
  return typeof id === 'string' && /^[0-9a-f]{1,4}$/i.test(id)
    ? id.toLowerCase().padStart(4, '0')
    : undefined;
}

export async function openSerial(
  driver: SerialDriver,
  request: OpenSerialRequest,
): Promise<ByteStream> {
  const { path, baudRate, signal } = request;
  signal.throwIfAborted();
  // Refuses zero, negatives, fractions and NaN before the driver touches the port.
  if (!Number.isSafeInteger(baudRate) || baudRate <= 0) {
    throw new MachineError('MACHINE_SERIAL_BAUD_INVALID');
  }
  return boundStream(await driver.open(path, baudRate), request);
}
