/*
 * Runs a small model and checks where its errors are placed, both through `createModelIssue` and
 * directly in the two functions that find the start and the end of a failed expression. Lines and
 * columns count in the text of `model`, whose first line is the interface, so a change to that
 * text moves the expected numbers.
 */
import type { StackFrame } from '@zorlen/types';
import { expect, test } from 'vitest';
import {
  computeExpressionExtentFromSourceMap,
  deriveLocationFromFrames,
} from './error-location.ts';
import { createModelIssue } from './model-issue.ts';
import { resolveSourcePath } from './source-names.ts';
import { runModel, thrownBy } from './fixtures/run-model.ts';

const model = {
  'src/box.ts': `interface Size { width: number }
export function main(size: Size) {
  const box = { extrude(height: number) { return height; } };
  box.extrude(5);
  return box.fillet(size.width);
}
export const throwText = () => { throw 'no geometry'; };`,
};

test('an issue points at the call that failed, from its dot to its end', async () => {
  const { value, ...run } = await runModel(model);
  const error = thrownBy(() => value.main({ width: 5 }));
  // Column 13 is the dot before `fillet`. The last thing mapped on the line is the `)` in column
  // 31, and the end lies one past it.
  expect(createModelIssue(error, { kernelId: 'lattice', ...run })).toMatchObject({
    message: 'box.fillet is not a function',
    code: 'RUNTIME',
    severity: 'error',
    location: {
      fileName: 'src/box.ts',
      startLineNumber: 5,
      startColumn: 13,
      endLineNumber: 5,
      endColumn: 32,
    },
    details: { producer: { kernelId: 'lattice' } },
  });
});

test('what is thrown without a stack has a message and no place', async () => {
  const { value, ...run } = await runModel(model);
  const issue = createModelIssue(thrownBy(value.throwText), { kernelId: 'lattice', ...run });
  expect(issue).toMatchObject({ message: 'no geometry', stackFrames: [] });
  expect(issue).not.toHaveProperty('location');
});

test('an extent needs a source, a line and a column that the map knows', async () => {
  const { sourceMap: sourceMapJson } = await runModel(model);
  const extentAt = (fileName: string, lineNumber: number, startColumn: number) =>
    computeExpressionExtentFromSourceMap({
      sourceMapJson,
      fileName,
      lineNumber,
      startColumn,
      resolveSourcePathFn: resolveSourcePath,
    });
  // Column 7 is the `e` of `extrude` with a dot before it, so the start moves to 6. The last
  // mapping is the `)` at zero-based column 15, and 15 + 2 = 17.
  expect(extentAt('src/box.ts', 4, 7)).toEqual({ startColumn: 6, endColumn: 17 });
  expect(extentAt('src/box.ts', 4, 40)).toBeUndefined();
  expect(extentAt('src/box.ts', 1, 1)).toBeUndefined();
  expect(extentAt('src/lid.ts', 4, 7)).toBeUndefined();
});

test('the place is the first frame of the model, with an end only where a map tells it', () => {
  const frame: StackFrame = {
    functionName: 'main',
    fileName: 'src/box.ts',
    lineNumber: 4,
    columnNumber: 7,
    context: 'user',
  };
  const library: StackFrame = { ...frame, fileName: 'lib.js', context: 'framework' };
  const place = { fileName: 'src/box.ts', startLineNumber: 4, startColumn: 7 };
  expect(deriveLocationFromFrames([library, frame])).toEqual(place);
  expect(deriveLocationFromFrames([library, frame], 'no map')).toEqual(place);
  expect(deriveLocationFromFrames([library])).toBeUndefined();
  expect(deriveLocationFromFrames([{ ...frame, lineNumber: 0 }, frame])).toBeUndefined();
});
