/*
 * Turns what was read from a program into the checks shown before a job. The dialect and travel
 * checks are always in the list; those for bit changes and for another work zero join it only when
 * the program calls for them. The travel check walks the stages in order, measures each from the
 * zero of its own system, and ends at the first that has no zero or leaves the travel.
 */
import type { MachineCheck } from '@zorlen/runtime/machines';
import {
  axesOutsideTravel,
  ownZero,
  travelRemedy,
  type Position,
  type Travel,
} from '@zorlen/runtime/machines/gcode';
import type { GrblProgram } from './read-program.ts';

export interface ProgramCheckInput {
  readonly program: GrblProgram;
  readonly toolChange: string;
  readonly workOffset: string;
  /** Where the work zeros lie; absent while the machine doesn't know where it is. */
  readonly zeros?: ReadonlyMap<string, Position> | undefined;
  readonly canHome?: boolean;
  readonly travel: Travel | undefined;
}

export function grblProgramChecks(input: ProgramCheckInput): MachineCheck[] {
  const { program, toolChange, workOffset } = input;
  // Only the first refused line is quoted and the rest are counted: of three, the detail ends with
  // "2 other lines are refused, too."
  const [refused] = program.refused;
  const [change] = program.toolChanges;
  const other = program.workOffsets.find(({ name }) => name !== workOffset);
  const checks: Omit<MachineCheck, 'source'>[] = [
    refused
      ? {
          ...dialect,
          state: 'blocked',
          detail: `Line ${refused.line}: ${refused.reason}${others(program.refused.length - 1)}`,
        }
      : { ...dialect, state: 'passed' },
  ];
  if (change) {
    // Any value but "refuse" lets the job pause for the change.
    const isAllowed = toolChange !== 'refuse';
    checks.push({
      id: 'tool-changes',
      label: 'Bit changes',
      state: isAllowed ? 'attention' : 'blocked',
      detail: isAllowed
        ? `The job pauses at line ${change.line} for you to change the bit and probe Z again.`
        : 'The program changes bits and the start form refuses that.',
    });
  }
  if (other) {
    const { line, name: own } = other;
    const { stages } = program;
    checks.push(ownZero({ chosen: workOffset, own, where: `Line ${line}`, stages }));
  }
  checks.push({ ...travelLabel, ...travelCheck(input) });
  // The source is added here, so the entries pushed above go without it.
  return checks.map((check) => ({ ...check, source: 'computed' }));
}

/** One export clears them all, so nobody needs to go through them line by line. */
const others = (count: number) =>
  count === 0 ? '' : ` ${count} other ${count === 1 ? 'line is' : 'lines are'} refused, too.`;

const dialect = { id: 'dialect', label: 'Grbl runs every line' } as const;
const travelLabel = { id: 'travel', label: 'The program stays within the machine travel' } as const;

function travelCheck({
  program,
  workOffset,
  zeros,
  canHome = true,
  travel,
}: ProgramCheckInput): Pick<MachineCheck, 'state' | 'detail' | 'remedy'> {
  // Without the chosen zero or the travel there is nothing to compare, so the state is unknown
  // rather than passed. Homing is offered as the remedy unless canHome is false.
  if (!zeros?.has(workOffset) || !travel) {
    return canHome
      ? {
          state: 'unknown',
          detail: 'Home the machine so Qiv can check the program against its travel.',
          remedy: { type: 'action', componentId: 'motion', action: 'motion.home' },
        }
      : {
          state: 'unknown',
          detail: 'Without homing switches Qiv cannot check the program against the travel.',
        };
  }
  for (const { system, extents: work } of program.stages) {
    const zero = zeros.get(system);
    if (!zero) return { state: 'unknown', detail: `Nobody knows where the ${system} zero lies.` };
    // With the zero at X-500 and a travel from -790 to 0, a work X of -300 lands at -800 and is
    // outside. The machine extents are those of the whole program, the same for each stage.
    const outside = axesOutsideTravel({ work, machine: program.machineExtents }, zero, travel);
    if (outside.length === 0) continue;
    const axes = outside.join(', ').toUpperCase();
    return {
      state: 'blocked',
      detail: `From the ${system} zero the program leaves the travel in ${axes}.`,
      ...travelRemedy(outside, program.machineExtents, zero, travel),
    };
  }
  return { state: 'passed' };
}
