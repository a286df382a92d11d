// Writes the shape of one IGES file as BREP, be it for such a file or for the next conversion, and ends.
import { parentPort, workerData } from 'node:worker_threads';
import { convertIgesToBrep, nameRoundSurfaces } from '@zorlen/opencascade';
import type { ConversionData } from './converter.ts';

const { engine, source, to } = workerData as ConversionData;
const shape = await convertIgesToBrep(source, engine);
// Its faces keep their parameters, which lie beyond those of a ball. The STEP writer copes, readers of BREP files don't.
const written = to === 'step' ? nameRoundSurfaces(shape) : shape;
parentPort!.postMessage(new TextEncoder().encode(written), []);
