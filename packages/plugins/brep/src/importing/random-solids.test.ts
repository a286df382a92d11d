/*
 * Checks that solids survive being written to a file and read again, by the number of their parts
 * and by their volume. Shapes made in the tests go out as STEP and as BREP, and the volume of the
 * meshes that come back is held against what the kernel computes for the shape. IGES files are
 * read from fixtures instead, against volumes given in the table. All tests share one kernel and
 * the compiled builds, which have to be ready before the first test runs.
 */
import { readFileSync } from 'node:fs';
import { trialSeeds } from '@zorlen/core/testing';
import {
  builtInOcctBuild,
  combineSolids,
  exploreShapes,
  initOcct,
  writeStep,
  type OpenCascadeInstance,
  type TopoDS_Shape,
} from '@zorlen/opencascade';
import { compileWasmStreaming } from '@zorlen/runtime/kernel-services';
import { beforeAll, expect, test } from 'vitest';
import type { BrepFormat } from '../formats.ts';
import { meshSettingsOf } from '../mesh-settings.ts';
import { makeRandomSolid } from './fixtures/random-solids.ts';
import type { FormatReader } from './format-reader.ts';
import type { ReadModel } from './load-occt-backend.ts';
import { readBrep } from './read-brep.ts';
import { readIges } from './read-iges.ts';
import { readStep } from './read-step.ts';
import { readerUrlOf } from './reader-url.ts';

const ignore = () => undefined;
let oc: OpenCascadeInstance;
const builds = new Map<BrepFormat, WebAssembly.Module>();

// Compiled once here, since each reading starts a kernel again and there are hundreds of them.
beforeAll(async () => {
  for (const format of ['step', 'brep', 'iges'] as const) {
    builds.set(format, await compileWasmStreaming(readerUrlOf(format)));
  }
  const build = builtInOcctBuild('single');
  const compiledModule = builds.get('step');
  oc = await initOcct({ ...build, compiledModule, onOutput: ignore, onError: ignore });
});

/**
 * `satisfies` keeps the exact keys, so `outAndBack` accepts just these two formats.
 */
const readers = { step: readStep, brep: readBrep } satisfies Partial<
  Record<BrepFormat, FormatReader>
>;

/** What a person would see of a solid that went out into a file, and came back. */
async function outAndBack(format: keyof typeof readers, shape: TopoDS_Shape) {
  const bytes =
    format === 'step'
      ? writeStep([{ name: 'solid', shape }], { openCascade: oc })
      : new TextEncoder().encode(oc.BRepToolsWrapper.Write(shape));
  const mesh = meshSettingsOf('high', 'export');
  const result = await readers[format](bytes, { mesh, compiled: builds.get(format) });
  return measure(result!.model);
}

/**
 * Adds up the signed volumes of the tetrahedra between the origin and each triangle. What lies
 * outside the solid cancels out, but only if the surface is closed and its triangles all turn the
 * same way, so a lost or reversed face shows up in the sum. Placements are left aside: moving or
 * turning a part doesn't change its volume.
 */
function measure({ meshes }: ReadModel) {
  let volume = 0;
  for (const { attributes, index } of meshes) {
    const { array: places } = attributes.position;
    const corner = (at: number) => {
      // `at` counts index entries, and the entry there counts vertices of three numbers: vertex 4
      // begins at 12.
      const first = index.array[at]! * 3;
      return [places[first]!, places[first + 1]!, places[first + 2]!] as const;
    };
    for (let at = 0; at < index.array.length; at += 3) {
      const [[a, b, c], [d, e, f], [g, h, i]] = [corner(at), corner(at + 1), corner(at + 2)];
      // The corners (1,0,0), (0,1,0) and (0,0,1) give 1/6; with two of them swapped they give
      // -1/6.
      volume += (a * (e * i - f * h) - b * (d * i - f * g) + c * (d * h - e * g)) / 6;
    }
  }
  return { parts: meshes.length, volume };
}

function exactMeasuresOf(shape: TopoDS_Shape) {
  const properties = new oc.GProp_GProps();
  oc.BRepGProp.VolumeProperties(shape, properties, false, false, false);
  const parts = exploreShapes(oc, shape, 'TopAbs_SOLID').reduce((count) => count + 1, 0);
  // The mass equals the volume, since the density is one.
  return { parts, volume: properties.Mass() };
}

async function expectSame(shape: TopoDS_Shape) {
  const { parts, volume } = exactMeasuresOf(shape);
  for (const format of ['step', 'brep'] as const) {
    const found = await outAndBack(format, shape);
    // Comparing the ratio makes the tolerance independent of size: it may be off by less than
    // 0.005, so 1000 mm³ may come back as 996. The format is in the list so that a failure tells
    // which one it was.
    expect([format, found.parts, found.volume / volume]).toEqual([
      format,
      parts,
      expect.closeTo(1, 2),
    ]);
  }
}

const ball = (radius: number, ...middle: [number, number, number]) =>
  new oc.BRepPrimAPI_MakeSphere(new oc.gp_Pnt(...middle), radius).Shape();

/**
 * Cylinders made on this axis start at the origin and run along +y only. The rod of length 20 thus
 * leaves the ball of radius 8 on one side, and the cylinder of radius 9 takes away just the half
 * where y is positive.
 */
const sideways = (): InstanceType<typeof oc.gp_Ax2> =>
  new oc.gp_Ax2(new oc.gp_Pnt(0, 0, 0), new oc.gp_Dir(0, 1, 0));

// The tools are functions because this table is built before `beforeAll` has set `oc`.
test.each<[string, 'fuse' | 'cut', () => TopoDS_Shape]>([
  ['with a rod', 'fuse', () => new oc.BRepPrimAPI_MakeCylinder(sideways(), 3, 20).Shape()],
  ['with a dimple', 'cut', () => ball(3, 0, 8, 0)],
  ['cut in half', 'cut', () => new oc.BRepPrimAPI_MakeCylinder(sideways(), 9, 9).Shape()],
  ['without an eighth', 'cut', () => new oc.BRepPrimAPI_MakeBox(sideways(), 9, 9, 9).Shape()],
])('a ball %s comes back whole from its own files', async (_name, kind, makeTool) => {
  await expectSame(
    combineSolids(oc, kind, ball(8, 0, 0, 0), [makeTool()], { simplify: true }).shape,
  );
});

// 9 has a cavity within a ball that is cut.
test.each(trialSeeds(9, 128))(
  'random solid %i comes back whole from its own files',
  async (seed) => {
    await expectSame(makeRandomSolid(oc, seed));
  },
);

test.each([
  ['notched-ring.igs', 1696],
  ['elliptic-ring.igs', 7106],
])('%s of another program has its %i mm³', async (name, volume) => {
  const place = `../../../../kestrelio/src/exchange/iges/fixtures/${name}`;
  const bytes = new Uint8Array(readFileSync(new URL(place, import.meta.url)));
  const mesh = meshSettingsOf('high', 'export');
  const result = await readIges(bytes, { mesh, compiled: builds.get('iges') });
  // Joining the faces must leave no gap or reversed face, or the sum would miss the given volume.
  expect(measure(result!.model).volume / volume).toBeCloseTo(1, 2);
});
