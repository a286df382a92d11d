import { formatShapeName, uniqueShapeName, type UsedNames } from '@zorlen/gltf';
import { writeStep } from '@zorlen/opencascade';
import type { OpenCascadeInstance, Shape } from '../native-types.ts';
import { ShapeMap } from '../shape-map.ts';
import type { ExportSolid } from './coordinates.ts';
import { linearColorOf } from './gltf.ts';

/** Writes solids as STEP, in millimetres and with the names that a picture gives them. */
export function exportStep(
  oc: OpenCascadeInstance,
  solids: readonly ExportSolid[],
  names: ReadonlyMap<string, string> = new Map(),
): Uint8Array {
  const usedNames: UsedNames = new Map();
  const named = withOwnShapes(oc, solids, names).map(({ id, shape, look }, index) => ({
    name: uniqueShapeName(names.get(id) ?? formatShapeName(index), usedNames),
    shape,
    ...(look && {
      material: { pbrMetallicRoughness: { baseColorFactor: [...linearColorOf(look)] } },
    }),
  }));
  return writeStep(named, { openCascade: oc });
}

/**
 * A file has the shape of equal solids once, and programs such as FreeCAD show all of them by the name and colour of the
 * first. So a clone with a name or colour of its own gets a shape of its own.
 */
function withOwnShapes(
  oc: OpenCascadeInstance,
  solids: readonly ExportSolid[],
  names: ReadonlyMap<string, string>,
): readonly ExportSolid[] {
  const origin = new oc.TopLoc_Location();
  const firstOf = new ShapeMap<Shape, string>(oc);
  return solids.map((solid) => {
    const { id, shape, look } = solid;
    const name = names.get(id)?.replace(/\[\d+\]$/, ''); // "bolts[3]" of a pattern is one of the bolts
    const presentation = JSON.stringify([name, look]);
    const first = firstOf.getOrInsertComputed(shape.Located(origin), () => presentation);
    if (first === presentation) return solid;
    const copy = new oc.BRepBuilderAPI_Transform(shape, new oc.gp_Trsf(), true, false);
    return { ...solid, shape: copy.Shape() };
  });
}
