/*
 * Runs small models that use an imported STEP file with and without waiting for it, and compares
 * the advice at the end of the error message. An empty expectation means that no advice may
 * appear, whether the model succeeds or fails for another reason.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { startKernel } from '@zorlen/module-vm/testing';
import { expect, test } from 'vitest';
import { replicad } from './index.ts';

const plate = readFileSync(join(import.meta.dirname, '../../brep/src/fixtures/plate.step'));
const hint = 'Write "part = await importSTEP(…)", in an "async" function.';

test.for([
  ['const part = importSTEP(file); return part.cut(makeCylinder(1, 1));', hint],
  ['const part = importSTEP(file); return part;', ''], // who builds the model waits for it,
  ['const part = importSTEP(file); return makeCylinder(1, 1).fuse(part);', hint],
  [
    'return importSTEP(file).translate(1, 0, 0);',
    'Write "(await importSTEP(…))", in an "async" function.',
  ],
  ['const part = importSTEP(file); return part.then((one) => one.cut(2));', ''],
  ['const part = await read(); return part.cut(2);', ''],
])('%s fails with words that help', async ([body, words]) => {
  const { evaluate } = await startKernel(replicad(), {
    'a.ts': `
      import { importSTEP, makeCylinder } from 'replicad';
      import file from './plate.step';
      const read = async () => makeCylinder(1, 1) ?? importSTEP(file);
      export default ${body!.includes('await') ? 'async ' : ''}() => { ${body} };`,
    'plate.step': plate,
  });
  // A model that succeeds gives its result as a string, which has no advice in it.
  const message = await evaluate('a.ts').then(String, ({ issues }) => issues[0].message as string);
  // Compares from the word "Write" on, so the engine's own wording before it doesn't matter.
  expect(/ (Write ".*)$/.exec(message)?.[1] ?? '').toBe(words);
});
