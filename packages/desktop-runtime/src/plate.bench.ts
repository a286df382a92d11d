// Prints how long it takes until a plate with 200 rounded holes is shown, in Python and in JavaScript: at first, after an
// edit, and back at an earlier value. Aims: a model in Python is shown no later than the same one in replicad, and an
// edit while its library computes takes no second longer than others.
import { execFileSync } from 'node:child_process';
import { setTimeout as wait } from 'node:timers/promises';
import { build123d } from '@zorlen/build123d-plugin';
import { scriptBundler } from '@zorlen/bundler-plugin';
import { geometryCache } from '@zorlen/middleware-plugin';
import { replicad } from '@zorlen/replicad-plugin';
import { wrapMessagePort } from '@zorlen/rpc';
import { createUtilityRuntimeClient } from '@zorlen/runtime/client';
import { createComputeCapabilityHost, type ComputeCapabilityHost } from '@zorlen/runtime/compute';
import { createDocumentWorkerDispatcher } from '@zorlen/runtime/host';
import { adaptInlineFileSystem, MemoryFileSystem } from '@zorlen/runtime/memory-file-system';
import { useLibrary } from '../../plugins/build123d/src/fixtures/prepared-library.ts';

/**
 * A plate of 210 by 110 with 20 by 10 holes, 10 apart. The larger plate further down is made by
 * replacing `210, 110` and `20, 10)` in this text, so their spelling has to stay in step with it.
 */
const python = (thickness: number) => `
from build123d import *

def main(hole: float = 3):
    with BuildPart() as plate:
        Box(210, 110, ${thickness})
        with GridLocations(10, 10, 20, 10):
            Hole(hole)
        fillet(plate.edges().filter_by(GeomType.CIRCLE), 0.5)
    return plate.part
`;
/**
 * The same plate, with the grid worked out by hand: hole 0 lies at (-95, -45) and hole 199 at (95,
 * 45), which centres them as `GridLocations` does.
 */
const script = (thickness: number) => `
import { makeBaseBox, makeCompound, makeCylinder } from 'replicad';

export default function main({ hole = 3 }) {
  const holes = Array.from({ length: 200 }, (_, index) =>
    makeCylinder(hole, ${thickness}, [10 * (index % 20) - 95, 10 * Math.floor(index / 20) - 45, 0]),
  );
  const drilled = makeBaseBox(210, 110, ${thickness}).cut(makeCompound(holes));
  return drilled.fillet(0.5, (edges) => edges.ofCurveType('CIRCLE'));
}
`;
/**
 * Opened before anything is timed, so that the start of a kernel isn't counted as part of the
 * plate's first showing.
 */
const small = {
  'small.py': 'from build123d import Box\ndef main(hole=3): return Box(1, 1, 1)',
  'small.ts': `import { makeBaseBox } from 'replicad';\nexport default () => makeBaseBox(1, 1, 1);`,
};
const models = {
  build123d: { path: 'plate.py', textOf: python, first: 'small.py' },
  replicad: { path: 'plate.ts', textOf: script, first: 'small.ts' },
};
type Kernel = keyof typeof models;

/**
 * Started without an argument, the script runs itself once for each kernel and measures nothing
 * itself. Each child gets the kernel's name as its argument.
 */
const measured = process.argv[2] as Kernel | undefined;
if (measured) await measure(measured);
else {
  for (const kernel of ['build123d', 'replicad']) {
    // Waits for the child to end, so the two kernels never compete for the processor. A child that
    // fails ends the whole run with an error.
    execFileSync(process.execPath, [import.meta.filename, kernel], { stdio: 'inherit' });
  }
}

/** In a process of its own, as each project has one. */
async function measure(kernel: Kernel): Promise<void> {
  if (kernel === 'build123d') await useLibrary();
  const { path, textOf, first } = models[kernel];
  const files = new MemoryFileSystem();
  for (const [name, text] of Object.entries(small)) await files.writeFile(name, text);
  await files.writeFile(path, textOf(10));
  const { port1, port2 } = new MessageChannel();
  // Kept outside the callback because the work it still has is drained before a later step. It
  // stays undefined until the host calls `startCompute`.
  let compute: ComputeCapabilityHost | undefined;
  const host = createDocumentWorkerDispatcher({
    port: wrapMessagePort(port1),
    runtime: { plugins: [scriptBundler(), build123d(), replicad()], middleware: [geometryCache()] },
    openFileSystem: () => adaptInlineFileSystem(files),
    startCompute(worker) {
      const binding = { mode: 'memory' } as const;
      compute = createComputeCapabilityHost({ binding, workspace: 'bench', ...worker });
      return compute;
    },
  });
  const client = createUtilityRuntimeClient({
    origin: 'bench',
    wrappedPort: wrapMessagePort(port2),
  });
  // Opens a model with a hole of 3 and returns the document, for later updates, with a function
  // that waits until its current state is shown.
  const open = (source: string) => {
    const document = client.open({ source: { path: source }, parameters: { hole: 3 } });
    const tessellation = { linearTolerance: 0.1, angularTolerance: 20 };
    const view = document.view({
      view: 'model',
      options: { tessellation },
      content: { includeEdges: true },
    });
    // A superseded reading isn't the picture of the latest state, so it is read again and the time
    // goes on. A failed rendering throws, lest it pass for a fast one.
    const show = async (): Promise<void> => {
      const outcome = await view.read();
      if (outcome.superseded) return show();
      if (!outcome.rendering.success) throw new Error(outcome.rendering.issues[0]?.message);
    };
    return { document, show };
  };
  await open(first).show(); // the kernel has started

  const times: string[] = [];
  const time = async (title: string, work: () => Promise<unknown>) => {
    const start = performance.now();
    await work();
    times.push(`${title} ${(performance.now() - start).toFixed(0)} ms`);
  };
  let plate: ReturnType<typeof open> | undefined;
  // Opening belongs to the time, so it happens inside the callback, and `plate` is set once this
  // has been awaited.
  await time('at first', () => (plate = open(path)).show());
  const { document, show } = plate!;
  await time('after an edit', async () => {
    // Each edit takes a thickness that wasn't used before, 9 here and 8 later, so that no kept
    // result can answer for it. The file itself still says 10.
    await document.update({ stage: { [path]: textOf(9) } });
    await show();
  });
  // Leaves the value 3 without being timed, so that the next step can return to it. The plate 9
  // thick with holes of 3 has been shown by then.
  await document.update({ parameters: { hole: 2 } });
  await show();
  await compute?.drain({ deadline: 10_000 }); // as when nothing else runs
  await time('back at an earlier value', async () => {
    await document.update({ parameters: { hole: 3 } });
    await show();
  });
  if (kernel === 'build123d') {
    // 30 by 20 holes are 600, three times the usual 200, on a plate of 310 by 210 that has room
    // for them.
    const threefold = textOf(10).replace('210, 110', '310, 210').replace('20, 10)', '30, 20)');
    // Isn't awaited, since the next edit is to come while this one is under way. The catch is
    // attached at once, because a rejection during the wait would otherwise be unhandled and end
    // the process.
    const abandoned = document.update({ stage: { [path]: threefold } }).catch(() => undefined);
    await wait(6000); // it is rounded for longer than that
    await time('after an edit while a long fillet is computed', async () => {
      await document.update({ stage: { [path]: textOf(8) } });
      await show();
    });
    // Lets the overtaken update settle before the client and the host are taken down.
    await abandoned;
  }
  console.log(`${kernel}: ${times.join(', ')}`);
  await client.terminate();
  host.dispose('done');
  port1.close();
  // Ends the process even if something still keeps it alive, as the parent waits for that before
  // it goes on.
  process.exit();
}
