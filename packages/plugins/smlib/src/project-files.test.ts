/*
 * Runs small models through the real kernel to pin down how they reach project files. Each run
 * bundles a model with a side module and a STEP file, then describes and evaluates it in one
 * context. The tests cover reading and writing, running again for a file that isn't at hand, and
 * the errors for refused paths.
 */
import { startKernel } from '@zorlen/module-vm/testing';
import { FilesWantedError } from '@zorlen/runtime/kernel-services';
import { Box, toStep } from '@zorlen/kestrelio';
import { expect, test } from 'vitest';
import type { SmlibHandle } from './handle.ts';
import { smlib } from './index.ts';
import * as kernel from './kernel.ts';

const plate = toStep(Box(4, 3, 2));

/** Runs a model whose project holds a STEP file of a plate, and a module that the model imports. */
async function run(model: string, known?: ReadonlyMap<string, Uint8Array>) {
  const { runtime } = await startKernel<SmlibHandle>(smlib(), {
    'src/a.smlib.ts': `import * as k from 'kestrelio'; export { side } from './side.ts'; ${model}`,
    'src/side.ts': 'export const side = 1;',
    'parts/plate.step': plate,
  });
  // A given map takes the place of the runtime's own reading, so the test decides which files are
  // at hand. An empty map counts as given, and then none are.
  const given = known ? { ...runtime, readModelFiles: async () => known } : runtime;
  const context = await kernel.initialize({}, given);
  const request = { entryPath: 'src/a.smlib.ts', parameters: {} };
  const description = await kernel.describe(request, given, context);
  return { ...(await kernel.evaluate(request, given, context)), description };
}

test('a model reads and writes files by paths that count from the project', async () => {
  const { handle, writtenFiles, description } = await run(`
    const plate = k.importStep('./parts/plate.step');
    k.exportFile(plate, 'parts/copy.stl');
    export const defaultParams = { length: Math.round(plate.volume) };
    export function main() {
      k.exportFile(plate, 'out/copy.step');
      return [plate, k.importStep('out/copy.step'), k.Text('Qiv', 5)];
    }`);
  // The plate measures 4 × 3 × 2, so its volume is 24. The default is computed as the module
  // loads, so describing the model already needs the file.
  expect(description).toMatchObject({ data: { parameters: { defaults: { length: 24 } } } });
  expect(handle.shapes).toHaveLength(3);
  // The order is that of the first writes: the module's top level runs before `main`.
  expect(writtenFiles!.map(({ path }) => path)).toEqual(['parts/copy.stl', 'out/copy.step']);
  // The file tells no time, so that the next run finds the file as it is.
  expect(new TextDecoder().decode(writtenFiles![1]!.content)).toContain("'1970-01-01T00:00:00'");
});

test('a model that asks for a file which is not at hand is to run again, whatever it makes of it', async () => {
  const read = `k.importStep('parts/plate.step')`;
  // The second model catches the error and returns a box. It must be rejected all the same,
  // because the wanted files are checked after the run, whatever its result.
  for (const main of [read, `{ try { return ${read}; } catch { return k.Box(1, 1, 1); } }`]) {
    const running = run(`export const main = () => ${main};`, new Map());
    await expect(running).rejects.toMatchObject({ wantedFiles: ['parts/plate.step'] });
    await expect(running).rejects.toBeInstanceOf(FilesWantedError);
  }
});

const box = 'k.Box(1, 1, 1)';
// Each row pairs a call with a part of its message. 'src/Side.ts' is refused although the module
// is 'src/side.ts', since paths are compared in lower case.
for (const [call, message] of [
  [`k.importStep('plate.step')`, `The file "plate.step" isn't in the project.`],
  [`k.Text('a', 5, { font: 'Arial' })`, "no font file 'Arial': copy the font into the project"],
  [`k.importStep('../plate.step')`, `"../plate.step" isn't in the project`],
  [`k.exportFile(${box}, '../a.step')`, `"../a.step" isn't in the project`],
  [`k.exportFile(${box}, '.git/a.step')`, `can't write ".git/a.step"`],
  [`k.exportFile(${box}, 'out/.Qiv/a.step')`, `can't write "out/.Qiv/a.step"`],
  [`k.exportStep(${box}, 'src/Side.ts')`, 'the model is made from it'],
  [
    `k.exportFile(k.importStep('parts/plate.step'), 'parts/plate.step')`,
    'each build would change the next',
  ],
] as const) {
  test(`${call} fails at its line`, async () => {
    // An ENOENT error in the map says that the file is known to be missing. Leaving the path out
    // would ask for another run instead.
    const missing = Object.assign(new Error(), { code: 'ENOENT' }) as never;
    const running = run(
      `export const main = () => ${call};`,
      new Map([
        ['plate.step', missing],
        ['Arial', missing],
        ['parts/plate.step', new TextEncoder().encode(plate)],
      ]),
    );
    await expect(running).rejects.toMatchObject({
      issues: [{ message: expect.stringContaining(message), location: { startLineNumber: 1 } }],
    });
  });
}
