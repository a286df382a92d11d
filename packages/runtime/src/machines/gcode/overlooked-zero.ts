import type { MachineCheck } from '../observations.ts';
import type { WorkOffset } from './positions.ts';

/** What start forms begin with. */
const usual: WorkOffset = 'G54';

interface Zeros {
  /** What the start form says. */
  readonly chosen: string;
  /** From which people worked last. */
  readonly used: string;
  /** Which the program itself chooses. */
  readonly ofProgram: readonly string[];
}

/**
 * Whoever works from another zero, for a second workpiece beside the first, easily leaves the start form as it was: the
 * program would then run into the finished one.
 */
export function overlookedZero({ chosen, used, ofProgram }: Zeros): MachineCheck[] {
  if (chosen !== usual || used === usual || ofProgram.includes(used)) return [];
  return [
    {
      id: 'overlooked-zero',
      label: 'The program runs from the zero that was used last',
      source: 'observed',
      state: 'attention',
      detail: `The ${used} zero was used last, but the program runs from that of ${chosen}.`,
      remedy: {
        type: 'person',
        instruction: `To run it from ${used}, withdraw it and choose that as its work zero.`,
      },
    },
  ];
}
