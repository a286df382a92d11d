// Writes the shape of one BREP file as STEP, and ends.
import { parentPort, workerData } from 'node:worker_threads';
import { builtInOcctBuild, initOcct, withScratchFile } from '@zorlen/opencascade';

export interface ConversionData {
  readonly engine: WebAssembly.Module;
  readonly source: Uint8Array;
  readonly to: string;
}

export type ConversionAnswer = Uint8Array;

const { engine, source, to } = workerData as ConversionData;
// Checked before the engine starts, so an unknown target fails without that cost.
if (to !== 'step') throw new Error(`morphex has no writer "${to}"`);
const ignore = () => undefined;
const oc = await initOcct({
  ...builtInOcctBuild('single'),
  compiledModule: engine,
  onOutput: ignore,
  onError: ignore,
});
const shape = oc.BRepToolsWrapper.Read(new TextDecoder().decode(source));
// The reader answers bytes it can't use with a null shape, which must not reach the writer.
if (shape.IsNull()) throw new Error('The file is damaged, or no BREP file.');
const writer = new oc.STEPControl_Writer();
const { STEPControl_AsIs } = oc.STEPControl_StepModelType;
/**
 * The writer takes a path, not a buffer, so its result is read back from the engine's own file
 * system.
 */
const written = withScratchFile(oc, (path) => {
  writer.Transfer(shape, STEPControl_AsIs, true, new oc.Message_ProgressRange());
  writer.Write(path);
  return oc.FS.readFile(path);
});
// The empty transfer list means that the bytes are copied to the parent, not moved.
parentPort!.postMessage(written, []);
