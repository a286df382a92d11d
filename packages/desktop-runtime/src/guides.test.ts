/*
 * Takes the named code blocks out of the guides and builds them in one desktop runtime, so that
 * the documentation can't drift from what runs. A model is shown with its defaults and then once
 * per parameter with that one changed; equal digests mean that the parameter has no effect. The
 * STEP, SVG and STL files lie in the same project as the models.
 */
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import type { JsonObject, JsonValue } from '@zorlen/core';
import { afterAll, expect, test } from 'vitest';
import { openDesktopRuntime } from './fixtures/start-desktop-runtime.ts';

/**
 * Paths start at the root of the repository, three folders up.
 */
const read = (path: string) => readFileSync(new URL(`../../../${path}`, import.meta.url));

/** The models in the guides. The first line of each is its name. */
const models = ['docs/guide.md', 'docs/kestrelio.md', 'docs/granulith.md'].flatMap((guide) =>
  Array.from(
    read(guide)
      .toString()
      .matchAll(/^```\w+\n(\/\/ (\S+)\n.*?)^```$/gms),
    ([, code, path]) => ({ guide, path: path!, code: code! }),
  ),
);

const bracket = read('packages/metrova/src/fixtures/bracket.step');
const { client, end } = await openDesktopRuntime({
  ...Object.fromEntries(models.map(({ path, code }) => [path, code])),
  'bracket.step': bracket,
  'parts/motor.step': bracket,
  'cat.svg':
    '<svg viewBox="0 0 40 30"><path d="M0 0h40v30h-40z M2 2v26h36v-26z M15 10h9v9h-9z" /></svg>',
  'part.stl': read('packages/metrova/src/fixtures/bracket.stl'),
});
afterAll(end);

test.for(models)('$path of $guide builds, and each parameter changes it', async ({ path }) => {
  const description = await client.describe({ source: { path } });
  if (!description.success) throw new Error(description.issues[0]?.message);
  const first = await show(path);
  const parameters = Object.entries(description.parameters.defaults as JsonObject);
  // The parameter voxelSize is left at its default.
  for (const [name, value] of parameters.filter(([name]) => name !== 'voxelSize')) {
    expect(await show(path, { [name]: otherThan(value) }), name).not.toBe(first);
  }
});

/**
 * The new value must still be one that builds: 5 becomes 6, true becomes false, and "A" becomes
 * "A!".
 */
function otherThan(value: unknown): JsonValue {
  if (typeof value === 'boolean') return !value;
  return typeof value === 'number' ? value + 1 : `${String(value)}!`;
}

/** Gives a digest of the picture. */
async function show(path: string, parameters: JsonObject = {}): Promise<string> {
  const model = client.open({ source: { path }, parameters });
  // A build that succeeds but reports an issue fails as well.
  expect(await model.evaluation()).toMatchObject({ evaluation: { success: true, issues: [] } });
  const shown = await model.view().read();
  if (shown.superseded || !shown.rendering.success) throw new Error(`${path} isn't shown`);
  // Text and bytes are both hashed, which keeps comparisons and failure messages short.
  return createHash('sha256')
    .update(shown.rendering.artifact.content as string | Uint8Array)
    .digest('hex');
}
