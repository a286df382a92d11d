/*
 * Checks, on a started desktop runtime, which message a capture gives when a model has nothing to
 * show, and that a mere line still makes a picture.
 */
import { expect, test } from 'vitest';
import { startDesktopRuntime } from '../../../../packages/desktop-runtime/src/fixtures/start-desktop-runtime.ts';
import { createCaptureImages } from './capture-images.ts';

const files = {
  'broken.scad': 'width = 3;\ncube([width, );',
  'lost.scad': 'case(20);',
  'modules.scad': 'module case(width) cube(width);',
  'line.js': `
    const { line } = require('@jscad/modeling').primitives;
    module.exports = { main: () => line([[0, 0], [10, 5]]) };`,
};

test('who asks for a picture of nothing is told why there is none', async () => {
  const runtime = await startDesktopRuntime(files);
  // Throws the error on, so an error that reaches this mapper fails the test.
  const mapRuntimeError = (error: unknown) => {
    throw error;
  };
  const captureImages = createCaptureImages({ runtime, mapRuntimeError });
  const { signal } = new AbortController();
  const told = async (targetFile: string) =>
    (await captureImages({ targetFile }, { signal })).message;
  expect(await told('broken.scad')).toBe('broken.scad:2: Expected a value, but found ")".');
  expect(await told('lost.scad')).toBe(
    'The model has no shapes.\nlost.scad:1: The module "case" is unknown.',
  );
  // The module is defined but not called, which is no fault, so no reason follows the first
  // sentence.
  expect(await told('modules.scad')).toBe('The model has no shapes.');
  // A line has no volume, yet it counts as a shape.
  expect(await captureImages({ targetFile: 'line.js' }, { signal })).toMatchObject({
    success: true,
    images: [{ mimeType: 'image/webp' }],
  });
});
