// Makes the footprints and the part models of this folder from KiCad's own libraries. On Debian, with room for 6 GB:
//   apt-get download kicad-footprints kicad-packages3d
//   for package in kicad-*.deb; do dpkg-deb --extract $package /tmp/kicad; done
//   npx node packages/plugins/tscircuit/kicad/make-pack.ts /tmp/kicad/usr/share/kicad
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { TRIANGLES, writeGlb, type GlbScenePrimitive } from '@zorlen/gltf';
import { kicadCatalog } from '../src/parts/kicad-catalog.ts';
import { convertFootprint, modelOf } from './convert-footprint.ts';
import { parseExpressions } from './expressions.ts';

const source = process.argv[2];
if (source === undefined) throw new Error('Name the folder that has "footprints" and "3dmodels".');

interface Step {
  readonly success: boolean;
  readonly meshes: readonly {
    readonly color?: readonly number[];
    readonly brep_faces: readonly {
      first: number;
      last: number;
      color: readonly number[] | null;
    }[];
    readonly attributes: { readonly position: { readonly array: readonly number[] } };
    readonly index: { readonly array: readonly number[] };
  }[];
}
const require = createRequire(new URL('../libraries/package.json', import.meta.url));
const occt = (await require('occt-import-js')()) as {
  ReadStepFile(bytes: Uint8Array, options: object): Step;
};
/** How finely parts are meshed: enough for one that is seen whole. */
const meshing = {
  linearUnit: 'millimeter',
  linearDeflectionType: 'absolute_value',
  linearDeflection: 0.05,
  angularDeflection: 0.6,
};

/** KiCad draws electrolytic capacitors as high as they are wide. Usual ones have these millimetres more. */
const missingHeights = new Map([
  ['Capacitor_THT/CP_Radial_D5.0mm_P2.00mm', 6],
  ['Capacitor_THT/CP_Radial_D8.0mm_P3.50mm', 4],
]);

for (const { name, footprint, model } of kicadCatalog) {
  const [library, file] = name.split('/') as [string, string];
  // KiCad writes "1,5" where the compiler's names have "1_5".
  const path = `footprints/${library}.pretty/${file.replace('-1_5-', '-1,5-')}.kicad_mod`;
  const [expression] = parseExpressions(readFileSync(join(source, path), 'utf8'));
  write(footprint, JSON.stringify(convertFootprint(expression!)));
  if (!model) continue;
  const { path: modelPath, offset } = modelOf(expression!);
  const step = occt.ReadStepFile(readFileSync(join(source, '3dmodels', modelPath)), meshing);
  write(model, writeModel(step, offset, missingHeights.get(name) ?? 0));
}

function write(place: URL, content: string | Uint8Array): void {
  const path = fileURLToPath(place);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
}

/** One primitive for each colour, with corners that all its triangles share: the board's converter adds the normals. */
function writeModel(
  { success, meshes }: Step,
  offset: readonly number[],
  missingHeight: number,
): Uint8Array {
  if (!success) throw new Error("A part's model can't be read.");
  const colors = new Map<string, Corners>();
  for (const mesh of meshes) {
    const places = mesh.attributes.position.array;
    for (const { first, last, color } of mesh.brep_faces) {
      const key = JSON.stringify(color ?? mesh.color ?? [0.7, 0.7, 0.7]);
      const corners = colors.getOrInsertComputed(key, () => ({ ids: new Map(), indices: [] }));
      for (const index of mesh.index.array.slice(first * 3, (last + 1) * 3)) {
        const place = [0, 1, 2].map((axis) => places[index * 3 + axis]! + offset[axis]!);
        if (place[2]! > 2.5) place[2]! += missingHeight; // the top of a can
        const id = place.map((value) => value.toFixed(3)).join();
        corners.indices.push(corners.ids.getOrInsertComputed(id, () => corners.ids.size));
      }
    }
  }
  const primitives = Array.from(colors, ([color, corners]) => toPrimitive(color, corners));
  return writeGlb({ nodes: [{ name: 'part', primitives }] });
}

interface Corners {
  /** The number of each corner, by the text of its place. */
  readonly ids: Map<string, number>;
  readonly indices: number[];
}

function toPrimitive(color: string, { ids, indices }: Corners): GlbScenePrimitive {
  const positions = new Float32Array(
    Array.from(ids.keys(), (id) => id.split(',').map(Number)).flat(),
  );
  return {
    mode: TRIANGLES,
    positions,
    indices: ids.size < 2 ** 16 ? new Uint16Array(indices) : new Uint32Array(indices),
    // The colour stays in sRGB: the board's converter takes it so.
    material: { pbrMetallicRoughness: { baseColorFactor: [...JSON.parse(color), 1] } },
  };
}
