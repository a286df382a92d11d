import { machineCapabilitiesOf, type MachineDescriptor } from '@zorlen/runtime/machines';
import { linearAxes } from '@zorlen/runtime/machines/gcode';
import type { GrblController } from './controller.ts';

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
