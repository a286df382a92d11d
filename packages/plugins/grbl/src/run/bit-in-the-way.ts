import { positionOf, type Position, type ToolPathStart } from '@zorlen/runtime/machines/gcode';
import type { GrblController } from '../controller/controller.ts';
import type { GrblProgram } from '../program/read-program.ts';

const SAME_HEIGHT = 0.5; // mm: the last report of a moving machine lags a little behind it

/** A Stop leaves the bit in the cut, and most programs begin with a move in X and Y: at full speed, through the stock. */
export function bitInTheWay(
  { run, machine, travel }: GrblController,
  { beginsSideways }: Pick<GrblProgram, 'beginsSideways'>,
  zero: Position | undefined,
): string | undefined {
  if (!beginsSideways || !machine) return undefined;
  const advice = 'and the program first moves sideways. Raise it first.';
  const depth = zero ? zero.z - machine.z : 0;
  if (depth > 0.01) return `The bit is ${Number(depth.toFixed(2))} mm below the zero, ${advice}`;
  const { endedHeight, startedAt, state } = run ?? {};
  const isAtTop = travel !== undefined && machine.z > travel.z.max - SAME_HEIGHT;
  const isWhereStopped =
    endedHeight !== undefined &&
    startedAt !== undefined && // else it has moved nothing
    state !== 'completed' &&
    !isAtTop &&
    Math.abs(endedHeight - machine.z) < SAME_HEIGHT;
  return isWhereStopped ? `The bit is still where the last job was stopped, ${advice}` : undefined;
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
  if (!origin || !machine || !isTrusted) return { system: workOffset };
  const zero = shifted(controller, origin);
  return { system: workOffset, place: positionOf((axis) => machine[axis] - zero[axis]) };
}

/** What an earlier program has set with G92 or as a tool length lies upon every work zero. */
export function shifted({ offsets }: GrblController, { x, y, z }: Position): Position {
  const [shiftX = 0, shiftY = 0, shiftZ = 0] = offsets.get('G92') ?? [];
  const [toolLength = 0] = offsets.get('TLO') ?? [];
  return { x: x + shiftX, y: y + shiftY, z: z + shiftZ + toolLength };
}
