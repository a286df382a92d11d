import { machinesRoute, type HostActor, type HostGrant } from '@zorlen/machine-host';
import { machineOperationNames } from '@zorlen/runtime/machines';

interface SessionChoice {
  readonly actor: HostActor;
  readonly grants: readonly HostGrant[];
}

/** A person in the window may do all that can be done. */
export const personSession: SessionChoice = {
  actor: { kind: 'user', id: 'desktop' },
  grants: [{ route: machinesRoute, operations: machineOperationNames }],
};

/** The agent finds no machines, and decides nothing that it might have asked for itself. */
const forPeople: ReadonlySet<string> = new Set([
  'discover',
  'beginBinding',
  'removeBinding',
  'approveAction',
  'resolveJob',
  'beginHold',
  'renewHold',
  'endHold',
  'setTesting',
]);

export const agentSession: SessionChoice = {
  actor: { kind: 'agent', id: 'qiv' },
  grants: [
    {
      route: machinesRoute,
      operations: machineOperationNames.filter((name) => !forPeople.has(name)),
    },
  ],
};

/** What a person answered in a chat, told by those who asked them. */
export const approvalSession: SessionChoice = {
  actor: personSession.actor,
  grants: [{ route: machinesRoute, operations: ['approveAction'] }],
};
