/*
 * Runs the shared check on a control, with capabilities and a report derived from the controller
 * at the moment of the call. A refusal is returned, not thrown, so the caller has to look at the
 * result.
 */
import { checkMachineActionAtSend, type MachineRefusal } from '@zorlen/runtime/machines';
import { grblReport } from '../report.ts';
import type { GrblController } from './controller.ts';
import { descriptorOf } from './descriptor.ts';

export interface Control {
  readonly componentId: string;
  readonly id: string;
  readonly kind: 'action' | 'hold';
  readonly expectedRunId: string | null;
}

/** Checks a control once more against what the controller said by now. */
export function admit(
  controller: GrblController,
  { id: action, ...control }: Control,
): MachineRefusal | undefined {
  const { name, manifest } = controller.options;
  // The time comes from the controller's own clock, not from the system's directly.
  return checkMachineActionAtSend({
    name,
    capabilities: descriptorOf(controller).capabilities,
    report: grblReport(controller),
    observations: manifest.observations,
    action,
    ...control,
    now: Date.parse(controller.now()),
  });
}
