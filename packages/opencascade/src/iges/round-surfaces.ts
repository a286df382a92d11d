import { subtract } from '@zorlen/gltf';
import { cross, dot, scaled, type Vector } from '@zorlen/kinematics/vectors';

/**
 * Names balls, cylinders and rings in the text of a BREP file. IGES files tell them as lines that turn around an axis.
 * Programs that read such surfaces in a STEP file find no holes, and take the wrong side of a ball that was cut.
 */
export function nameRoundSurfaces(brep: string): string {
  const start = brep.indexOf('\nSurfaces ');
  const end = brep.indexOf('\nTriangulations ', start);
  // A surface of revolution: its axis, perhaps an interval, and a line or a circle.
  const surfaces = brep
    .slice(start, end)
    .replace(
      /^7 (.+)\n(?:8 .+\n)?([12]) (.+)$/gm,
      (turned, axis: string, kind: string, curve: string) => {
        const [point, direction] = readVectors(axis);
        const [place, along, ...frame] = readVectors(curve);
        const turn: Turn = { point: point!, direction: direction! };
        const named =
          kind === '1'
            ? nameCylinder(turn, place!, along!)
            : nameBallOrRing(
                turn,
                place!,
                frame[0]!,
                frame[1]!,
                Number(curve.trim().split(' ').at(-1)),
              );
        return named?.flat().join(' ') ?? turned;
      },
    );
  return brep.slice(0, start) + surfaces + brep.slice(end);
}

/** The axis that a surface turns around. */
interface Turn {
  readonly point: Vector;
  readonly direction: Vector;
}

type Surface = (number | Vector)[];

const tolerance = 1e-7; // what OpenCascade takes for one place

function nameCylinder(turn: Turn, start: Vector, along: Vector): Surface | undefined {
  const outwards = outwardsTo(turn, start);
  const radius = Math.hypot(...outwards);
  if (Math.hypot(...cross(turn.direction, along)) > tolerance || radius < tolerance)
    return undefined;
  const side = scaled(outwards, 1 / radius);
  return [2, subtract(start, outwards), along, side, cross(turn.direction, side), radius];
}

function nameBallOrRing(
  turn: Turn,
  center: Vector,
  side: Vector,
  up: Vector,
  radius: number,
): Surface | undefined {
  const outwards = outwardsTo(turn, center);
  const distance = dot(outwards, side);
  const isUpright = Math.hypot(...cross(turn.direction, up)) < tolerance;
  const isInPlane = Math.hypot(...subtract(outwards, scaled(side, distance))) < tolerance;
  if (!isUpright || !isInPlane) return undefined;
  const frame = [subtract(center, outwards), up, side, cross(turn.direction, side)];
  if (Math.abs(distance) < tolerance) return [4, ...frame, radius];
  return distance > radius ? [5, ...frame, distance, radius] : undefined;
}

/** From the axis to a point, at a right angle. */
function outwardsTo({ point, direction }: Turn, target: Vector): Vector {
  const offset = subtract(target, point);
  return subtract(offset, scaled(direction, dot(offset, direction)));
}

function readVectors(text: string): Vector[] {
  const numbers = text.trim().split(' ').map(Number);
  return numbers.flatMap((x, index) =>
    index % 3 === 0 && index + 2 < numbers.length
      ? [[x, numbers[index + 1]!, numbers[index + 2]!] as const]
      : [],
  );
}
