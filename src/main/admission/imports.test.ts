/*
 * Tests how files from outside get in, using real files and links in a temporary folder: grants
 * for imports, the queue of opened files, the choice of a project folder for them, and the reading
 * of generated images. Each test starts with a folder `parts`, a five-byte `gear.stl` and a link
 * to it. The project test is one sequence, in which each step builds on the folders and contents
 * left by those before it.
 */
import assert from 'node:assert/strict';
import {
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { afterEach, beforeEach, describe, test } from 'vitest';
import { readGeneratedImage } from './generated-images.ts';
import { createImportGrants } from './import-grants.ts';
import type { ImportGrants } from './import-grants.ts';
import { createOpenFileQueue } from './open-files.ts';
import { placeOfOpened } from './opened-place.ts';

let folder: string;
beforeEach(() => {
  // The temporary directory may itself be reached through a link, as on macOS. Grants hold
  // resolved paths, which would then differ from those of `at`.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'qiv-imports-')));
  mkdirSync(at('parts'));
  writeFileSync(at('gear.stl'), 'solid');
  symlinkSync(at('gear.stl'), at('link.stl'));
});
afterEach(() => rmSync(folder, { recursive: true }));

const at = (name: string) => join(folder, name);

describe('import grants', () => {
  let published: number[];
  let grants: ImportGrants;
  beforeEach(() => {
    published = [];
    grants = createImportGrants({
      // Keeping the length of each list shows both how often something was published and how many
      // grants there were.
      publish: (list) => void published.push(list.length),
      maxGrants: 2,
    });
  });

  test('name exactly what was chosen', async () => {
    const { grant, name } = await grants.mint(at('link.stl'), 'file', '1');
    // Bigint values match those the grant was made from, as an inode number can be too large for
    // an exact ordinary number.
    const { dev, ino } = statSync(at('gear.stl'), { bigint: true });
    assert.equal(name, 'gear.stl');
    assert.deepEqual(grants.list(), [
      {
        grant,
        path: at('gear.stl'),
        kind: 'file',
        identity: { dev: String(dev), ino: String(ino) },
        owner: '1',
      },
    ]);
    await assert.rejects(grants.mint(at('parts'), 'file', '1'), {
      message: 'Qiv can import only the file that was chosen.',
    });
    await assert.rejects(grants.mint(at('gear.stl'), 'directory', '1'), {
      message: 'Qiv can import only the folder that was chosen.',
    });
    // The two refused calls threw before anything was stored, so only the first one published.
    assert.deepEqual(published, [1]);
  });

  test('belong to one page, which holds so many at most', async () => {
    const mint = async (owner: string) =>
      (await grants.mint(at('parts'), 'directory', owner)).grant;
    // The calls are awaited one after another, which settles the age of the grants. With a limit
    // of 2, the third one for owner 1 pushes out `first`, and the grant of owner 2 doesn't count
    // towards it.
    const [other, first, second, third] = [
      await mint('2'),
      await mint('1'),
      await mint('1'),
      await mint('1'),
    ];
    const held = () => grants.list().map(({ grant }) => grant);
    assert.deepEqual(held(), [other, second, third]);
    // One grant belongs to somebody else and the other is already gone, so nothing is released and
    // nothing published.
    grants.release([other, first], '1');
    assert.deepEqual(published, [1, 2, 3, 3]);
    grants.release([second], '1');
    grants.releaseOwner('1');
    // The owner holds nothing any more, so this second call adds no entry to `published`.
    grants.releaseOwner('1');
    assert.deepEqual(held(), [other]);
    assert.deepEqual(published.slice(4), [2, 1]);
  });
});

/**
 * The grant spells out the owner and the path, so the tests can see what the queue passed on.
 */
const granted = async (path: string, owner: string) => ({ grant: `${owner}:${path}`, name: '' });
const createQueue = () =>
  createOpenFileQueue({ maxFiles: 2, extensions: ['.stl'], maxBytes: 5, grant: granted });

describe('opened files', () => {
  test('wait once each until a page takes all of them', async () => {
    const queue = createQueue();
    // None of these may come out of the queue: a relative path, a folder without an extension, and
    // an extension that isn't listed.
    const others = ['gear.stl', at('parts'), at('gear.step')];
    assert.equal(queue.enqueue([...others, at('link.stl'), at('link.stl')]), 1);
    assert.equal(queue.enqueue([at('GEAR.STL'), at('third.stl')]), 2);
    // On a case-sensitive file system this file first exists now, after it was queued, so queueing
    // can't depend on its presence.
    writeFileSync(at('GEAR.STL'), 'x');
    // The link keeps the name under which it was opened, while its grant is for the file it leads
    // to. `gear.stl` has exactly the 5 bytes allowed, and `third.stl` is beyond the limit of two
    // files.
    assert.deepEqual(await queue.consume('1'), [
      { name: 'link.stl', grant: `1:${at('gear.stl')}` },
      { name: 'GEAR.STL', grant: `1:${at('GEAR.STL')}` },
    ]);
    assert.equal(queue.hasPending(), false);
  });

  test('are refused when they are no files of a fair size', async () => {
    const queue = createQueue();
    writeFileSync(at('empty.stl'), '');
    writeFileSync(at('large.stl'), '123456');
    // The name has a listed extension, so only a look at the entry itself can tell that it is a
    // folder.
    mkdirSync(at('folder.stl'));
    for (const name of ['empty.stl', 'large.stl', 'folder.stl']) {
      queue.enqueue([at(name)]);
      const message = `Qiv refused opened file outside the 1–5 byte limit: ${name}`;
      // Each message names the file of its own round, so a refused file must not be left to fail
      // the next `consume`.
      await assert.rejects(queue.consume('1'), { message });
    }
  });
});

test('opened files get a project of their own, unless they lie in one that the person works on', async () => {
  for (const name of ['box/parts', 'home', 'wheel']) mkdirSync(at(name), { recursive: true });
  writeFileSync(at('box/parts/lid.stl'), 'lid');
  writeFileSync(at('wheel.a.stl'), 'a');
  writeFileSync(at('wheel/wheel.a.stl'), 'a'); // in a folder that nobody has opened yet
  const known = [at('box')];
  const placeOf = async (...names: string[]) => {
    const isProject = (folder: string) => known.includes(folder);
    const place = await placeOfOpened(names.map(at), {
      projects: [at('box')],
      parent: folder,
      isProject,
    });
    // Each place handed out counts as a project from then on, which lets later calls choose it
    // again.
    known.push(place.root);
    return [relative(folder, place.root), place.entry];
  };
  assert.deepEqual(await placeOf('box/parts/lid.stl'), ['box', 'parts/lid.stl']);
  // `wheel` exists but isn't a known project, so it is passed over even though it holds an
  // identical file.
  assert.deepEqual(await placeOf('wheel.a.stl'), ['wheel 2', undefined]);
  // With the same content in place, the next call returns to `wheel 2` instead of making another
  // folder.
  writeFileSync(at('wheel 2/wheel.a.stl'), 'a');
  assert.deepEqual(await placeOf('wheel.a.stl'), ['wheel 2', undefined]);
  // `wheel 2` has no `gear.stl`, so the pair gets a new folder.
  assert.deepEqual(await placeOf('wheel.a.stl', 'gear.stl'), ['wheel 3', undefined]);
  writeFileSync(at('wheel.a.stl'), 'b');
  // The copy in `wheel 2` still says `a` and `wheel 3` is empty, so neither fits the changed file.
  assert.deepEqual(await placeOf('wheel.a.stl'), ['wheel 4', undefined]);
  // Only one of the two lies in `box`, so they get a new project together, named after the first.
  assert.deepEqual(await placeOf('box/parts/lid.stl', 'gear.stl'), ['lid', undefined]);
});

async function read(path: unknown): Promise<string[]> {
  const { path: shown, bytes } = await readGeneratedImage(path, folder);
  return [shown, String(bytes)];
}

test('generated images are read from their folder alone', async () => {
  const images = '.codex/generated_images';
  mkdirSync(at(`${images}/chat`), { recursive: true });
  writeFileSync(at('secret.png'), 'secret');
  writeFileSync(at(`${images}/chat/a.png`), 'a');
  writeFileSync(at(`${images}/b.PNG`), 'b');
  writeFileSync(at(`${images}/empty.png`), '');
  symlinkSync(at('secret.png'), at(`${images}/link.png`));
  symlinkSync(at('gear.stl'), at(`${images}/chat/link.png`));
  assert.deepEqual(await read(at(`${images}/chat/a.png`)), ['chat/a.png', 'a']);
  assert.deepEqual(await read(at(`${images}/b.PNG`)), ['b.PNG', 'b']);
  // The messages tell which check stopped each path. A relative path and one without an image
  // extension fail on their text alone, both links fail once resolved, and the empty file passes
  // as to its place but fails on its size.
  for (const [path, message] of [
    [`${images}/a.png`, /Invalid/],
    [at(`${images}/chat`), /Invalid/],
    [undefined, /Invalid/],
    [at('secret.png'), /outside/],
    [at(`${images}/../../secret.png`), /outside/],
    [at(`${images}/link.png`), /outside/],
    [at(`${images}/chat/link.png`), /outside/],
    [at(`${images}/empty.png`), /missing or exceeds/],
  ] as const) {
    await assert.rejects(read(path), message);
  }
});
