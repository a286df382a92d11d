/*
 * Evaluates small replicad models in a test kernel and compares the failure text with the words a
 * person should read. Most cases take an imported model, which is a function, for the shape that
 * it returns, or call it without its sizes. The advice depends on how the bundled code looks, so
 * the same mistake is tried with several ways to write a model. The last cases evaluate such
 * models directly, where their own default sizes must count.
 */
import { startKernel } from '@zorlen/module-vm/testing';
import type { AnyShape } from 'replicad';
import { expect, test } from 'vitest';
import type { ReplicadHandle } from './handle.ts';
import { replicad } from './index.ts';

/**
 * The inner quotation stays open here: a case either goes on inside it with ".translate(…)" or
 * closes it at once.
 */
const uncalled = 'a function, not the shape that it gives. Call it, as in "part(defaultParams)';
/**
 * An arrow function, a named declaration and a constant exported by its name are recognised in
 * different ways by isFunction; the last needs a second look-up from the default export to "main".
 */
const models = [
  'export default (height = 3) => makeCylinder(2, height);',
  'export default function main(height = 3) { return makeCylinder(2, height); }',
  'const main = async () => makeCylinder(2, 3); export default main;',
];

// The last row is the counter-case: "sizes" is a plain object and no function, so the engine's
// message has to stay as it is.
test.for([
  ['part.translate(1, 0, 0)', `${uncalled}.translate(…)" after`],
  ['makeCylinder(1, 1).fuse(part)', `${uncalled}" after "import part, { defaultParams } from …".`],
  ['makeCompound([tube, part])', `${uncalled}" after "import part, { defaultParams } from …".`],
  ['makeCompound([{ shape: tube, name: "Tube" }])', 'Write ".shape" behind it.'],
  ['drawCircle(3).fuse(part)', `${uncalled}" after "import part, { defaultParams } from …".`],
  ['drawCircle(3).cut([drawCircle(1)])', 'or join them by fuse().'],
  ['drawProjection(part).visible', `${uncalled}" after "import part, { defaultParams } from …".`],
  ['[makeCylinder(1, 1), part]', `${uncalled}" after "import part, { defaultParams } from …".`],
  ['drawProjection({ shape: tube, name: "Tube" }).visible', 'Write ".shape" behind it.'],
  ['drawProjection([tube]).visible', 'or join them by makeCompound().'],
  ['sizes.translate(1, 0, 0)', 'sizes_default.translate is not a function'],
])('%s fails with words that help', async ([code, words]) => {
  for (const model of models) {
    // The space in "motor mount.ts" matters: no variable can have that name, so the advice mustn't
    // depend on the file's name.
    const { evaluate } = await startKernel(replicad(), {
      'motor mount.ts': `import { makeCylinder } from 'replicad'; ${model}`,
      'sizes.ts': 'export default { height: 3 };',
      'a.ts': `
        import { drawCircle, drawProjection, makeCompound, makeCylinder } from 'replicad';
        import part from './motor mount.ts';
        import sizes from './sizes.ts';
        const tube = makeCylinder(1, 1);
        export default () => ${code};`,
    });
    // toMatchObject also compares the length of arrays, so a second issue would fail the test.
    const failure = { issues: [{ message: expect.stringContaining(words!) }] };
    await expect(evaluate('a.ts'), model).rejects.toMatchObject(failure);
  }
});

test('an imported model that is called without its sizes tells how to give them', async () => {
  const { evaluate } = await startKernel(replicad(), {
    'knob.ts': `
      import { makeCylinder } from 'replicad';
      export const defaultParams = { height: 3 };
      export default ({ height }) => makeCylinder(2, height);`,
    'a.ts': `import knob from './knob.ts'; export default () => knob();`,
    'b.ts': `const make = ({ height }) => height; export default () => make();`,
    'screws.ts': `
      const screws = { M3: { head: 5.5 } };
      export const headOf = (name) => { const { head } = screws[name]; return head; };`,
    'c.ts': `import { headOf } from './screws.ts'; export default () => headOf('M4');`,
  });
  // A model that evaluates gives an empty text, which matches none of the patterns below, so an
  // unexpected success fails too.
  const messageOf = (path: string) =>
    evaluate(path).then(
      () => '',
      ({ message }: Error) => message,
    );
  expect(await messageOf('a.ts')).toMatch(
    /'height'.* it needs its sizes, as in "part\(defaultParams\)"/,
  );
  // The function that fails is in the evaluated file itself, so the message has to end without
  // advice about imported models.
  expect(await messageOf('b.ts')).toMatch(/'height' of 'undefined' as it is undefined\.$/);
  // This one does fail in an imported file, but the brackets in 'screws[name]' show a missing
  // entry, not a missing argument.
  expect(await messageOf('c.ts')).toMatch(/'screws\[name\]' as it is undefined\.$/);
});

// The first two take plain numbers, so an object as first argument would spoil them. The third
// throws without an object, and the fourth would be 5 high if its own default were used, so 20
// proves that it gets an object without "length".
test.for([
  'function bolt(length = 20) { return makeCylinder(2, length); }',
  'async (length = -20, radius = 2) => makeCylinder(radius, -length);',
  '({ length = 20 }) => makeCylinder(2, length);',
  '(sizes = { length: 5 }) => makeCylinder(2, sizes.length ?? 20);',
])('a model for others is shown with its own sizes: %s', async (model) => {
  const { evaluate } = await startKernel<ReplicadHandle>(replicad(), {
    'a.ts': `import { makeCylinder } from 'replicad'; export default ${model}`,
  });
  const handle = await evaluate('a.ts');
  expect((handle.shapes[0]!.shape as AnyShape).boundingBox.depth).toBeCloseTo(20);
});
