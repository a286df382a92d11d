/*
 * Measures the total length of the edges drawn for the bracket model at several widths. A stroke
 * across a face would add length beyond what the growing edges explain, so the test compares sums
 * and needs no picture.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { readGltfDocument } from '@zorlen/gltf/extensions';
import { startKernel } from '@zorlen/module-vm/testing';
import { expect, test } from 'vitest';
import { jscad } from './index.ts';

const bracket = join(import.meta.dirname, '../../../../client/public/models/bracket.jscad.ts');

/** How long the lines of a picture are, in millimetres. */
async function lengthOfLines(glb: unknown): Promise<number> {
  const document = await readGltfDocument(glb as Uint8Array);
  const lines = document
    .getRoot()
    .listMeshes()
    .flatMap((mesh) => mesh.listPrimitives())
    .filter((primitive) => primitive.getMode() === 1);
  return lines.reduce((sum, primitive) => {
    const places = primitive.getAttribute('POSITION')!;
    // Two entries in a row make one segment. Without indices the vertices pair up in their own
    // order: 0 with 1, 2 with 3.
    const ends =
      primitive.getIndices()?.getArray() ??
      Array.from({ length: places.getCount() }, (_, at) => at);
    const at = (index: number) => places.getElement(ends[index]!, []);
    for (let end = 0; end < ends.length; end += 2) {
      const [from, to] = [at(end), at(end + 1)];
      // Positions in glTF are in metres, hence the factor of 1000.
      sum += 1000 * Math.hypot(...from.map((value, axis) => value - to[axis]!));
    }
    return sum;
  }, 0);
}

test('no strokes lie across the first page’s bracket, however wide it is', async () => {
  const { describe, evaluate, render } = await startKernel(jscad(), {
    'a.jscad.ts': readFileSync(bracket, 'utf8'),
  });
  const described = await describe('a.jscad.ts');
  // The other parameters keep their defaults, so width alone changes between the measurements.
  const defaults = described.success ? (described.data.parameters.defaults as object) : {};
  const lengthAt = async (width: number) => {
    const handle = await evaluate('a.jscad.ts', { ...defaults, width });
    return lengthOfLines((await render(handle, { content: { includeEdges: true } })).content);
  };
  const narrowest = await lengthAt(30);
  // At a width of 44 the lines have to be 6 × 14 = 84 mm longer than at 30. The precision of -1
  // allows a difference of less than 5 mm.
  for (const width of [44, 52, 64, 92]) {
    // Six edges grow with it: four of the plates, and two where they meet.
    expect(await lengthAt(width)).toBeCloseTo(narrowest + 6 * (width - 30), -1);
  }
});
