import type { AxisDirectionPair, System } from '@kittycad/lib';
import { cross, type Vector } from '@zorlen/kinematics/vectors';
import type { SolidEntity } from '../entities.ts';
import { badRequest } from '../errors.ts';
import type { OpenCascadeInstance, Transformation } from '../native-types.ts';
import { compose, scaling } from '../native-values.ts';

export type ExportSolid = Pick<SolidEntity, 'id' | 'shape' | 'look'>;

/** The rotation from the scene's frame into that of a file, or nothing where they are one. */
export function coordsTrsf(
  oc: OpenCascadeInstance,
  coords: System | null | undefined,
): Transformation | undefined {
  if (!coords) return undefined;
  const up = axisVector(coords.up);
  const [x, y, z] = axisVector(coords.forward);
  if (up[2] === 1 && y === -1) return undefined;
  const back: Vector = [-x, -y, -z];
  const right = cross(back, up);
  if (Math.hypot(...right) === 0) {
    throw badRequest("The front and the top of a file can't be on the same axis.");
  }
  const turn = new oc.gp_Trsf();
  turn.SetValues(
    ...([right[0], back[0], up[0], 0] as const),
    ...([right[1], back[1], up[1], 0] as const),
    ...([right[2], back[2], up[2], 0] as const),
  );
  return turn;
}

function axisVector({ axis, direction }: AxisDirectionPair): Vector {
  const sign = direction === 'negative' ? -1 : 1;
  const letter: string = axis; // the declared type knows no x
  return [letter === 'x' ? sign : 0, letter === 'y' ? sign : 0, letter === 'z' ? sign : 0];
}

/** The solids as a file wants them. Those of the scene stay as they are. */
export function prepareShapes(
  oc: OpenCascadeInstance,
  solids: readonly ExportSolid[],
  rotation: Transformation | undefined,
  unitFactor: number,
): readonly ExportSolid[] {
  if (!rotation && unitFactor === 1) return solids;
  const steps = [...(rotation ? [rotation] : []), scaling(oc, [0, 0, 0], unitFactor)];
  const change = compose(oc, steps);
  return solids.map((solid) => ({
    ...solid,
    shape: new oc.BRepBuilderAPI_Transform(solid.shape, change, true, false).Shape(),
  }));
}
