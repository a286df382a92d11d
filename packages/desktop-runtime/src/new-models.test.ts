/*
 * Puts a new model of each kind into one project and checks that all are built without an issue.
 */
import { expect, test } from 'vitest';
import { beginningOf, begunEndings } from '../../../client/src/model/beginnings.ts';
import { startDesktopRuntime } from './fixtures/start-desktop-runtime.ts';

test('what the window writes into a new model is built as it stands', async () => {
  // The same beginnings have to work as JavaScript, so an ending `.ts` is tried as `plate.ts` and
  // `plate.js`.
  const inJavaScript = begunEndings
    .filter((ending) => ending.endsWith('.ts'))
    .map((ending) => ending.replace('.ts', '.js'));
  const names = [...begunEndings, ...inJavaScript].map((ending) => `plate${ending}`);
  const client = await startDesktopRuntime(
    Object.fromEntries(names.map((name) => [name, beginningOf(name)])),
  );
  for (const name of names) {
    const outcome = await client.open({ source: { path: name } }).evaluation();
    // The name is compared along with the outcome only so that a failure shows it.
    expect([name, outcome]).toMatchObject([name, { evaluation: { success: true, issues: [] } }]);
  }
});
