import type { OpenCascadeInstance } from '@bitbybit-dev/occt/bitbybit-dev-occt/bitbybit-dev-occt.js';
import type { Vector } from '@zorlen/kinematics/vectors';
import { compileWasmStreaming } from '@zorlen/runtime/kernel-services';

/**
 * Gives the text of a shape as an affine map makes it. The map is told by what becomes of the three axes, and of the
 * origin.
 */
export type ShapeScaler = (brep: string, columns: readonly Vector[]) => string;

const wasmUrl = import.meta.resolve('@bitbybit-dev/occt/bitbybit-dev-occt/bitbybit-dev-occt.wasm');

/**
 * Starts another build of OpenCascade, which takes a second and 90 MB. The one that does all else has no operation
 * that scales by a factor for each axis.
 */
export async function startShapeScaler(): Promise<ShapeScaler> {
  const [{ default: startBuild }, module] = await Promise.all([
    import('@bitbybit-dev/occt/bitbybit-dev-occt/bitbybit-dev-occt.js'),
    compileWasmStreaming(wasmUrl),
  ]);
  const oc = await withFolderName(() =>
    (startBuild as unknown as BuildFactory)({
      instantiateWasm(imports, done) {
        done(new WebAssembly.Instance(module, imports));
        return {};
      },
    }),
  );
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

/** The package declares no options for what starts it. */
type BuildFactory = (options: {
  instantiateWasm(
    imports: WebAssembly.Imports,
    done: (instance: WebAssembly.Instance) => void,
  ): object;
}) => Promise<OpenCascadeInstance>;

/** The build takes Node.js for one with CommonJS modules, and asks for its folder while it starts. */
function withFolderName<Result>(start: () => Result): Result {
  const name = '__dirname';
  Reflect.set(globalThis, name, '');
  try {
    return start();
  } finally {
    Reflect.deleteProperty(globalThis, name);
  }
}
