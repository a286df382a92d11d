import { setTimeout as wait } from 'node:timers/promises';
import { codeOf, isEqual, messageOf, randomUuid, untilAborted } from '@zorlen/core';
import type {
  MachineAlert,
  MachineCandidate,
  MachineDefinition,
  MachineDescriptor,
  MachineDirectoryEntry,
  MachineProvider,
  MachineSession,
} from '@zorlen/runtime/machines';
import { hostAlertPrefix, type MachineDirectory } from '../directory/directory.ts';
import type { BoundMachine } from '../operations/bound-machine.ts';
import { replyWithin } from '../operations/run.ts';
import type { MachineRuntime } from '../services/runtime.ts';
import type { MachineRecord } from '../store/machine-record.ts';
import { hostDescriptorOf } from './identity.ts';

export interface SupervisorOptions {
  readonly directory: MachineDirectory;
  readonly runtime: MachineRuntime;
  readonly definitionOf: (machine: BoundMachine) => Promise<MachineDefinition>;
  readonly onError: (error: Error) => void;
  /** Tells what the host has to say of the machine; nothing when all is well. */
  readonly tell: (alerts: readonly MachineAlert[]) => void;
  readonly onConnected: (machine: BoundMachine) => void;
  readonly onReported: (entry: MachineDirectoryEntry) => void;
  readonly onLost: (machine: BoundMachine) => Promise<void>;
}

const CONNECT_MILLISECONDS = 60_000;
const CLOSE_MILLISECONDS = 10_000;
const FIRST_PAUSE = 500;
const LONGEST_PAUSE = 30_000; // a machine that is switched on again is there soon enough

const bindAgainAlert = `${hostAlertPrefix}bind-again`;
const unreachableAlert = `${hostAlertPrefix}unreachable`;

/** Whether binding a known machine again may help: it shows another certificate, or has another address by now. */
export function asksForBinding(alerts: readonly MachineAlert[]): boolean {
  return alerts.some(({ code }) => code === bindAgainAlert || code === unreachableAlert);
}

const bindAgainCodes: ReadonlySet<string | undefined> = new Set([
  'MACHINE_TLS_PIN_MISMATCH',
  'MACHINE_SECRET_UNKNOWN',
  'BAMBU_CERTIFICATE_CHANGED',
]);

/** The machine is there, and has another access code than when it was added. */
const refusedCodes: ReadonlySet<string> = new Set(['BAMBU_ACCESS_CODE_REFUSED']);

/** Keeps a machine connected until the signal aborts. */
export async function superviseMachine(
  machine: BoundMachine,
  options: SupervisorOptions,
  signal: AbortSignal,
): Promise<void> {
  const { tell, onError } = options;
  let failures = 0;
  while (!signal.aborted) {
    try {
      failures = (await connectOnce(machine, options, signal)) ? 0 : failures + 1;
    } catch (error) {
      if (signal.aborted) break;
      if (failures === 0) onError(error as Error); // the same again and again tells nothing new
      tell([alertOf(error)]);
      failures += 1;
    }
    const pause = Math.min(FIRST_PAUSE * 2 ** failures, LONGEST_PAUSE);
    await wait(pause, undefined, { signal, ref: false }).catch(() => undefined);
  }
}

/** Serves one connection to its end, and tells whether the machine ever reported. */
async function connectOnce(
  machine: BoundMachine,
  options: SupervisorOptions,
  signal: AbortSignal,
): Promise<boolean> {
  const { directory, definitionOf, onError } = options;
  const { id: machineId, providerId, name } = machine.record;
  const lifetime = new AbortController();
  const both = AbortSignal.any([signal, lifetime.signal]);
  let session: MachineSession | undefined;
  try {
    const definition = await definitionOf(machine);
    session = await openSession(definition, machine, { runtime: options.runtime, signal: both });
    const describe = describerOf(session);
    const descriptor = await replyWithin(CONNECT_MILLISECONDS, describe());
    machine.connected = { session, descriptor };
    options.tell([]);
    options.onConnected(machine);
    return await directory.follow({
      machineId,
      providerId,
      name,
      describe,
      session,
      signal: both,
      onReported: options.onReported,
    });
  } finally {
    if (machine.connected) {
      machine.connected = undefined;
      await options.onLost(machine).catch(onError);
    }
    lifetime.abort(new Error('The session has ended.'));
    await closeSession(session).catch(onError);
  }
}

/** Opens a session, within a time that no driver may exceed. */
export async function openSession(
  definition: MachineDefinition,
  {
    record,
    provider,
  }: { readonly record: ConnectableRecord; readonly provider?: MachineProvider | undefined },
  { runtime, signal }: { readonly runtime: MachineRuntime; readonly signal: AbortSignal },
): Promise<MachineSession> {
  const { configuration, connection } = record;
  const candidate = storedTransport(record.candidate, provider);
  const opening = definition.connect(
    { candidate, configuration, connection, signal },
    runtime.connection(),
  );
  try {
    return await replyWithin(CONNECT_MILLISECONDS, untilAborted(opening, signal));
  } catch (error) {
    opening.then((late) => closeSession(late)).catch(() => undefined); // nobody else would
    throw error;
  }
}

type ConnectableRecord = Pick<MachineRecord, 'candidate' | 'configuration' | 'connection'>;

export async function closeSession(session: MachineSession | undefined): Promise<void> {
  if (session) await replyWithin(CLOSE_MILLISECONDS, session.close());
}

/** An earlier version wrote the path of a serial port as an address. */
function storedTransport(
  candidate: MachineCandidate,
  provider: MachineProvider | undefined,
): MachineCandidate {
  const { endpoint } = candidate;
  const isSerial = provider?.manifest.connection.transport === 'serial';
  if (!isSerial || endpoint.transport !== 'network') return candidate;
  return { ...candidate, endpoint: { transport: 'serial', path: endpoint.address } };
}

/** Gives the same object for as long as the machine says the same of itself. */
function describerOf(session: MachineSession): () => Promise<MachineDescriptor> {
  const incarnation = randomUuid();
  let last: { readonly told: unknown; readonly descriptor: MachineDescriptor } | undefined;
  return async () => {
    const told = await session.getDescriptor();
    if (!last || !isEqual(last.told, told)) {
      last = { told: structuredClone(told), descriptor: hostDescriptorOf(told, incarnation) };
    }
    return last.descriptor;
  };
}

function alertOf(error: unknown): MachineAlert {
  const code = codeOf(error) ?? messageOf(error);
  if (bindAgainCodes.has(code)) {
    return {
      code: bindAgainAlert,
      severity: 'serious',
      message: 'This machine can’t prove any more that it is the one that was bound.',
      blocks: 'everything',
      remedies: [
        { type: 'person', instruction: 'Check that it is your machine, then add it again.' },
      ],
    };
  }
  const reason = plainReason(error);
  const instruction = refusedCodes.has(code)
    ? 'Find the machine again, and add it with that code.'
    : 'Check that it is switched on and on the same network.';
  const isSaid = reason.includes(instruction); // by the driver
  return {
    code: unreachableAlert,
    severity: 'warning',
    message: `Qiv can’t reach this machine: ${reason}`.slice(0, 1024),
    blocks: 'everything',
    ...(!isSaid && { remedies: [{ type: 'person', instruction }] }),
  };
}

const reasons: Readonly<Record<string, string>> = {
  MACHINE_CONNECT_FAILED: 'it refused the connection.',
  MACHINE_CONNECT_TIMEOUT: 'it doesn’t answer.',
  MACHINE_REPLY_TIMEOUT: 'it doesn’t answer.',
};

/** Why a machine can't be connected, as the end of a sentence. */
export const plainReason = (error: unknown) => reasons[messageOf(error)] ?? messageOf(error);
