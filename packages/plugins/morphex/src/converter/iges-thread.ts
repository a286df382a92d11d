// Writes the shape of one IGES file as BREP, be it for such a file or for the next conversion, and ends.
import { parentPort, workerData } from 'node:worker_threads';
import { startSecondOcctBuild } from '@zorlen/opencascade';
import type { ConversionData } from './converter.ts';
import { makeSolids } from './iges-solids.ts';
import { nameRoundSurfaces } from './round-surfaces.ts';

const { engine, source, to } = workerData as ConversionData;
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
const shape = oc.FS.readFile(brepPath, { encoding: 'utf8' });
// Its faces keep their parameters, which lie beyond those of a ball. The STEP writer copes, readers of BREP files don't.
const written = to === 'step' ? nameRoundSurfaces(shape) : shape;
parentPort!.postMessage(new TextEncoder().encode(written), []);
