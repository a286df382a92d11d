/*
 * Runs the import helpers on small projects held in memory, so no test touches a disk. The
 * inventory tests write files, build an inventory from one entry path, and compare the paths it
 * resolved, the ones it could not, and what its resolver answers. The others feed URIs or text
 * straight to the reference functions, or drive a small loader subclass through initialize and
 * load.
 */
import { MemoryFileSystem } from '@zorlen/runtime/memory-file-system';
import { expect, test } from 'vitest';
import { createImportFileInventory } from './file-inventory.ts';
import { extractReferencedGltfUris, resolveGltfUri } from './gltf-references.ts';
import { ImportLoader } from './import-loader.ts';

async function projectOf(files: Readonly<Record<string, string>>): Promise<MemoryFileSystem> {
  const project = new MemoryFileSystem();
  for (const [path, text] of Object.entries(files)) await project.writeFile(path, text);
  return project;
}

/**
 * The extra images are a data URI, a record without a URI and a number, none of which may turn up
 * among the resolved or unresolved paths.
 */
const gltfOf = (...uris: string[]) =>
  JSON.stringify({ buffers: uris.map((uri) => ({ uri })), images: [{ uri: 'data:,x' }, {}, 1] });
const textOf = (bytes: Uint8Array) => new TextDecoder().decode(bytes);

test('an inventory has the files beside a glTF, and those that it refers to', async () => {
  const project = await projectOf({
    'parts/lamp.gltf': gltfOf('skins/old%20oak.png', '/base.bin', '../lost.bin', '../lost.bin'),
    'parts/notes.txt': 'notes',
    'parts/skins/old oak.png': 'oak',
    'parts/skins/unused.png': 'unused',
    'base.bin': 'base',
  });
  // The entry is given with "./" but is listed without it, and "../lost.bin", referred to twice,
  // is reported once. The unused picture stays out because it lies in a subfolder and nothing
  // names it.
  const inventory = await createImportFileInventory(project, './parts/lamp.gltf');
  const { entryBytes, resolved, unresolved, resolver } = inventory;
  expect(textOf(entryBytes)).toContain('old%20oak');
  expect(resolved).toEqual([
    'base.bin',
    'parts/lamp.gltf',
    'parts/notes.txt',
    'parts/skins/old oak.png',
  ]);
  expect(unresolved).toEqual(['lost.bin']);
  // Handing over exists bare means that it has to work without its object as this.
  expect(['notes.txt', 'skins/old%20oak.png', '/base.bin'].map(resolver.exists)).toEqual([
    true,
    true,
    true,
  ]);
  expect(textOf(resolver.readFile('skins/old%20oak.png'))).toBe('oak');
  // The resolver goes by the reference as the glTF writes it, so the decoded name finds nothing
  // although a file has it.
  expect(() => resolver.readFile('skins/old oak.png')).toThrow('File not found: skins/old oak.png');
});

test('a very large neighbour is read only when the model refers to it', async () => {
  const project = await projectOf({ 'a.gltf': gltfOf('video.mp4'), 'b.stl': '', 'video.mp4': '' });
  const withSizes = {
    readdir: (path: string) => project.readdir(path),
    readFile: async (path: string) => project.readFile(path),
    // Only the reported size is huge, 8 GiB for an empty file, so the test costs no memory.
    stat: async (path: string) => ({
      ...(await project.stat(path)),
      size: path === 'video.mp4' ? 8 * 1024 ** 3 : 1,
    }),
  };
  const resolvedOf = async (entry: string) =>
    (await createImportFileInventory(withSizes as never, entry)).resolved;
  expect(await resolvedOf('b.stl')).toEqual(['a.gltf', 'b.stl']);
  expect(await resolvedOf('a.gltf')).toEqual(['a.gltf', 'b.stl', 'video.mp4']);
});

test.for([
  ['wood.png', 'parts/wood.png'],
  ['../100%25.png', '100%.png'],
  ['/wood.png', 'wood.png'],
  ['../../wood.png', /leaves its root/],
  [
    'https://example.org/wood.png',
    'Unsupported glTF filesystem URI: "https://example.org/wood.png"',
  ],
  ['c:wood.png', /Unsupported/],
  ['//server/wood.png', /Unsupported/],
  ['..\\wood.png', /Unsupported/],
  ['wood.png?size=2', /Unsupported/],
  ['wood%2', 'Malformed glTF filesystem URI: "wood%2"'],
] as const)('a glTF in "parts" means by "%s" the file %s', ([uri, expected]) => {
  const resolve = () => resolveGltfUri(uri, 'parts/lamp.gltf');
  // A string with "URI" in it is an error message, not a path.
  const isPath = typeof expected === 'string' && !expected.includes('URI');
  if (isPath) expect(resolve()).toBe(expected);
  else expect(resolve).toThrow(expected);
});

test('text that is no glTF refers to nothing', () => {
  for (const text of ['', '{', '[]', 'null', '{"buffers":{"uri":"a"}}', '{"images":[null]}']) {
    expect(extractReferencedGltfUris(text)).toEqual([]);
  }
});

test('a loader parses the file of its format and maps it to a GLB', async () => {
  class LengthLoader extends ImportLoader<
    number,
    { readonly format: string; readonly unit: number }
  > {
    protected parse: ImportLoader<number, never>['parse'] = (files) =>
      this.findPrimaryFile(files).bytes.length;
    protected mapToGlb(length: number, { unit }: { readonly unit: number }) {
      return new Uint8Array([length * unit]);
    }
  }
  const loader = new LengthLoader();
  expect(loader.initialize({ format: 'abc', unit: 2 })).toBe(loader);
  const files = [
    { name: 'abc', bytes: new Uint8Array(1) },
    { name: 'part.ABC', bytes: new Uint8Array(3) },
  ];
  // The file "abc" comes first but has no dot before the format, so "part.ABC" is chosen whatever
  // its case: 3 bytes times unit 2 gives 6.
  expect(await loader.load(files)).toEqual(new Uint8Array([6]));
  await expect(loader.load(files.slice(0, 1))).rejects.toThrow('No .ABC file found in file set');
});
