/*
 * Checks that the slicer's advice is of use to the person who reads it. The first test takes the
 * command out of a refusal, runs it as a model of its own and expects the result to print. The
 * second exports a two-coloured OpenSCAD model and reads the warning about its lost colours.
 */
import { assert, expect, test } from 'vitest';
import { startDesktopRuntime } from '../../../desktop-runtime/src/fixtures/start-desktop-runtime.ts';
import { prism } from './fixtures/solids.ts';
import { writeBinaryStl } from './mesh/binary-stl.ts';
import { transcodeToProgram } from './transcode.ts';

test('an STL that stands on its tip is printed once it was turned as the refusal says', async () => {
  const wedge = prism(
    [
      [0, 0],
      [20, 0],
      [10, 20],
    ],
    [0, 20],
  );
  // Its edge is below: y becomes a height that points downwards.
  const positions = wedge.positions.map((_, index) => {
    // The start of the corner that this number belongs to: index 7 gives 6. Turning (x, y, z) into
    // (x, z, -y) is a rotation, not a mirroring, so the triangles still face outwards; the tip at
    // y = 20 comes to height -20.
    const [x = 0, y = 0, z = 0] = wedge.positions.subarray(index - (index % 3));
    return [x, z, -y][index % 3]!;
  });
  const client = await startDesktopRuntime({
    'part.stl': writeBinaryStl({ ...wedge, positions }),
  });
  const refused = await client.open({ source: { path: 'part.stl' } }).export('gcode.3mf');
  assert(!refused.success);
  const { message } = refused.issues[0]!;
  // Takes the whole statement up to its semicolon, since it becomes the only content of
  // "turned.scad" and has to load the STL by itself.
  const call = /`(rotate.*?;)`/.exec(message)?.[1];
  assert(call !== undefined, message);

  const turned = await startDesktopRuntime({
    'part.stl': writeBinaryStl({ ...wedge, positions }),
    'turned.scad': call,
  });
  const printed = await turned.open({ source: { path: 'turned.scad' } }).export('gcode.3mf');
  // The empty list matters: the turned model may not even cause a warning.
  expect(printed).toMatchObject({ success: true, issues: [] });
});

test('colours that OpenSCAD has joined are told as what they are', async () => {
  // The red cube starts at z = 2 inside the blue one, which ends at 3, so the two overlap and are
  // joined.
  const client = await startDesktopRuntime({
    'tag.scad': 'color("blue") cube([9, 9, 3]); color("red") translate([2, 2, 2]) cube(4);',
  });
  const exported = await client.open({ source: { path: 'tag.scad' } }).export('glb');
  assert(exported.success);
  const result = await transcodeToProgram(
    { from: 'glb', to: 'gcode.3mf', files: exported.files, options: { engine: 'bambu-studio' } },
    { signal: new AbortController().signal },
    { sliceWithBambuStudio: async () => new Uint8Array(3) },
  );
  assert.match(
    result.issues[0]!.message,
    /^OpenSCAD joins parts that touch, so the model's 2 colours .* print as one.*\. From a replicad/,
  );
});
