import type { MachineCheck } from '@zorlen/runtime/machines';
import {
  axesOutsideTravel,
  type Extents,
  type Position,
  type Travel,
} from '@zorlen/runtime/machines/gcode';
import type { GrblProgram } from './read-program.ts';

export interface ProgramCheckInput {
  readonly program: GrblProgram;
  readonly toolChange: string;
  readonly workOffset: string;
  /** Where the work zero lies; absent while the machine doesn't know where it is. */
  readonly origin?: Position | undefined;
  readonly canHome?: boolean;
  readonly travel: Travel | undefined;
}

export function grblProgramChecks(input: ProgramCheckInput): MachineCheck[] {
  const { program, toolChange, workOffset } = input;
  const [refused] = program.refused;
  const [change] = program.toolChanges;
  const other = program.workOffsets.find(({ name }) => name !== workOffset);
  const checks: Omit<MachineCheck, 'source'>[] = [
    refused
      ? { ...dialect, state: 'blocked', detail: `Line ${refused.line}: ${refused.reason}` }
      : { ...dialect, state: 'passed' },
  ];
  if (change) {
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
    checks.push({
      id: 'work-offset',
      label: 'The program keeps to the chosen zero',
      state: 'attention',
      detail: `Line ${other.line} changes from the ${workOffset} zero to that of ${other.name}.`,
    });
  }
  checks.push({ ...travelLabel, ...travelCheck(input) });
  return checks.map((check) => ({ ...check, source: 'computed' }));
}

const dialect = { id: 'dialect', label: 'Grbl runs every line' } as const;
const travelLabel = { id: 'travel', label: 'The program stays within the machine travel' } as const;

function travelCheck({
  program,
  workOffset,
  origin,
  canHome = true,
  travel,
}: ProgramCheckInput): Pick<MachineCheck, 'state' | 'detail' | 'remedy'> {
  if (!origin || !travel) {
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
  const extents = program.summary.facts['extents'] as Extents;
  const reach = { work: extents, machine: program.machineExtents };
  const outside = axesOutsideTravel(reach, origin, travel);
  if (outside.length === 0) return { state: 'passed' };
  const axes = outside.join(', ').toUpperCase();
  return {
    state: 'blocked',
    detail: `From the ${workOffset} zero the program leaves the travel in ${axes}.`,
  };
}
