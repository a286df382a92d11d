import {
  checkMachineActionAtSend,
  machineCapabilitiesOf,
  type MachineDescriptor,
  type MachineRefusal,
} from '@zorlen/runtime/machines';
import { linearAxes } from '@zorlen/runtime/machines/gcode';
import { grblReport } from '../report.ts';
import type { GrblController } from './controller.ts';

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

/** What the connected machine is, and can do with the settings that it has. */
export function descriptorOf(controller: GrblController): MachineDescriptor {
  const { id, name, manifest } = controller.options;
  const { travel, firmware } = controller;
  const capabilities = machineCapabilitiesOf(manifest);
  return {
    id,
    name,
    vendor: manifest.identity.vendor,
    model: manifest.identity.displayName,
    firmware,
    capabilities: {
      ...capabilities,
      axes: capabilities.axes.map((axis) => {
        const known = linearAxes.find((one) => one === axis.id);
        return travel && known ? { ...axis, travel: travel[known] } : axis;
      }),
      actions: usableActions(controller),
    },
  };
}

/** Without switches there is nothing to home to. */
export const usableActions = ({ options, isHomingEnabled }: GrblController) =>
  options.manifest.actions.filter(({ id }) => id !== 'motion.home' || isHomingEnabled);
