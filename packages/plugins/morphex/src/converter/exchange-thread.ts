// Writes the shape of one STEP or BREP file in the other format, and ends.
import { parentPort, workerData } from 'node:worker_threads';
import {
  builtInOcctBuild,
  initOcct,
  withScratchFile,
  type TopoDS_Shape,
} from '@zorlen/opencascade';
import type { ConversionData } from './converter.ts';

const { engine, from, source, to } = workerData as ConversionData;
const ignore = () => undefined;
const oc = await initOcct({
  ...builtInOcctBuild('single'),
  compiledModule: engine,
  onOutput: ignore,
  onError: ignore,
});
/**
 * Shared by the STEP reader and the STEP writer, as a task may need both or neither.
 */
const range = new oc.Message_ProgressRange();
const { IFSelect_RetDone: isDone } = oc.IFSelect_ReturnStatus;

/**
 * These are functions so that only the reader of the asked format runs. Undefined and a null shape
 * both count as failure below.
 */
const readers: Readonly<Record<string, () => TopoDS_Shape | undefined>> = {
  brep: () => oc.BRepToolsWrapper.Read(new TextDecoder().decode(source)),
  step() {
    const reader = new oc.STEPControl_Reader();
    const status = withScratchFile(oc, (path) => {
      oc.FS.writeFile(path, source);
      return reader.ReadFile(path);
    });
    // Without this status nothing may be transferred; undefined leads to the same error as a null
    // shape.
    if (status !== isDone) return undefined;
    reader.TransferRoots(range);
    // A file can have several roots, which come back together as one shape.
    return reader.OneShape();
  },
};

const writers: Readonly<Record<string, (shape: TopoDS_Shape) => Uint8Array>> = {
  brep: (shape) => new TextEncoder().encode(oc.BRepToolsWrapper.Write(shape)),
  step(shape) {
    const writer = new oc.STEPControl_Writer();
    const { STEPControl_AsIs } = oc.STEPControl_StepModelType;
    return withScratchFile(oc, (path) => {
      // The order matters: Write has something to write only after Transfer, and is skipped if
      // that fails.
      const isWritten =
        writer.Transfer(shape, STEPControl_AsIs, true, range) === isDone &&
        writer.Write(path) === isDone;
      if (!isWritten) throw new Error('The shape has no form in STEP files.');
      return oc.FS.readFile(path);
    });
  },
};

const [read, write] = [readers[from], writers[to]];
// "iges" has no reader here, for instance: the converter makes BREP of such files first.
if (!read || !write) throw new Error(`morphex can't make ${to} files of ${from} files.`);
const shape = read();
if (!shape || shape.IsNull()) {
  throw new Error(`The file is damaged, or no ${from.toUpperCase()} file.`);
}
parentPort!.postMessage(write(shape), []);
