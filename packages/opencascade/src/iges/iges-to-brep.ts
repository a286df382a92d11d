import type { TopoDS_Shape } from '@bitbybit-dev/occt/bitbybit-dev-occt/bitbybit-dev-occt.js';
import { startSecondOcctBuild, type SecondOcctBuild } from '../second-build.ts';
import { makeSolids } from './make-solids.ts';

export interface IgesSolids {
  /** The text of a BREP file, without names and colours. */
  readonly brep: string;
  /** Whether there are surfaces that close in both directions: the build takes some of their faces for slivers. */
  readonly hasRings: boolean;
}

/** Gives the solids of an IGES file as the text of a BREP file, without their names and colours. */
export async function convertIgesToBrep(
  source: Uint8Array,
  engine?: WebAssembly.Module,
): Promise<string> {
  return (await readIgesSolids(source, engine)).brep;
}

export async function readIgesSolids(
  source: Uint8Array,
  engine?: WebAssembly.Module,
): Promise<IgesSolids> {
  const oc = await startSecondOcctBuild(engine);
  const range = new oc.Message_ProgressRange_1();
  const [igesPath, brepPath] = ['/source.igs', '/shape.brep'];
  oc.FS.writeFile(igesPath, source);
  const reader = new oc.IGESControl_Reader_1();
  const isRead = reader.ReadFile(igesPath) === oc.IFSelect_ReturnStatus.IFSelect_RetDone;
  if (!isRead) throw new Error('The file is damaged, or no IGES file.');
  reader.TransferRoots(range);
  if (reader.NbShapes() === 0) throw new Error('The file has no shapes.');
  const read = reader.OneShape();
  const hasRings = findRing(oc, read);
  oc.BRepTools.Write_3(makeSolids(oc, read), brepPath, range);
  return { brep: oc.FS.readFile(brepPath, { encoding: 'utf8' }), hasRings };
}

function findRing(oc: SecondOcctBuild, shape: TopoDS_Shape): boolean {
  const { TopAbs_FACE, TopAbs_SHAPE } = oc.TopAbs_ShapeEnum;
  const faces = new oc.TopExp_Explorer_2(shape, TopAbs_FACE as never, TopAbs_SHAPE as never);
  for (; faces.More(); faces.Next()) {
    const surface = oc.BRep_Tool.Surface_2(oc.TopoDS.Face_1(faces.Current())).get();
    if (surface.IsUClosed() && surface.IsVClosed()) return true;
  }
  return false;
}
