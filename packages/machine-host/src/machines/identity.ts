/*
 * Builds the descriptions of machines that the host hands out. For a live session, the reported
 * descriptor is checked and stamped so that answers can be told apart. For a machine that isn't
 * connected, the entry comes from its record: the last report if there is one, otherwise what the
 * binding and the driver's manifest tell.
 */
import { recordDigestOf } from '@zorlen/core';
import {
  machineCapabilitiesOf,
  machineDescriptorSchema,
  type MachineDescriptor,
  type MachineDirectoryEntry,
  type MachineProvider,
} from '@zorlen/runtime/machines';
import type { MachineRecord } from '../store/machine-record.ts';

/** What a session says that its machine is, with what the host adds to tell one answer from another. */
export function hostDescriptorOf(described: unknown, incarnation: string): MachineDescriptor {
  const descriptor = machineDescriptorSchema.parse(described);
  const { capabilities } = descriptor;
  // Profiles of qualified actions and holds only; the empty list drops out in flatMap, and the Set
  // below removes repeats.
  const profiles = [...capabilities.actions, ...capabilities.holds].flatMap(({ qualification }) =>
    qualification.status === 'qualified' ? qualification.profileId : [],
  );
  // The revision is a digest of the capabilities as reported, before the host's fields are added,
  // so it doesn't depend on the incarnation.
  return {
    ...descriptor,
    capabilities: {
      ...capabilities,
      revision: recordDigestOf(capabilities),
      incarnation,
      qualifications: [...new Set(profiles)],
    },
  };
}

/** A bound machine while it isn't connected: as it was last, or as far as its binding tells. */
export function storedEntryOf(
  { id: machineId, providerId, name, last, ...record }: MachineRecord,
  provider: MachineProvider | undefined,
): Omit<MachineDirectoryEntry, 'testing'> {
  // Even a last snapshot that said connected is given as disconnected, without its operations.
  const identity = last ?? unreportedIdentity(record, providerId, provider);
  const { descriptor, snapshot } = identity;
  return {
    machineId,
    providerId,
    name,
    descriptor,
    freshness: 'stale',
    snapshot: { ...snapshot, connection: 'disconnected', operations: [] },
  };
}

/**
 * For a machine with no stored report. Without its driver, the provider id stands in as vendor.
 */
function unreportedIdentity(
  { physicalId, candidate, boundAt }: Pick<MachineRecord, 'physicalId' | 'candidate' | 'boundAt'>,
  providerId: string,
  provider: MachineProvider | undefined,
): Pick<MachineDirectoryEntry, 'descriptor' | 'snapshot'> {
  const capabilities = provider ? machineCapabilitiesOf(provider.manifest) : unknownCapabilities;
  return {
    descriptor: {
      id: physicalId,
      name: candidate.name,
      vendor: provider?.vendor ?? providerId,
      model: candidate.claimedIdentity.model ?? 'unknown',
      firmware: 'unknown',
      capabilities: {
        ...capabilities,
        revision: 'unreported',
        incarnation: 'unreported',
        qualifications: [],
      },
    },
    snapshot: {
      connection: 'disconnected',
      observedAt: boundAt,
      state: { status: 'unknown' },
      components: [],
      activities: [],
      checks: [],
      availability: [],
      alerts: [],
    },
  };
}

/**
 * Used when the driver isn't found: no actions, holds or jobs are offered.
 */
const unknownCapabilities: ReturnType<typeof machineCapabilitiesOf> = {
  connection: {
    transport: 'network',
    exclusive: false,
    opening: 'nothing',
    identity: 'authenticated',
  },
  axes: [],
  components: [{ id: 'controller', label: 'Controller', kind: 'controller' }],
  processes: [],
  actions: [],
  holds: [],
  jobs: { type: 'unsupported' },
  stop: {
    motion: 'halts',
    spindle: 'none',
    heaters: 'none',
    position: 'may-be-lost',
    recovery: [],
  },
};
