// Aims: STEP files are read and written in at most twice the time that OpenCascade takes for the same.
import { fastestOf } from '@zorlen/core/testing';
import { Box, Cylinder, fromStep, GridLocations, type Part, toStep } from '@zorlen/kestrelio';
import { builtInOcctBuild, initOcct, withScratchFile } from '@zorlen/opencascade';

/**
 * Swallows what OpenCascade prints while it runs.
 */
const ignore = () => undefined;
const oc = await initOcct({ ...builtInOcctBuild('single'), onOutput: ignore, onError: ignore });

/**
 * The cylinders are 20 high and the plate is 10 thick, so the holes go right through it.
 */
const holes = [...GridLocations(10, 10, 20, 10).mul(Cylinder(2, 20))] as Part[];
const plate = Box(220, 120, 10).cut(...holes);
/**
 * Encoded once, outside the timed functions, so that both readers get the same bytes.
 */
const file = new TextEncoder().encode(toStep(plate));

function readByOpenCascade() {
  // `using` frees the reader and the progress on return, but not the shape, which the caller has
  // to delete.
  using reader = new oc.STEPControl_Reader();
  using progress = new oc.Message_ProgressRange();
  withScratchFile(oc, (path) => {
    oc.FS.writeFile(path, file);
    reader.ReadFile(path);
  });
  reader.TransferRoots(progress);
  return reader.OneShape();
}
/**
 * Kept for the whole run, since each timed write needs it. The timed reads delete only shapes of
 * their own.
 */
const shape = readByOpenCascade();

function writeByOpenCascade(): void {
  using writer = new oc.STEPControl_Writer();
  using progress = new oc.Message_ProgressRange();
  writer.Transfer(shape, oc.STEPControl_StepModelType.STEPControl_AsIs, true, progress);
  withScratchFile(oc, (path) => {
    writer.Write(path);
    return oc.FS.readFile(path);
  });
}

/**
 * The order must match the names that the times are given below.
 */
const times = await fastestOf(
  () => (fromStep(file) as Part).dispose(),
  () => readByOpenCascade().delete(),
  () => void toStep(plate),
  writeByOpenCascade,
);
const [read, readThere, written, writtenThere] = times.map((time) => `${time.toFixed(0)} ms`);
console.log(
  `A plate with ${holes.length} holes, read from STEP: ${read}, by OpenCascade ${readThere}`,
);
console.log(`written: ${written}, by OpenCascade ${writtenThere}`);
