// What is reported of machines. It stands apart, since nothing else here needs their actions to be loaded.

import type { AdmissionRefusalReport, OperationReport } from '@zorlen/machine-host';
import {
  standardMachineActions,
  standardMachineHolds,
  type MachineOperationKind,
} from '@zorlen/runtime/machines';
import {
  closedOrNone,
  present,
  RuntimeEntryName,
  type HostFields,
  type RuntimeEntry,
} from './entries.ts';
import { clampMilliseconds, closedCode, closedValue, runtimeVocabulary } from './vocabulary.ts';

const machineKinds: ReadonlySet<string> = new Set<MachineOperationKind>([
  'action',
  'transfer',
  'start',
  'stop',
  'hold',
]);
/**
 * Holds count as known actions too. Any other action name is closed before it is reported.
 */
const machineActions: ReadonlySet<string> = new Set(
  Object.keys({ ...standardMachineActions, ...standardMachineHolds }),
);

/**
 * A status that isn't listed keeps its own name, see the fallback in machineEntry. "accepted" has
 * to become "succeeded" for the queue to merge such entries.
 */
const machineOutcomes: Partial<Record<OperationReport['status'], string>> = {
  accepted: 'succeeded',
  rejected: 'issue',
};

/**
 * The caller stands after the context on purpose: who requested the operation outweighs the
 * context. With a context of { caller: 'parameters' } and a requester "person", "editor" is
 * reported.
 */
export function machineEntry(
  { provider, kind, action, status, code, requester }: Omit<OperationReport, 'milliseconds'>,
  duration: number,
  context: Partial<HostFields>,
): RuntimeEntry {
  const outcome = machineOutcomes[status] ?? status;
  // A code that comes with any other outcome is left out.
  const hasCode = outcome === 'issue' || outcome === 'refused';
  return {
    name: RuntimeEntryName.OPERATION,
    duration: clampMilliseconds(duration),
    detail: present({
      operation: 'machine',
      outcome,
      plugin: closedValue(runtimeVocabulary.plugin, provider),
      machineKind: closedValue(machineKinds, kind),
      machineAction: kind === 'action' ? closedOrNone(machineActions, action) : undefined,
      code: hasCode && code !== undefined ? closedCode(code) : undefined,
      ...context,
      caller: requester === 'person' ? 'editor' : 'agent',
    }),
  };
}

/** Somebody was kept from using a machine. */
export function admissionEntry({ code, actor }: AdmissionRefusalReport): RuntimeEntry {
  // Without an actor the caller stays undefined, and present() leaves it out instead of guessing.
  const caller = actor && (actor === 'user' ? 'editor' : 'agent');
  return {
    name: RuntimeEntryName.OPERATION,
    duration: 0,
    detail: present({ operation: 'admission', outcome: 'refused', code: closedCode(code), caller }),
  };
}
