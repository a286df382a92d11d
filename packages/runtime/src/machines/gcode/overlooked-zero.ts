import type { MachineCheck } from '../observations.ts';
import type { WorkOffset } from './positions.ts';

/** What start forms begin with. */
const usual: WorkOffset = 'G54';

/**
 * Whoever has chosen another zero at the machine, for a second workpiece beside the first, easily leaves the start form as it
 * was: the program would then run into the finished one.
 */
export function overlookedZero(chosen: string, atMachine: string): MachineCheck[] {
  if (chosen !== usual || atMachine === usual) return [];
  return [
    {
      id: 'overlooked-zero',
      label: 'The program runs from the zero that the machine is set to',
      source: 'observed',
      state: 'attention',
      detail: `The machine is set to the ${atMachine} zero, but the program runs from that of ${chosen}.`,
      remedy: {
        type: 'person',
        instruction: `To run it from ${atMachine}, withdraw it and choose that as its work zero.`,
      },
    },
  ];
}
