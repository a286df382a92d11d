/*
 * Guards and describes a mill for the rest of the session code. The check runs on the mill's state
 * at the moment of the call, so it belongs right before sending, and it returns a refusal instead
 * of throwing.
 */
import {
  checkMachineActionAtSend,
  machineCapabilitiesOf,
  type MachineDescriptor,
  type MachineRefusal,
} from '@zorlen/runtime/machines';
import { carveraReport } from '../report.ts';
import type { CarveraMill } from './mill.ts';

export interface Control {
  readonly componentId: string;
  readonly action: string;
  readonly kind: 'action' | 'hold';
  readonly expectedRunId: string | null;
}

export const notConnected: MachineRefusal = {
  code: 'MACHINE_UNAVAILABLE',
  message: 'The Carvera is not connected.',
};

/** Checks a control once more against what the mill said by now. */
export function admit(mill: CarveraMill, control: Control): MachineRefusal | undefined {
  // Both are needed: while a link is being opened, it can drop with the connection still marked as
  // connected, which leaves a status without a stream.
  if (!mill.status || !mill.isOpen) return notConnected;
  const { name, manifest } = mill.options;
  return checkMachineActionAtSend({
    name,
    capabilities: machineCapabilitiesOf(manifest),
    report: carveraReport(mill),
    observations: manifest.observations,
    ...control,
    now: mill.time,
  });
}

export function descriptorOf({ options, facts }: CarveraMill): MachineDescriptor {
  const { id, name, manifest } = options;
  // The model comes from the facts, which outlive a dropped link; without a status there it reads
  // 'Carvera C1'.
  return {
    id,
    name,
    vendor: 'Makera',
    model: facts.status?.model.model === 2 ? 'Carvera Air' : 'Carvera C1',
    firmware: facts.firmware,
    capabilities: machineCapabilitiesOf(manifest),
  };
}
