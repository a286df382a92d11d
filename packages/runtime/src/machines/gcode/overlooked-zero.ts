import type { MachineCheck } from '../observations.ts';
import type { WorkOffset } from './positions.ts';
import type { Extents } from './tool-path.ts';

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
        instruction: ofProgram.includes(chosen)
          ? runFromOther(used, chosen)
          : `To run it from ${used}, withdraw it and choose that as its work zero.`,
      },
    },
  ];
}

/** The start form can't help where the program chooses a zero itself, as most CAM programs have it do. */
const runFromOther = (wanted: string, own: string) =>
  `To run it from ${wanted}, write that into the program instead of ${own}, or set the ${own} zero where this piece is to be.`;

interface OwnZero {
  /** What the start form says. */
  readonly chosen: string;
  /** What the program itself chooses instead. */
  readonly own: string;
  /** Which line does, or the program. */
  readonly where: string;
  /** How far it reaches from each zero in its turn. */
  readonly stages: readonly { readonly system: string; readonly extents: Extents }[];
}

/** A program that doesn't keep to the zero of the start form. */
export function ownZero({ chosen, own, where, stages }: OwnZero): MachineCheck {
  // Many first raise Z.
  const isChosenUsed = stages.some(
    ({ system, extents: { x, y } }) => system === chosen && (x ?? y) !== undefined,
  );
  return {
    id: 'work-offset',
    label: 'The program keeps to the chosen zero',
    source: 'computed',
    state: 'attention',
    ...(isChosenUsed
      ? { detail: `${where} changes from the ${chosen} zero to that of ${own}.` }
      : {
          detail: `${where} chooses the ${own} zero, so nothing runs from that of ${chosen}.`,
          // Who left the form as it was may have written that zero into the program on purpose.
          ...(chosen !== usual && {
            remedy: { type: 'person', instruction: runFromOther(chosen, own) },
          }),
        }),
  };
}
