/*
 * Loads small models into `ShownModel` and checks what it tells of them: parts, bounds, colours,
 * materials, and what it asks the network for. The models are written in the test itself, nearly
 * all by `writeGlb`, with positions in metres. Nothing is drawn, so no graphics card is needed,
 * but the loader wants a `ProgressEvent`, which each test stubs and takes away again when it ends.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import {
  cadMaterialDefaults,
  createSurfaceMaterial,
  exactBoundsExtras,
  TRIANGLES,
  writeGlb,
  type GlbScenePrimitive,
  type LinearColor,
} from '@zorlen/gltf';
import { Color, Matrix4, Plane, Vector3, type MeshStandardMaterial } from 'three';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ShownModel } from './shown-model.ts';

test('the window asks nobody for what a model has elsewhere', async () => {
  const asked: (string | undefined)[] = [];
  // Any request gets 36 bytes, just what three points of three 4-byte floats need. A model that
  // did ask would therefore load, and the test would notice.
  const server = createServer(({ url }, response) => {
    asked.push(url);
    response.end(new Uint8Array(36));
  });
  // Port 0 lets the system choose a free one, which can be read only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  vi.stubGlobal('ProgressEvent', Event); // browsers have it, and the loader tells its progress
  onTestFinished(() => void vi.unstubAllGlobals());
  const elsewhere = `http://127.0.0.1:${(server.address() as AddressInfo).port}/?secret`;
  const load = (uri: string) => {
    const gltf = {
      asset: { version: '2.0' },
      scene: 0,
      scenes: [{ nodes: [0] }],
      nodes: [{ mesh: 0 }],
      meshes: [{ primitives: [{ attributes: { POSITION: 0 } }] }],
      accessors: [{ bufferView: 0, componentType: 5126, count: 3, type: 'VEC3' }],
      bufferViews: [{ buffer: 0, byteLength: 36 }],
      buffers: [{ byteLength: 36, uri }],
    };
    return ShownModel.load(new TextEncoder().encode(JSON.stringify(gltf)));
  };
  // The same model with its bytes inside must load, or the refusal below would prove nothing. Its
  // triangle has no extent, but `isEmpty` counts shapes, not sizes.
  const { isEmpty } = await load(`data:;base64,${Buffer.alloc(36).toString('base64')}`);
  expect(isEmpty).toBe(false);
  // The loader gets the empty `data:,` in place of this address, and can't read three points from
  // no bytes.
  await expect(load(elsewhere)).rejects.toThrow();
  expect(asked).toEqual([]);
});

test('a round part is as large as its kernel says, not as its triangles', async () => {
  vi.stubGlobal('ProgressEvent', Event);
  onTestFinished(() => void vi.unstubAllGlobals());
  const positions = Float32Array.of(0, 0, 0, 0.04, 0, 0, 0, 0.03, 0);
  // These are millimetres with z upwards, while the triangle measures only 40 × 30 mm. If the
  // triangle were measured, the 90 could not come out.
  const extras = exactBoundsExtras({ min: [-45, -20, 0], max: [45, 20, 30] }, {});
  const flange = { mode: TRIANGLES, positions, material: {}, extras } as const;
  const { bounds } = await ShownModel.load(
    writeGlb({ nodes: [{ name: 'Flange', primitives: [flange] }] }),
  );
  const millimetres = bounds.getSize(new Vector3()).multiplyScalar(1000).toArray();
  // Rounded, because neither the floats nor the quarter turn that puts z upwards are exact.
  expect(millimetres.map((length) => Number(length.toFixed(3)))).toEqual([90, 40, 30]);
});

test('what a model marks for looking at is drawn beside it, and is no part of it', async () => {
  vi.stubGlobal('ProgressEvent', Event);
  onTestFinished(() => void vi.unstubAllGlobals());
  const triangleOf = (size: number) =>
    ({
      mode: TRIANGLES,
      positions: Float32Array.of(0, 0, 0, size, 0, 0, 0, size, 0),
      material: {},
    }) as const;
  const nodes = [1, 5].map((size) => ({ name: `${size}`, primitives: [triangleOf(size)] }));
  // `asideRoots` names nodes by their place, so 1 is the triangle of size 5.
  const model = await ShownModel.load(writeGlb({ nodes, asideRoots: [1] }));
  expect(model.parts.map(({ name }) => name)).toEqual(['1']);
  // The marked triangle is drawn from a group of its own, which `drawnSurfaces` does not walk
  // through.
  expect(model.drawnSurfaces).toHaveLength(1);
  expect(model.bounds.max.x).toBe(1);
  expect(model.surroundings.max.x).toBe(5);
});

test('a group without shapes is none that can be hidden', async () => {
  vi.stubGlobal('ProgressEvent', Event);
  onTestFinished(() => void vi.unstubAllGlobals());
  const positions = Float32Array.of(0, 0, 0, 1, 0, 0, 0, 1, 0);
  const primitives = [{ mode: TRIANGLES, positions, material: {} }] as const;
  // Children are places in this list: the lid holds the plate and the hole, and the hole holds the
  // thread.
  const nodes = [
    { name: 'lid', primitives: [], children: [1, 2] },
    { name: 'plate', primitives },
    { name: 'hole', primitives: [], children: [3] },
    { name: 'thread', primitives: [] },
  ];
  const model = await ShownModel.load(writeGlb({ nodes }));
  // The lid has no shape itself but counts, since shapes are looked for at any depth. Under the
  // hole there is none.
  expect(model.filledParts.map(({ name }) => name)).toEqual(['lid', 'plate']);
  // It may have had a shape when the person hid it.
  model.hide(new Set(model.parts.slice(1).map(({ id }) => id)));
  // The plate, hole and thread were all made invisible, but only what has a shape is listed. The
  // lid stays visible, so the plate is named by itself.
  expect(model.hiddenParts.map(({ name }) => name)).toEqual(['plate']);
});

test('a part that is turned is as large as it lies there, not as a box around its box', async () => {
  vi.stubGlobal('ProgressEvent', Event);
  onTestFinished(() => void vi.unstubAllGlobals());
  // One angle for each degree. Each makes a triangle from the centre to two neighbouring points of
  // the rim, 10 mm away, and `% 360` joins the last to the first.
  const disc = Array.from({ length: 360 }, (_, degrees) => (degrees * Math.PI) / 180);
  const positions = Float32Array.from(
    disc
      .flatMap((angle, index) => [
        [0, 0, 0],
        [0.01 * Math.cos(angle), 0.01 * Math.sin(angle), 0],
        [0.01 * Math.cos(disc[(index + 1) % 360]!), 0.01 * Math.sin(disc[(index + 1) % 360]!), 0],
      ])
      .flat(),
  );
  const primitive = { mode: TRIANGLES, positions, material: {} } as const;
  const model = await ShownModel.load(
    writeGlb({ nodes: [{ name: 'Disc', primitives: [primitive] }] }),
  );
  const [part] = model.parts;
  // Turned by 45°, the disc's box of 20 mm would need one of 20 × √2 ≈ 28.3 mm around it. Measured
  // by its points, the disc stays 20 mm wide.
  model.pose(new Map([[part!.id, new Matrix4().makeRotationZ(Math.PI / 4)]]));
  const millimetres = model.boundsOf(part!).getSize(new Vector3()).multiplyScalar(1000);
  expect(millimetres.x).toBeCloseTo(20, 2);
});

test('surfaces without a colour are darker than the ground, and others keep theirs', async () => {
  vi.stubGlobal('ProgressEvent', Event);
  onTestFinished(() => void vi.unstubAllGlobals());
  const positions = Float32Array.of(0, 0, 0, 0.04, 0, 0, 0, 0.03, 0);
  const surface = (color?: LinearColor, colors?: Float32Array): GlbScenePrimitive => ({
    mode: TRIANGLES,
    positions,
    material: createSurfaceMaterial({ color, isClosed: true }),
    ...(colors && { colors }),
  });
  const [plain] = cadMaterialDefaults.baseColorFactor;
  // One corner is the plain grey, one is red, and one has the grey in red and blue only. The last
  // must stay, as a corner is plain only if all three channels are.
  const corners = Float32Array.of(plain, plain, plain, 1, 0, 0, plain, 0, plain);
  const primitives = [surface(), surface([1, 0, 0, 1]), surface([1, 1, 1, 1], corners)];
  const { drawnSurfaces } = await ShownModel.load(writeGlb({ nodes: [{ name: 'A', primitives }] }));
  const colors = drawnSurfaces.map(({ material }) => (material as MeshStandardMaterial).color);
  // The third surface has its colours at the corners, so its material stays white and only the
  // corners change.
  expect(colors.map((color) => color.getHexString())).toEqual(['949aa1', 'ff0000', 'ffffff']);
  const ofCorners = drawnSurfaces[2]!.geometry.getAttribute('color');
  const shown = [0, 1, 2].map((at) => new Color().fromBufferAttribute(ofCorners, at));
  expect(shown.map((color) => color.getHexString())).toEqual(['949aa1', 'ff0000', 'da00da']);
});

test('in one clay, shapes without normals have a shader of their own, and each model its own cuts', async () => {
  vi.stubGlobal('ProgressEvent', Event);
  onTestFinished(() => void vi.unstubAllGlobals());
  const bare = {
    mode: TRIANGLES,
    positions: Float32Array.of(0, 0, 0, 1, 0, 0, 0, 1, 0),
    material: {},
  } as const;
  const smooth = { ...bare, normals: Float32Array.of(0, 0, 1, 0, 0, 1, 0, 0, 1) };
  const load = async () => {
    const glb = writeGlb({ nodes: [{ name: 'A', primitives: [bare, smooth, bare] }] });
    const model = await ShownModel.load(glb);
    model.display({ surfaces: true, lines: true, matcap: true });
    return model;
  };
  const [cut, whole] = await Promise.all([load(), load()]);
  const materials = cut.drawnSurfaces.map(({ material }) => material as MeshStandardMaterial);
  // Each number is the place where a material first occurs: the first and third shape share one
  // clay, and the one with normals has another.
  expect(materials.map((one) => materials.indexOf(one))).toEqual([0, 1, 0]);
  cut.cut([[new Plane()]]);
  // This has to come second. If both models shared their clays, it would replace the planes that
  // `cut` has just been given.
  whole.cut([]);
  expect(materials.every(({ clippingPlanes }) => clippingPlanes)).toBe(true);
});
