/*
 * Opens one project whose models, in several script languages, each read a file that isn't there,
 * and checks that each evaluation ends in the same sentence about it.
 */
import { expect, test } from 'vitest';
import { startDesktopRuntime } from './fixtures/start-desktop-runtime.ts';

test('every kernel tells a missing file in the same words', async () => {
  // The ending of a path chooses the kernel. The second text is the missing file as the message
  // names it: from the project's folder, and without an ending where the import gave none, so
  // './parts/sizes' is told as 'parts/sizes'.
  const models = {
    'import.replicad.ts': [
      `import { width } from './parts/sizes'; export default () => width;`,
      'parts/sizes',
    ],
    'import.jscad.js': [`const { width } = require('./sizes.js');`, 'sizes.js'],
    'shapes.jscad.js': [`const lid = require('./lid.stl'); const main = () => lid;`, 'lid.stl'],
    'step.smlib.ts': [
      `import { importStep } from 'kestrelio'; export const main = () => importStep('lid.step');`,
      'lid.step',
    ],
    'import.kcl': ['import "lid.kcl" as lid\nlid', 'lid.kcl'],
    'import.scad': ['import("lid.stl");', 'lid.stl'],
  };
  const client = await startDesktopRuntime(
    Object.fromEntries(Object.entries(models).map(([path, [text = '']]) => [path, text])),
  );
  for (const [path, [, missing]] of Object.entries(models)) {
    const message = `The file "${missing}" isn't in the project.`;
    // The array has to match in length too, so a second issue would fail the test.
    expect(await client.open({ source: { path } }).evaluation(), path).toMatchObject({
      evaluation: { issues: [{ message: expect.stringContaining(message) }] },
    });
  }
});
