// Prints how long a part of 1,200 faces takes from its STEP file to its first mesh, and how long a finer one takes after that.
import { fastestOf } from '@zorlen/core/testing';
import { builtInOcctBuild, initOcct, writeStep } from '@zorlen/opencascade';
import { compileWasmStreaming } from '@zorlen/runtime/kernel-services';
import { meshSettingsOf } from '../mesh-settings.ts';
import { readStep } from './read-step.ts';
import { readerUrlOf } from './reader-url.ts';

const ignore = () => undefined;
/**
 * Compiled outside the timed functions and shared by all of them, so that the times hold no
 * compiling.
 */
const compiled = await compileWasmStreaming(readerUrlOf('step'));
const build = builtInOcctBuild('single');
const oc = await initOcct({
  ...build,
  compiledModule: compiled,
  onOutput: ignore,
  onError: ignore,
});
const up = new oc.gp_Dir(0, 0, 1);
const whole = new oc.TopoDS_Compound();
const builder = new oc.TopoDS_Builder();
builder.MakeCompound(whole);
// Lays 400 cylinders of three faces each, 1,200 in all, on a grid of 20 by 20 with a spacing of
// 10. Their radii run from 2 to 2.6, so neighbours never touch.
for (let count = 0; count < 400; count += 1) {
  const place = new oc.gp_Ax2(new oc.gp_Pnt(10 * (count % 20), 10 * Math.floor(count / 20), 0), up);
  builder.Add(whole, new oc.BRepPrimAPI_MakeCylinder(place, 2 + (count % 7) / 10, 5).Shape());
}
const bytes = writeStep([{ name: 'pins', shape: whole }], { openCascade: oc });

const first = { mesh: meshSettingsOf('medium', 'preview'), compiled };
/**
 * An untimed reading provides the `shapes` that let the second timed one start from the kept shape
 * rather than from the STEP text.
 */
const { shapes } = (await readStep(bytes, first))!;
/**
 * The results follow the order of the functions: first the whole way from the file, then the finer
 * mesh from the kept shape.
 */
const [open, again] = await fastestOf(
  () => readStep(bytes, first),
  () => readStep(bytes, { mesh: meshSettingsOf('high', 'export'), compiled, shapes }),
);
const megabytes = (bytes.length / 1e6).toFixed(1);
console.log(`${megabytes} MB: ${open!.toFixed(0)} ms, finer ${again!.toFixed(0)} ms`);
