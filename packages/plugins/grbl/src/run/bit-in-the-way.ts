/*
 * Turns the controller's offsets and position into the heights and starting places by which a tool
 * path is judged. Stored work zeros are looked up by name, then moved by what G92 and the tool
 * length add, and the results go to the shared height check or out as a path's start. Nothing is
 * changed, and a value that isn't known stays undefined instead of becoming 0.
 */
import {
  bitInTheWay as judgeHeights,
  positionOf,
  type Position,
  type ToolPathStart,
} from '@zorlen/runtime/machines/gcode';
import type { GrblController } from '../controller/controller.ts';
import type { GrblProgram } from '../program/read-program.ts';

export function bitInTheWay(
  controller: GrblController,
  { sidewaysFrom, dragsBit }: Pick<GrblProgram, 'sidewaysFrom' | 'dragsBit'>,
  isZeroWrong = false,
): string | undefined {
  const { run, machine, travel } = controller;
  if (sidewaysFrom === undefined || !machine) return undefined;
  // With a wrong zero, the height is judged without it, from the travel and the earlier run alone.
  const origin = isZeroWrong ? undefined : originOf(controller, sidewaysFrom);
  const { endedHeight, startedAt, state } = run ?? {};
  const hasStopped = startedAt !== undefined && state !== 'completed'; // else it has moved nothing
  return judgeHeights({
    now: machine.z,
    zero: origin && shifted(controller, origin).z,
    top: travel?.z.max,
    stopped: hasStopped ? endedHeight : undefined,
    isDragged: dragsBit,
  });
}

export function originOf({ offsets }: GrblController, workOffset: string): Position | undefined {
  const [x, y, z] = offsets.get(workOffset) ?? [];
  if (x === undefined || y === undefined || z === undefined) return undefined;
  const place = { x, y, z };
  return positionOf((axis) => place[axis]);
}

/** Programs that set a zero, or move by ways, begin where the bit stands. */
export function startOf(controller: GrblController, workOffset: string): ToolPathStart {
  const { machine, isTrusted } = controller;
  const origin = originOf(controller, workOffset);
  // Without a trusted position only the system is named, so no place is claimed.
  if (!origin || !machine || !isTrusted) return { system: workOffset };
  const zero = shifted(controller, origin);
  return { system: workOffset, place: positionOf((axis) => machine[axis] - zero[axis]) };
}

/** What an earlier program has set with G92 or as a tool length lies upon every work zero. */
export function shifted({ offsets }: GrblController, { x, y, z }: Position): Position {
  // Absent shifts count as 0. A zero at Z -50 with a tool length of 5 ends at -45.
  const [shiftX = 0, shiftY = 0, shiftZ = 0] = offsets.get('G92') ?? [];
  const [toolLength = 0] = offsets.get('TLO') ?? [];
  return { x: x + shiftX, y: y + shiftY, z: z + shiftZ + toolLength };
}
