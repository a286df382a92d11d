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

const setZeros: ReadonlySet<string> = new Set(['offset.set', 'probe.run', 'tool.change']);
const atKnownPlace = { componentId: 'motion', group: 'position', trusted: true } as const;

/**
 * Without switches there is nothing to home to. With them, programs run only once the machine is homed, and a zero that was
 * set before would then lie elsewhere.
 */
export const usableActions = ({ options, isHomingEnabled }: GrblController) =>
  isHomingEnabled
    ? options.manifest.actions.map((action) =>
        setZeros.has(action.id)
          ? { ...action, requires: [...action.requires, atKnownPlace] }
          : action,
      )
    : options.manifest.actions.filter(({ id }) => id !== 'motion.home');
