/*
 * Checks the names that changed paths get when they are listed as one change: each row gives paths
 * and, in the same order, the names expected for them, with nothing marked as deleted.
 */
import { expect, test } from 'vitest';
import { changedFilesOf } from './changed-files.ts';

test.each([
  [
    'models lose what tells their language',
    ['a/foot.replicad.ts', 'lid.SCAD', 'rod.build123d.py'],
    ['foot', 'lid', 'rod'],
  ],
  ['an export isn’t taken for its model', ['rack.stl'], ['rack.stl']],
  [
    'a saved view isn’t told by its record',
    ['.qiv/views/front-door.json', 'views/a.json'],
    ['view front-door', 'a.json'],
  ],
  ['versions of a model differ', ['rack.v2.ts', 'rack.v3.ts'], ['rack.v2', 'rack.v3']],
])('%s', (_, paths, names) => {
  const changes = paths.map((path) => ({ path, kind: 'modified' as const }));
  expect(changedFilesOf(changes).names).toEqual(names);
});
