/*
 * Checks the way from an error's stack text to classified frames that point into the model's
 * sources. The first tests feed `parseStackTrace` made-up lines and the classifier made-up file
 * names. The later ones run a bundled model, let it throw and compare the traced frames, so their
 * line and column numbers depend on the exact text of `model`.
 */
import { expect, test } from 'vitest';
import { createFrameClassifier, defaultClassifyFrame } from './frame-classifiers.ts';
import { resolveSourcePath } from './source-names.ts';
import { parseStackTrace } from './stack-trace.ts';
import { runModel, thrownBy } from './fixtures/run-model.ts';

/**
 * The heading line has no position at its end, so it yields no frame.
 */
function errorWithStack(...lines: string[]): Error {
  return Object.assign(new Error('x'), { stack: ['Error: x', ...lines].join('\n') });
}

test.for<[line: string, functionName: string, fileName: string, line: number, column: number]>([
  ['    at foo (file:///tmp/entry-1:10:5)', 'foo', 'file:///tmp/entry-1', 10, 5],
  ['    at Proxy.extrude (file:///tmp/a.mjs:1:2)', 'extrude', 'file:///tmp/a.mjs', 1, 2],
  ['    at new Lid [as make] (/a b/(c).js:1:2)', 'new Lid [as make]', '/a b/(c).js', 1, 2],
  ['    at cube (eval at bind (/a.js:1:2), <anonymous>:3:7)', 'cube', '<anonymous>', 3, 7],
  ['    at eval at bind (/a.js:1:2), <anonymous>:3:7', '<anonymous>', '<anonymous>', 3, 7],
  ['    at file:///tmp/entry-1:10:5', '<anonymous>', 'file:///tmp/entry-1', 10, 5],
  ['    at async file:///tmp/entry-1:10:5', '<anonymous>', 'file:///tmp/entry-1', 10, 5],
  ['    at file:///node_modules/@a/b.js:1:2', '<anonymous>', 'file:///node_modules/@a/b.js', 1, 2],
  ['bar@blob:xyz:2:3', 'bar', 'blob:xyz', 2, 3],
  ['@blob:xyz:2:3', '', 'blob:xyz', 2, 3],
])('reads the stack line "%s"', ([text, functionName, fileName, lineNumber, columnNumber]) => {
  expect(parseStackTrace(errorWithStack(text))).toEqual([
    { functionName, fileName, lineNumber, columnNumber, context: defaultClassifyFrame(fileName) },
  ]);
});

test('passes over lines without a position, however long they are', () => {
  // The repeats would make a pattern that backtracks over the line take very long. Only the `:1`
  // line gets past the position check, as it ends in `:1:1`; it is dropped for having neither `at`
  // nor `@`.
  const long = ['    at ', ' ('.repeat(100_000), ' '.repeat(100_000), ':1'.repeat(100_000), '@'];
  expect(parseStackTrace(errorWithStack('', '    at Array.map (<anonymous>)', ...long))).toEqual(
    [],
  );
  // What isn't an error, or has no stack text, counts as an empty stack, which is one line without
  // a position.
  expect(parseStackTrace('thrown text')).toEqual([]);
  expect(parseStackTrace(Object.assign(new Error('x'), { stack: undefined }))).toEqual([]);
});

test.for([
  ['blob:abc', 'user'],
  ['file:///tmp/entry.mjs', 'user'],
  ['node:internal/modules/run', 'runtime'],
  ['<anonymous>', 'runtime'],
  ['wasm://wasm/1', 'runtime'],
  ['data:text/javascript,1', 'framework'],
  ['/home/a/node_modules/b/c.js', 'framework'],
  [import.meta.url, 'framework'],
  [new URL('../../../plugins/jscad/src/index.ts', import.meta.url).href, 'framework'],
])('code in %s is of the kind %s', ([fileName, context]) => {
  // The last two rows lie in the application's folder, which is compared before the default rules
  // are asked. Nothing in the plugin's path below that folder would match those rules.
  expect(createFrameClassifier()(fileName!)).toBe(context);
});

const model = {
  'src/lid.ts': `import { extrude } from './shapes/extrude.ts';
    import { check } from '../node_modules/checks/index.js';

    /** Comments and types make the bundle's lines other ones. */
    interface Size { height: number }
    export const main = ({ height }: Size) => extrude(check(height));`,
  'src/shapes/extrude.ts': `
    export function extrude(height: number): number {
      if (height > 10) throw new RangeError('too high');
      return height;
    }`,
  'node_modules/checks/index.js': `export function check(value) {
      if (value < 0) throw new RangeError('negative');
      return value;
    }`,
};

test('frames of the executed bundle lead to the sources, those around it keep their place', async () => {
  const { sourceMap, entryUrl, value } = await runModel(model);
  const error = thrownBy(() => value.main({ height: 11 }));
  const options = { classifyFrame: createFrameClassifier(), sourceMap, resolveSourcePath };

  const frames = parseStackTrace(error, { ...options, lastEntryName: entryUrl });
  // Column 30 is the `new` after `throw`, column 47 the call of `extrude`. The third frame is this
  // test, which isn't part of the bundle and so isn't traced.
  expect(frames.slice(0, 3)).toMatchObject([
    { fileName: 'src/shapes/extrude.ts', lineNumber: 3, columnNumber: 30, context: 'user' },
    { fileName: 'src/lid.ts', lineNumber: 6, columnNumber: 47, context: 'user' },
    { fileName: expect.stringContaining('stack-trace.test.ts'), context: 'framework' },
  ]);

  // Without the entry's name nothing tells that the file is the bundle.
  const [unmapped] = parseStackTrace(error, options);
  expect(unmapped).toMatchObject({
    fileName: expect.stringContaining('entry.mjs'),
    context: 'user',
  });
  // A map without sources or mappings throws when it is read, and the frames then stay as they
  // were parsed.
  const damaged = { ...options, lastEntryName: entryUrl, sourceMap: '{"version":3}' };
  expect(parseStackTrace(error, damaged)[0]).toEqual(unmapped);
});

test('an installed package in the bundle is not the model', async () => {
  const { sourceMap, entryUrl, value } = await runModel(model);
  // A negative height fails in `check`, before `extrude` is called.
  const error = thrownBy(() => value.main({ height: -1 }));
  // In the bundle both frames have the same file name, so no classifier could tell them apart; the
  // context comes from the source that the map names.
  const frames = parseStackTrace(error, { sourceMap, resolveSourcePath, lastEntryName: entryUrl });
  expect(frames.slice(0, 2)).toMatchObject([
    { fileName: 'node_modules/checks/index.js', context: 'framework' },
    { fileName: 'src/lid.ts', context: 'user' },
  ]);
});
