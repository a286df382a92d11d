import type { Vector } from '@zorlen/kinematics/vectors';
import { startSecondOcctBuild } from '@zorlen/opencascade';

/**
 * Gives the text of a shape as an affine map makes it. The map is told by what becomes of the three axes, and of the
 * origin.
 */
export type ShapeScaler = (brep: string, columns: readonly Vector[]) => string;

/** Works with another build of OpenCascade, since the one that does all else scales all axes alike. */
export async function startShapeScaler(): Promise<ShapeScaler> {
  const oc = await startSecondOcctBuild();
  const [source, target] = ['/source.brep', '/target.brep'];
  const range = new oc.Message_ProgressRange_1();
  const builder = new oc.BRep_Builder();

  return (brep, columns) => {
    const map = new oc.gp_GTrsf_1();
    for (const [column, vector] of columns.entries()) {
      for (const [row, value] of vector.entries()) map.SetValue(row + 1, column + 1, value);
    }
    map.SetForm();
    const shape = new oc.TopoDS_Shape();
    oc.FS.writeFile(source, brep);
    oc.BRepTools.Read_2(shape, source, builder, range);
    const operation = new oc.BRepBuilderAPI_GTransform_2(shape, map, true);
    const scaled = operation.Shape();
    const check = new oc.BRepCheck_Analyzer(scaled, true, false);
    const fixer = new oc.ShapeFix_Shape_2(scaled);
    // Seams of what was round may be out of place. Those that aren't, the repair can break.
    if (!check.IsValid_2()) fixer.Perform(range);
    const fixed = fixer.Shape();
    oc.BRepTools.Write_3(fixed, target, range);
    for (const object of [map, shape, operation, scaled, check, fixer, fixed]) object.delete();
    return oc.FS.readFile(target, { encoding: 'utf8' });
  };
}
