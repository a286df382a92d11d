/*
 * Judges whether a summarized program may start on the mill as last reported, and gathers the
 * findings in one list. Travel is worked out first, because its result also decides whether the
 * work zero can be used to judge the tool's height. Some findings are listed even when they pass;
 * the others are added only when something is amiss. The two exported helpers return a sentence to
 * show, or undefined when there is no objection, and need only parts of the mill and the program.
 * Nothing here sends a command.
 */
import type { MachineCheck } from '@zorlen/runtime/machines';
import {
  axesOutsideTravel,
  bitInTheWay,
  overlookedZero,
  ownZero,
  raiseBit,
  travelRemedy,
} from '@zorlen/runtime/machines/gcode';
import { carveraTravel, rackTools } from '../device-values.ts';
import { carveraChecks } from '../report.ts';
import type { CarveraMill } from '../session/mill.ts';
import type { CarveraProgram } from './summary.ts';

/** What stands against running a program from that work zero now. */
export function checksFor(
  mill: CarveraMill,
  program: CarveraProgram,
  workOffset: string,
): MachineCheck[] {
  const travel = travelCheck(mill, program);
  const checks: MachineCheck[] = [
    ...carveraChecks(mill),
    idleCheck(mill),
    dialectCheck(program),
    travel,
    ...overlookedZero({
      chosen: workOffset,
      used: mill.facts.workOffset,
      ofProgram: program.workOffsets,
    }),
  ];
  // Whoever has yet to set the zero lowers the tool for that, so its height isn't judged from there.
  const isZeroWrong = travel.state === 'blocked';
  // Only a blocked travel check withholds the zero. When that check is unknown, the height is
  // still judged from whatever zero is known.
  const inTheWay = toolInTheWay(mill, program, isZeroWrong);
  if (inTheWay !== undefined) {
    checks.push({
      id: 'bit',
      label: 'The tool is clear of the stock',
      source: 'observed',
      state: 'blocked',
      detail: inTheWay,
      remedy: raiseBit,
    });
  }
  const noTool = emptySpindle(mill, program);
  if (noTool !== undefined) {
    checks.push({
      id: 'fitted-tool',
      label: 'The spindle holds a tool',
      source: 'observed',
      state: 'blocked',
      detail: noTool,
      remedy: { type: 'action', componentId: 'tools', action: 'tool.change' },
    });
  }
  // T0 is the probe and passes, as does the highest rack number itself. A list of 0, 2 and -1
  // leaves -1.
  const missing = program.tools.filter((tool) => tool < 0 || tool > rackTools);
  if (missing.length > 0) {
    checks.push({
      id: 'tools',
      label: 'The rack holds every tool',
      source: 'computed',
      state: 'blocked',
      detail: `The program asks for T${missing.join(', T')}, and the rack holds T1 to T${rackTools}.`,
    });
  }
  // These are zeros the program selects itself. With G54 chosen, a program naming G54 and G55
  // leaves G55 here, and one naming only G54 adds no check.
  const others = program.workOffsets.filter((name) => name !== workOffset);
  if (others.length > 0) {
    const { stages } = program;
    const own = others.join(', ');
    checks.push(ownZero({ chosen: workOffset, own, where: 'The program', stages }));
  }
  // Compared with false on purpose: before the mill has sent a diagnose line the value is
  // undefined, and an unknown cover isn't reported as open.
  if (mill.facts.diagnose?.coverClosed === false) {
    checks.push({
      id: 'cover',
      label: 'The cover is closed',
      source: 'observed',
      state: 'attention',
      detail: 'This machine does not stop on an open cover.',
      remedy: { type: 'person', instruction: 'Close the cover.' },
    });
  }
  return checks;
}

/** The mill halts where the spindle is to turn with no tool in it, or with the probe. */
export function emptySpindle(
  { status }: Pick<CarveraMill, 'status'>,
  { turned }: Pick<CarveraProgram, 'turned'>,
): string | undefined {
  // -1 means no tool, 0 the probe, and 1 or more a real tool. Without a status it is undefined,
  // and the tool in the spindle isn't judged.
  const fitted = status?.tool.active;
  if (turned.includes('fitted') && fitted !== undefined && fitted < 1) {
    return fitted === 0
      ? 'The spindle holds the probe. Change to a tool first.'
      : 'The spindle holds no tool. Change to one first.';
  }
  // This needs no mill, only the program: "T0 M6" followed by "M3" puts 0 among the turned tools.
  const isEmptied = turned.some((tool) => tool !== 'fitted' && tool < 1);
  return isEmptied ? 'The program starts the spindle with no tool in it.' : undefined;
}

/** A cancelled program leaves the tool in the cut, and the mill still knows its place: nothing else would have it raised. */
export function toolInTheWay(
  { status, facts }: CarveraMill,
  { sidewaysFrom }: Pick<CarveraProgram, 'sidewaysFrom'>,
  isZeroWrong = false,
): string | undefined {
  if (sidewaysFrom === undefined || !status) return undefined;
  const isInUse = facts.workOffset === sidewaysFrom;
  // For the zero in use, the difference of the two readings gives its height: machine Z -40 and
  // work Z 10 put it at -50. Any other zero is looked up, and stays undefined if the mill hasn't
  // told it.
  const zero = isInUse ? status.machine.z - status.work.z : facts.offsets.get(sidewaysFrom)?.z;
  return bitInTheWay({
    now: status.machine.z,
    zero: isZeroWrong ? undefined : zero,
    top: carveraTravel.z.max,
    stopped: facts.stoppedHeight,
  });
}

function dialectCheck({ misread }: CarveraProgram): MachineCheck {
  const check = {
    id: 'dialect',
    label: 'The Carvera runs every line',
    source: 'computed',
  } as const;
  if (!misread) return { ...check, state: 'passed' };
  return { ...check, state: 'blocked', detail: `Line ${misread.line}: ${misread.reason}` };
}

function idleCheck({ status, facts }: CarveraMill): MachineCheck {
  const check = { id: 'idle', label: 'The machine is ready', source: 'observed' } as const;
  if (!status) return { ...check, state: 'blocked', detail: 'The Carvera is not connected.' };
  // A status line without model details is read as model 0, so it is blocked here as well.
  if (status.model.model !== 1) {
    return { ...check, state: 'blocked', detail: 'This provider drives the Carvera C1 only.' };
  }
  // An idle state isn't enough: a run still on record blocks the start too.
  if (status.state === 'Idle' && !facts.run) return { ...check, state: 'passed' };
  const isRunning = facts.run !== undefined;
  const detail = isRunning ? 'Another program is running.' : 'The machine is not at rest.';
  return { ...check, state: 'blocked', detail };
}

function travelCheck(
  { facts }: CarveraMill,
  { stages, machineExtents: machine }: CarveraProgram,
): MachineCheck {
  const check = {
    id: 'travel',
    label: 'The program stays within the machine travel',
    source: 'computed',
  } as const;
  // A stage without a tool of its own runs with the one now in the spindle. The first stage that
  // fails or can't be judged decides the result.
  for (const { tool = facts.status?.tool.active, system, extents: work } of stages) {
    const origin = facts.offsets.get(system);
    if (!origin) {
      const detail = `The machine did not tell where the ${system} zero lies.`;
      return { ...check, state: 'unknown', detail };
    }
    // The mill carries a longer tool higher. How long one is, it tells once it has measured it.
    const longer = (tool !== undefined && facts.toolLengths.get(tool)) || 0;
    // With an origin at Z -60 and a tool 20 longer, work Z 5 lies at -35, not -55. A length that
    // isn't known counts as 0.
    const zero = { ...origin, z: origin.z + longer };
    // Machine coordinates don't depend on the zero, so the same machine extents go in with each
    // stage.
    const outside = axesOutsideTravel({ work, machine }, zero, carveraTravel);
    if (outside.length === 0) continue;
    const axes = outside.join(', ').toUpperCase();
    return {
      ...check,
      state: 'blocked',
      detail: `From the ${system} zero the program leaves the travel in ${axes}.`,
      ...travelRemedy(outside, machine, origin, carveraTravel),
    };
  }
  return { ...check, state: 'passed' };
}
