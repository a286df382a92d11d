/*
 * Checks how frames inside a minified library become readable again: `applyLibrarySourceMaps`
 * gives them the library's own paths and positions, then `demangleStackFrames` puts back exported
 * names. One test throws from code that esbuild has minified; the tables try the path and name
 * rules alone.
 */
import { TraceMap } from '@jridgewell/trace-mapping';
import { transform } from 'esbuild';
import { expect, test } from 'vitest';
import {
  applyLibrarySourceMaps,
  demangleStackFrames,
  resolveLibrarySourcePath,
} from './library-frames.ts';
import { parseStackTrace } from './stack-trace.ts';
import { runCode, thrownBy } from './fixtures/run-model.ts';

const source = `
  class Solid {
    fillet(radius) {
      if (radius < 0) throw new RangeError('negative radius');
    }
  }
  export { Solid };`;

test('frames of a minified library lead to its sources and have its export names', async () => {
  const { code, map } = await transform(source, {
    minify: true,
    sourcemap: true,
    sourcefile: '../lib/solid.js',
  });
  const { value } = await runCode(code);
  const error = thrownBy(() => new value.Solid().fillet(-1));
  const frames = parseStackTrace(error, {
    // Only `framework` frames are traced to a library, so the minified entry has to count as one
    // here.
    classifyFrame: (fileName) => (fileName.includes('entry.mjs') ? 'framework' : 'user'),
  });
  const [innermost] = frames;
  expect(innermost?.functionName).not.toContain('Solid');

  const exportNames = new Map([[value.Solid.name, 'Solid']]);
  const patterns = [{ pattern: 'entry.mjs', moduleName: 'solids' }];
  const mapped = applyLibrarySourceMaps(frames, patterns, () => new TraceMap(map));
  expect(mapped[0]).toMatchObject({
    fileName: 'solids/lib/solid.js',
    lineNumber: 4,
    columnNumber: 29,
    context: 'framework',
  });
  expect(mapped.slice(1)).toEqual(frames.slice(1));
  expect(demangleStackFrames(mapped, exportNames)[0]?.functionName).toBe('Solid.fillet');

  // Without a map that can be read, the generated position stays under the library's name.
  const pathOnly = { ...innermost, fileName: expect.stringMatching(/^solids\//) };
  // A damaged map throws and a missing one gives nothing. Both end without an origin, since
  // `traceLibraryFrame` calls the getter inside its `try`.
  for (const getMap of [() => new TraceMap('{"version":3}'), () => undefined]) {
    expect(applyLibrarySourceMaps(frames, patterns, getMap)[0]).toEqual(pathOnly);
  }
});

// A pattern that occurs in the path is cut off with all before it, otherwise `node_modules/mylib/`
// is. An empty pattern is skipped, as it would occur in every path.
test.for([
  ['../lib/shapes/box', '', 'mylib/lib/shapes/box'],
  ['src\\shapes//box.js', '', 'mylib/src/shapes/box.js'],
  ['file:///app/node_modules/mylib/dist/a.js', '', 'mylib/dist/a.js'],
  ['file:///build/mylib-src/a.js', 'mylib-src/', 'mylib/a.js'],
])('the library source %s is shown as %3$s', ([path, pattern, shown]) => {
  expect(resolveLibrarySourcePath('mylib', path!, pattern)).toBe(shown);
});

// Names are split at the first dot: `Qa.fillet` becomes `Solid` plus `.fillet`. In `.Qa.x` that
// dot is at index 0, so the whole name is looked up.
test.for([
  ['Qa.fillet', 'Solid.fillet'],
  ['Qa', 'Solid'],
  ['.Qa.x', 'whole'],
  ['main', 'main'],
])('the shortened name %s stands for %s', ([functionName, restored]) => {
  const frame = { functionName: functionName!, fileName: 'a.js', lineNumber: 1, columnNumber: 1 };
  const exportNames = new Map([
    ['Qa', 'Solid'],
    ['.Qa.x', 'whole'],
  ]);
  const frames = demangleStackFrames([{ ...frame, context: 'framework' }], exportNames);
  expect(frames[0]?.functionName).toBe(restored);
});
