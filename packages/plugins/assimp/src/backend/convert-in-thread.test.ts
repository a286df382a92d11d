/*
 * Runs real conversions through the desktop backend to check what crosses the thread's border:
 * questions for other files, error codes and abort reasons.
 */
import { expect, test } from 'vitest';
import { binaryStl, boundsOf } from '../fixtures/models.ts';
import { desktopAssimpBackend as backend } from './desktop.ts';

const asGlb = { to: 'glb', postProcess: ['joinVertices', 'generateNormals', 'embedTextures'] };

test('a model is converted in a thread, which asks for what it refers to', async () => {
  const asked: string[] = [];
  const resolve = async (name: string) => {
    asked.push(name);
    // The same text answers both questions. As the material file it names red.png, which causes
    // the second one.
    return new TextEncoder().encode('newmtl red\nKd 1 0 0\nmap_Kd red.png');
  };
  const bytes = new TextEncoder().encode(
    'mtllib a.mtl\nusemtl red\nv 0 0 0\nv 9 0 0\nv 0 9 0\nf 1 2 3',
  );
  const { files } = await backend.convert([{ name: 'a.obj', bytes }], { ...asGlb, resolve });
  expect(asked).toEqual(['a.mtl', 'red.png']);
  expect(files.map(({ name }) => name)).toEqual(['a.glb']);
  expect(await boundsOf(files[0]!.bytes)).toEqual([0, 0, 0, 9, 9, 0]);
});

test('a failure has a code, an abort its own reason, and the next model opens', async () => {
  const file = { name: 'a.stl', bytes: binaryStl() };
  // A binary STL has 84 bytes before its first triangle of 50 bytes, so 100 bytes hold no whole
  // triangle.
  const cut = { ...file, bytes: file.bytes.subarray(0, 100) };
  await expect(backend.convert([cut], asGlb)).rejects.toMatchObject({
    name: 'AssimpError',
    code: 'CONVERSION_FAILED',
    message: 'a.stl is cut off: only 0 of its 4 triangles are there',
  });
  const controller = new AbortController();
  const converting = backend.convert([file], { ...asGlb, signal: controller.signal });
  controller.abort(new Error('Nobody waits'));
  await expect(converting).rejects.toThrow('Nobody waits');
  // An aborted conversion must not keep the backend from starting another.
  expect((await backend.convert([file], asGlb)).files).toHaveLength(1);
});
