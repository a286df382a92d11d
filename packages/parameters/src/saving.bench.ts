/*
 * Measures how many writes a quick run of edits causes and how long the last edit takes to settle.
 * An actor works on a temporary folder through a counting wrapper, and the saved file is read back
 * only after the last outcome. At the end the actor is closed before its files are disposed of and
 * the folder is removed.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { ParameterRequest } from './changes/request.ts';
import { openProjectFiles } from './fixtures/project-files.ts';
import { closeParameterActor, createParameterSetActor, parameterEntryPath } from './index.ts';
import { compileParameterManifest } from './manifest.ts';
import { declarationOf, manifestInputOf } from './fixtures/declarations.ts';

// Somebody drags a slider for a second: an edit each millisecond, the last of them final.
const EDITS = 1000;

const declaration = declarationOf({ width: { type: 'double' } }, { defaults: { width: 0 } });
const manifest = await compileParameterManifest(manifestInputOf(declaration));
const folder = await mkdtemp(join(tmpdir(), 'qiv-parameters-'));
const files = openProjectFiles(folder);
let writes = 0;
const actor = createParameterSetActor({
  target: { authority: 'bench', root: folder, entry: 'main.ts' },
  resolve: async () => manifest,
  files: {
    ...files,
    // Counts attempts, since the number goes up before the write has succeeded.
    writeFileChecked(write) {
      writes += 1;
      return files.writeFileChecked(write);
    },
  },
});

const ended = Promise.withResolvers<number>();
// Listens before the first edit is sent, so the last outcome can't slip by.
actor.on('settled', ({ outcome }) => {
  if (outcome.requestId === String(EDITS)) ended.resolve(performance.now());
});
const start = performance.now();
for (let sent = 0; sent < EDITS;) {
  await wait(1);
  // Timers may wake late, so each round sends all edits that are due: at 5.3 ms with 3 sent, edits
  // 4, 5 and 6 follow at once.
  for (const due = Math.min(EDITS, performance.now() - start); sent < due;) {
    sent += 1;
    actor.send({ type: 'submit', request: requestOf(sent) });
  }
}
const last = performance.now();
const delay = (await ended.promise) - last;
const saved = JSON.parse(await readFile(join(folder, parameterEntryPath('main.ts')), 'utf8'));
console.log(`${EDITS} edits in ${((last - start) / 1000).toFixed(2)} s: ${writes} writes`);
console.log(`last value saved: ${saved.groups.default.values.width === EDITS}`);
console.log(`from the last edit to its outcome: ${delay.toFixed(1)} ms`);

await closeParameterActor(actor, JSON.stringify([folder, 'main.ts']));
await files.dispose();
await rm(folder, { recursive: true });

function requestOf(value: number): ParameterRequest {
  // The value is also the request's id, which is how the listener knows the last edit.
  return {
    requestId: String(value),
    operation: { kind: 'native-value', group: 'default', pointer: '/width', value },
    base: { pointer: '/width', value: 0, editor: 'slider' },
    pressure: value === EDITS ? 'final' : 'transient',
  };
}
