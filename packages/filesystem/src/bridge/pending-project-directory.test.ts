/*
 * Checks which new project folders the schema accepts, and that one bad folder yields all its
 * faults in a single result instead of stopping at the first.
 */
import { expect, test } from 'vitest';
import { pendingProjectDirectorySchema } from './pending-project-directory.ts';

/**
 * Empty bytes suffice, since the schema asks for a `Uint8Array` of whatever length.
 */
const manifest = new Uint8Array();

test('a new project folder is checked whole, and each fault is told', () => {
  // `a` is a file here, so `a/b` can't exist beside it; `e/f` is the one path that clashes with
  // nothing.
  const paths = ['a', 'a/b', 'c//d', '../out', 'qiv.json', 'e/f', 'qiv.identity.json/g'];
  const files = Object.fromEntries(paths.map((path) => [path, { content: 'x' }]));
  const result = pendingProjectDirectorySchema.safeParse({
    providerBasePath: 'bracket/',
    files,
    manifest,
  });
  // Faults of single paths come in the order of the files, and collisions follow from a second
  // pass. The last one arises although no `qiv.identity.json` was passed in.
  expect(result.error!.issues.map(({ path, message }) => [path.join(': '), message])).toEqual([
    ['providerBasePath', 'Pending project target must be a canonical project directory'],
    ['files: c//d', 'Pending project file path must be canonical'],
    ['files: ../out', 'Pending project file path is unsafe'],
    ['files: qiv.json', 'Pending project files cannot contain a manifest or generated identity'],
    ['files: a/b', 'Pending project file path collides with an ancestor'],
    ['files: qiv.identity.json/g', 'Pending project file path collides with an ancestor'],
  ]);
});

test.each(['bracket', 'parts/bracket'])('%s can be a new project folder', (providerBasePath) => {
  const files = { 'src/a.kcl': { content: 'x' }, 'src/b.kcl': { content: manifest } };
  const directory = { providerBasePath, files, manifest };
  expect(pendingProjectDirectorySchema.safeParse(directory)).toMatchObject({ success: true });
});

test.each(['', '.git/bracket', '.qiv/x', '/bracket'])('"%s" cannot', (providerBasePath) => {
  const directory = { providerBasePath, files: {}, manifest };
  expect(pendingProjectDirectorySchema.safeParse(directory)).toMatchObject({ success: false });
});
