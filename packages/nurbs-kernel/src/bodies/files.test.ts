/*
 * Writes bodies and curves with a real kernel module, reads them back and compares geometry,
 * attributes and item data. The tests for a single body run once for text and once for binary.
 * Others cut files short, change a byte or pass foreign bytes, and expect an error that names the
 * cause.
 */
import assert from 'node:assert/strict';
import { test } from 'vitest';
import type { KernelNamespace } from '../contract.ts';
import { createKernelModule } from '../module.ts';

/**
 * One module serves all tests, so its files outlive them: a test writes the file it reads, and
 * "missing" must stay unwritten.
 */
const k = (await createKernelModule()) as unknown as KernelNamespace;

function createPaintedCone() {
  const cone = k.create_cone([1, 2, 3], 4, 1, 6);
  // Column by column, a quarter turn about z and a shift of 10 along x. One face then gets only a
  // colour and the other only a name, so absent attributes are compared too.
  k.transform_brep(cone, [0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 10, 0, 0, 1]);
  const [first, second] = k.brep_faces(cone);
  k.set_face_colors(cone, [first!], [[0.1, 0.2, 0.3]]);
  k.set_face_names(cone, [second!], ['lid']);
  return cone;
}

for (const ascii of [true, false]) {
  const form = ascii ? 'text' : 'binary';
  test(`a body comes back from a ${form} file with its place, colours and names`, () => {
    const cone = createPaintedCone();
    k.brep_write_to_file(cone, 'cone', ascii);
    const read = k.read_brep_from_file('cone');
    assert.deepEqual(k.face_attrs(read), k.face_attrs(cone));
    const [before, after] = [cone, read].map((body) => k.brep_measure(body, 1e-9));
    assert.ok(Math.abs(after!.volume / before!.volume - 1) < 1e-13);
    const box = k.brep_bounding_box(read, true);
    for (const [at, bound] of k.brep_bounding_box(cone, true).entries()) {
      assert.ok(Math.abs(bound - box[at]!) < 1e-12);
    }
  });

  test(`a ${form} file that was cut off is refused, and so is one with a changed byte`, () => {
    k.brep_write_to_file(createPaintedCone(), 'cone', ascii);
    const bytes = k.FS.readFile('cone');
    // Twenty bytes end inside the first block's JSON line, as the header takes 13; the last length
    // lacks just one byte of content.
    for (const length of [20, 200, bytes.length - 1]) {
      k.FS.writeFile('piece', bytes.subarray(0, length));
      assert.throws(
        () => k.read_brep_from_file('piece'),
        /^Error: SM_ERR_INVALID_INPUT: .*cut off/,
      );
    }
    // This byte belongs to the content, so the JSON still parses and the length still fits: only
    // the digest can tell.
    bytes[bytes.length - 10]! ^= 1;
    k.FS.writeFile('changed', bytes);
    assert.throws(() => k.read_brep_from_file('changed'), /damaged/);
  });
}

test('a part file keeps bodies and curves with what is known of them', () => {
  const cone = createPaintedCone();
  const arc = k.trimmed_curve(k.create_circle([0, 0, 0], 5), 1, 2);
  const items = [
    [cone, null, 'cone', [1, 0, 0], -1, [1, 2, 3, 4, 5, 6, 7, 8]],
    [null, arc, null, null, 0, null],
  ] as const;
  const [body, curve] = k.part_items(k.part_bytes(items, true));
  // The ids at the front are left out, as reading adds a new body.
  assert.deepEqual(body!.slice(1), items[0].slice(1));
  assert.deepEqual(k.face_attrs(body![0]!), k.face_attrs(cone));
  assert.deepEqual(k.curve_data(curve![1]!), k.curve_data(arc));
  assert.deepEqual(k.curve_parameter_range(curve![1]!), [1, 2]);
});

test('what another program wrote is refused with the way out', () => {
  k.FS.writeFile('other', 'ISO-10303-21;\nHEADER;\n');
  assert.throws(() => k.read_brep_from_file('other'), /STEP/);
  assert.throws(() => k.part_items(new Uint8Array(10)), /STEP/);
  assert.throws(() => k.read_brep_from_file('missing'), /no file "missing"/);
});
