// Draws the edges of one model, and ends.
import { parentPort, workerData } from 'node:worker_threads';
import { drawFeatureEdges } from '@zorlen/gltf';

const drawn = drawFeatureEdges(workerData as Uint8Array);
parentPort!.postMessage(drawn, [drawn.buffer as ArrayBuffer]);
