import { startSecondOcctBuild } from '../second-build.ts';
import { makeSolids } from './make-solids.ts';

/** Gives the solids of an IGES file as the text of a BREP file, without their names and colours. */
export async function convertIgesToBrep(
  source: Uint8Array,
  engine?: WebAssembly.Module,
): Promise<string> {
  const oc = await startSecondOcctBuild(engine);
  const range = new oc.Message_ProgressRange_1();
  const [igesPath, brepPath] = ['/source.igs', '/shape.brep'];
  oc.FS.writeFile(igesPath, source);
  const reader = new oc.IGESControl_Reader_1();
  const isRead = reader.ReadFile(igesPath) === oc.IFSelect_ReturnStatus.IFSelect_RetDone;
  if (!isRead) throw new Error('The file is damaged, or no IGES file.');
  reader.TransferRoots(range);
  if (reader.NbShapes() === 0) throw new Error('The file has no shapes.');
  oc.BRepTools.Write_3(makeSolids(oc, reader.OneShape()), brepPath, range);
  return oc.FS.readFile(brepPath, { encoding: 'utf8' });
}
