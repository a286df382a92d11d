// Aim: a small board takes at most 0.1 s more than the bare libraries take to compile it and to convert it to GLB.
import { fastestOf } from '@zorlen/core/testing';
import { startKernel } from '@zorlen/module-vm/testing';
import { loadBoardConverter, loadCompiler } from '../libraries/index.js';
import { tscircuit } from './index.ts';
import { initialize, render } from './kernel.ts';
import { withQuietConsole } from './quiet-console.ts';
import type { TscircuitHandle } from './snapshot.ts';

const circuit = `
  export default function Blinker() {
    return (
      <board width="30mm" height="20mm">
        <resistor name="R1" resistance="330" footprint="0402" pcbX={-5} />
        <led name="D1" color="red" footprint="0603" pcbX={5} />
        <pinheader name="J1" pinCount={2} footprint="pinrow2" pcbX={-11} />
        <trace from=".J1 > .pin1" to=".R1 > .pin1" />
        <trace from=".R1 > .pin2" to=".D1 > .anode" />
        <trace from=".D1 > .cathode" to=".J1 > .pin2" />
      </board>
    );
  }`;
const kernel = await startKernel<TscircuitHandle>(tscircuit(), { 'a.circuit.tsx': circuit });
const context = await initialize({}, kernel.runtime);

/**
 * Loading the libraries, bundling and running the source happen once, ahead of the measurement, so
 * the bare figure covers only compiling and converting.
 */
const { react, core } = await loadCompiler();
const { convertCircuitJsonToGltf: convert } = await loadBoardConverter();
const bundle = await kernel.runtime.bundler.bundle('a.circuit.tsx');
const run = await kernel.runtime.execute(bundle.success ? bundle.code : '');
const component = run.success && run.value['default'];

const compileBare = () =>
  withQuietConsole(async () => {
    // Each run needs a fresh root, since add would otherwise pile another board onto the last one.
    // The circuit may be read only after rendering has settled, or parts of it could be missing.
    const root = new core.RootCircuit({ platform: { autorouter: 'auto' } });
    root.add(react.createElement(component, {}));
    await root.renderUntilSettled();
    await convert(root.getCircuitJson(), { format: 'glb', boardTextureResolution: 0 });
  });
const build = async () => {
  // Evaluating and rendering are timed together, as render needs the handle that evaluate returns.
  // The kernel and its context are shared by all runs, so their start isn't counted.
  const handle = await kernel.evaluate('a.circuit.tsx');
  await render({ handle, view: 'board', options: {}, content: {} }, kernel.runtime, context);
};
const [bare, whole] = await fastestOf(compileBare, build);
// Nothing here enforces the aim; whoever reads the line compares the two. For instance, 240 ms and
// 310 ms differ by 70 ms, which is within 0.1 s.
console.log(
  `a small board: the libraries alone ${bare!.toFixed(0)} ms, the kernel ${whole!.toFixed(0)} ms`,
);
