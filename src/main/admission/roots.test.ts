/*
 * Tries the registry of trusted folders on a real disk, where links, missing files and failed
 * writes behave as they do for a person. A new temporary folder is made before each test and
 * removed after it, so no test sees another's store. Where something has to last, a second
 * registry is made on the same store file: it shares no memory with the first, so what it returns
 * can only come from the disk.
 */
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, test } from 'vitest';
import { createProjectRootRegistry } from './roots.ts';

let folder: string;
let storePath: string;
beforeEach(() => {
  // The temporary folder may itself be reached through a link, as on macOS. The registry answers
  // with real paths, which would then differ from those that the tests put together.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'qiv-roots-')));
  storePath = join(folder, 'data', 'granted-roots.json');
});
afterEach(() => rmSync(folder, { recursive: true }));

const at = (...names: string[]) => join(folder, ...names);

describe('trust', () => {
  test('covers a folder and what is or will be below it, and nothing beside it', () => {
    const registry = createProjectRootRegistry();
    mkdirSync(at('p', 'x'), { recursive: true });
    registry.admit(at('p'));
    // Nothing exists yet at p/new/model.ts. It is trusted all the same, because links are followed
    // only as far as the path exists.
    for (const path of [at('p'), at('p', 'x'), at('p', 'new', 'model.ts'), `${at('p', 'x')}/`]) {
      assert.equal(registry.isTrusted(path), true, path);
    }
    // p-2 begins with the same letters as p, so comparing plain text would let it in. The last
    // three aren't absolute and are refused before any link is followed.
    for (const path of [at('p-2'), folder, at('p', '..', 'q'), 'p', '.', '']) {
      assert.equal(registry.isTrusted(path), false, path);
      assert.equal(registry.canonical(path), undefined, path);
    }
  });

  test('follows links both ways, and gives one path for a folder', () => {
    const registry = createProjectRootRegistry();
    mkdirSync(at('real', 'part'), { recursive: true });
    mkdirSync(at('secret'));
    symlinkSync(at('real'), at('chosen'));
    symlinkSync(at('secret'), at('real', 'way-out'));
    registry.admit(at('chosen'));
    // The list keeps the path as it was admitted, while canonical gives the real one. So real/part
    // is found only once the link of the root is followed too.
    assert.deepEqual(registry.roots(), [at('chosen')]);
    assert.equal(registry.canonical(at('chosen', 'part')), at('real', 'part'));
    assert.equal(registry.canonical(at('real', 'part')), at('real', 'part'));
    assert.equal(registry.canonical(at('chosen', 'new')), at('real', 'new'));
    assert.equal(registry.isTrusted(at('chosen', 'way-out')), false);
  });

  test('ends when the folder is revoked', () => {
    const registry = createProjectRootRegistry({ storePath });
    // A folder that was not admitted returns before anything is saved, so no store appears.
    assert.equal(registry.revoke(at('p')), false);
    assert.equal(existsSync(storePath), false);
    registry.admit(at('p'));
    registry.admit(at('q'));
    assert.equal(registry.revoke(`${at('p')}/`), true);
    assert.equal(registry.isTrusted(at('p')), false);
    assert.deepEqual(createProjectRootRegistry({ storePath }).roots(), [at('q')]);
  });
});

describe('the store', () => {
  test('brings the folders back in the order in which they were admitted', () => {
    const registry = createProjectRootRegistry({ storePath });
    registry.admit(`${at('z')}/`);
    registry.admit(at('a'));
    const { mtimeNs } = statSync(storePath, { bigint: true });
    // A folder that is already in the set is neither saved again nor moved to the end. The
    // unchanged time, in nanoseconds, shows that nothing was written.
    registry.admit(at('z'));
    assert.equal(statSync(storePath, { bigint: true }).mtimeNs, mtimeNs);
    assert.deepEqual(createProjectRootRegistry({ storePath }).roots(), [at('z'), at('a')]);
    assert.equal(readFileSync(storePath, 'utf8'), `[\n  "${at('z')}",\n  "${at('a')}"\n]\n`);
  });

  test('gives only absolute paths', () => {
    mkdirSync(at('data'));
    writeFileSync(storePath, JSON.stringify([at('p', 'x', '..'), 3, 'relative', null]));
    assert.deepEqual(createProjectRootRegistry({ storePath }).roots(), [at('p')]);
  });

  test('is set aside when nobody can understand it', () => {
    mkdirSync(at('data'));
    // The first and the last fail to parse, and the second is JSON but no list.
    for (const text of ['', '{"roots": []}', '["/half']) {
      writeFileSync(storePath, text);
      const quarantined: string[] = [];
      const onQuarantine = (path: string) => quarantined.push(path);
      const registry = createProjectRootRegistry({ storePath, onQuarantine });
      assert.deepEqual(registry.roots(), []);
      assert.equal(existsSync(storePath), false);
      assert.match(quarantined[0]!, /granted-roots\.corrupt-[\dT-]+Z\.json$/);
      assert.equal(readFileSync(quarantined[0]!, 'utf8'), text);
      rmSync(quarantined[0]!);
    }
  });

  test('is never written over while it may hold folders that could not be read', () => {
    // The error isn't ENOENT, so the store counts as unread. Loading leaves it where it is, and
    // the first save moves it aside before it writes.
    mkdirSync(storePath, { recursive: true }); // reading fails, for root too
    const registry = createProjectRootRegistry({ storePath });
    assert.deepEqual(readdirSync(at('data')), ['granted-roots.json']);
    registry.admit(at('p'));
    assert.deepEqual(createProjectRootRegistry({ storePath }).roots(), [at('p')]);
    assert.equal(readdirSync(at('data')).length, 2);
  });

  test('that cannot be written leaves a folder trusted, and keeps it from being revoked', () => {
    writeFileSync(at('data'), 'a file in the way');
    const registry = createProjectRootRegistry({ storePath });
    registry.admit(at('p'));
    assert.equal(registry.isTrusted(at('p')), true);
    // Revoking saves the shorter list before it changes the set, so a failed save leaves the
    // folder in both. Admitting adds first and ignores the failure.
    assert.throws(() => registry.revoke(at('p')));
    assert.equal(registry.isTrusted(at('p')), true);
  });
});
