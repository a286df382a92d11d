/*
 * Runs small scripts through a desktop runtime and judges them by what comes back: the kernel that
 * built each one, the width of drawn letters, and the height of models that import a file. Each
 * test hands startDesktopRuntime a map of paths to contents, opens documents by path, and reads
 * either the evaluation or the JSON of an exported GLB. Scripts of one test share a client, so
 * what one leaves behind could show in the next.
 */
import { readFileSync } from 'node:fs';
import { readGlbJson } from '@zorlen/gltf';
import { expect, test } from 'vitest';
import { startDesktopRuntime } from './fixtures/start-desktop-runtime.ts';

/** Scripts with the names and in the forms that their libraries publish them in. */
const scripts: readonly (readonly [name: string, kernel: string, source: string])[] = [
  [
    'hinge.js',
    'replicad',
    `const { drawRoundedRectangle } = replicad;
    const main = () => drawRoundedRectangle(10, 20, 2).sketchOnPlane().extrude(3);`,
  ],
  [
    'birdhouse.js',
    'replicad',
    `const defaultParams = { height: 8 };
    function main({ draw, sketchCircle }, { height }) { return sketchCircle(4).extrude(height); }`,
  ],
  [
    'bottle.js',
    'replicad',
    `import { makeCylinder } from 'replicad';
    export default () => makeCylinder(4, 9);`,
  ],
  [
    'sign.js',
    'replicad',
    `const main = ({ drawText }) => drawText('Qiv').sketchOnPlane().extrude(2);`,
  ],
  [
    'gear.js',
    'jscad',
    `const { primitives } = require('@jscad/modeling') // replicad has import('manifold-3d')
    const main = ({ drawer }) => primitives.cube({ size: 3 });
    module.exports = { main };`,
  ],
  [
    'gear.ts',
    'jscad',
    `import { cube } from '@jscad/modeling/primitives';
    export const main = (): unknown => cube({ size: 3 });`,
  ],
  [
    'editor.jscad',
    'jscad',
    `const { cube } = require('@jscad/modeling/src/primitives');
    const { subtract } = require("@jscad/modeling").booleans;
    const main = () => subtract(cube({ size: 3 }), cube({ size: 2, center: [2, 0, 0] }));
    module.exports = { main };`,
  ],
  [
    'solid.mjs',
    'jscad',
    `import jscad from '@jscad/modeling';
    export const main = () => jscad.primitives.cube();`,
  ],
  [
    'moon.mjs',
    'manifold',
    `import { Manifold } from 'manifold-3d/manifoldCAD';
    export default Manifold.sphere(5);`,
  ],
  [
    'involute.ts',
    'manifold',
    `import { Manifold, type Vec2 } from 'manifold-3d/manifoldCAD';
    const size: Vec2 = [3, 4];
    export default () => Manifold.cube([...size, 5]);`,
  ],
  [
    'spring.ts',
    'smlib',
    `import { Box } from 'kestrelio';
    export const main = () => Box(1, 2, 3);`,
  ],
  [
    'main.ts',
    'jscad',
    `import { part } from './parts/part';
    export const main = () => part();`,
  ],
  [
    'board.tsx',
    'tscircuit',
    `export default () => <board width="8mm" height="5mm"><led name="D1" footprint="0402" /></board>;`,
  ],
];

/** What the scripts import of their own. */
const helpers = {
  'parts/part.ts': `import { cube } from '@jscad/modeling/primitives';
    export const part = () => cube({ size: 3 });`,
};

/** The first version of JSCAD had other functions, which models found without an import. */
const firstVersion = {
  'old.js': `function main() { return difference(cube({ size: 3 }), CSG.sphere()); }`,
  'older.jscad': `var tooth = linear_extrude({ height: 2 }, CAG.circle()); function main() { return tooth; }`,
};

test('a published script is built by its own kernel, under its own name', async () => {
  const files = Object.fromEntries(scripts.map(([name, , source]) => [name, source]));
  const client = await startDesktopRuntime({ ...files, ...helpers, ...firstVersion });
  const evaluate = async (path: string) => {
    const document = client.open({ source: { path } });
    const outcome = await document.evaluation();
    document.close();
    // No file changes during the test, so a superseded outcome is an error here; throwing also
    // narrows the type to outcomes with an evaluation.
    if (outcome.superseded) throw new Error('Nothing has changed.');
    return outcome.evaluation;
  };

  const built = [];
  // Scripts run one after another, and a failure puts its issues where the kernel's id would be,
  // so a single comparison shows what went wrong with each script.
  for (const [path] of scripts) {
    const { success, kernelId, issues } = await evaluate(path);
    built.push([path, success ? kernelId : issues]);
  }
  expect(built).toEqual(scripts.map(([path, kernelId]) => [path, kernelId]));

  for (const path of Object.keys(firstVersion)) {
    // toMatchObject compares the length of arrays too, so the missing function has to give exactly
    // one issue.
    expect(await evaluate(path)).toMatchObject({
      success: false,
      issues: [{ message: expect.stringMatching(/ is not defined. It belongs to JSCAD 1\. /) }],
    });
  }
});

test('each replicad model has its own letters', async () => {
  const text = (before: string) => `import { drawText, loadFont } from 'replicad'; ${before}
    export const defaultParams = { size: 10 };
    export default ({ size }) => drawText('I', { fontSize: size }).sketchOnPlane().extrude(1);`;
  const wide = new URL('../../plugins/replicad/src/library/fixtures/wide.ttf', import.meta.url);
  const client = await startDesktopRuntime({
    'wide.ttf': readFileSync(wide),
    'own.ts': text(`import font from './wide.ttf'; await loadFont(font);`),
    'none.ts': text(''),
  });
  // The models take turns on one client: a font that stayed behind from own.ts would make none.ts
  // 3 wide instead of 0.67. The width doubles with the size, 3 to 6 and 0.67 to 1.34, and the last
  // row repeats the first after the other model has run.
  for (const [path, size, width] of [
    ['own.ts', 10, 3],
    ['none.ts', 10, 0.67],
    ['own.ts', 20, 6],
    ['none.ts', 20, 1.34],
    ['own.ts', 10, 3],
  ] as const) {
    const document = client.open({ source: { path }, parameters: { size } });
    const model = await document.export('glb');
    document.close();
    const scene = readGlbJson(model.success ? model.files[0]!.bytes : new Uint8Array());
    const { POSITION } = scene.meshes![0]!.primitives[0]!.attributes;
    const { min, max } = scene.accessors![POSITION!]!;
    // glTF counts in metres, so an extent of 0.003 becomes 3 mm; closeTo with 2 digits allows a
    // difference below 0.005. The path beside it names the model in a failure.
    expect([path, (max![0]! - min![0]!) * 1000]).toEqual([path, expect.closeTo(width, 2)]);
  }
});

test('a Manifold script imports the models that lie beside it', async () => {
  // The cube to import is an export of the runtime itself. It is centred, so it reaches from -5 to
  // 5 on each axis.
  const maker = await startDesktopRuntime({
    'cube.js': `import { Manifold } from 'manifold-3d/manifoldCAD';
      export default Manifold.cube([10, 10, 10], true);`,
  });
  const exported = await maker.open({ source: { path: 'cube.js' } }).export('glb');
  if (!exported.success) throw new Error('There is no cube.');
  const scene = `import { importManifold, importModel, Manifold } from 'manifold-3d/manifoldCAD';`;
  // Paths count from the script's folder, moon. '../models/cube.glb' therefore means
  // models/cube.glb, which the project lacks because the cube lies in moon/models, and
  // '../../cube.glb' climbs above the project's root.
  const client = await startDesktopRuntime({
    'moon/models/cube.glb': exported.files[0]!.bytes,
    'moon/half.mjs': `${scene}
      const cube = await importManifold(new URL('./models/cube.glb', import.meta.url));
      export default () => cube.subtract(Manifold.sphere(4)).trimByPlane([0, 0, 1], 0);`,
    'moon/shown.mjs': `${scene}
      export default async () => [await importModel('models/cube.glb')];`,
    'moon/missing.mjs': `${scene}
      export default () => importModel('../models/cube.glb');`,
    'moon/outside.mjs': `${scene}
      export default () => importModel(new URL('../../cube.glb', import.meta.url));`,
  });
  // Cutting at z = 0 leaves the upper half of the cube, from 0 to 5; the sphere of radius 4
  // hollows it without reaching its outer faces, so the height is 5. The uncut cube keeps its 10.
  for (const [path, height] of [
    ['moon/half.mjs', 5],
    ['moon/shown.mjs', 10],
  ] as const) {
    const document = client.open({ source: { path } });
    for (const tessellation of ['medium', 'high']) {
      const model = await document.export('glb', { options: { tessellation } });
      const { accessors } = readGlbJson(model.success ? model.files[0]!.bytes : new Uint8Array());
      const { min, max } = accessors!.find(({ name }) => name === 'POSITION')!;
      // Index 2 is z, the axis of the cut. The extents are compared as the accessor holds them,
      // without the factor of 1000 that the letters need.
      expect([path, max![2]! - min![2]!]).toEqual([path, height]);
    }
  }
  // Either failure has to arrive as an issue of the evaluation, not as a rejected promise.
  for (const [path, message] of [
    ['moon/missing.mjs', `The file "models/cube.glb" isn't in the project.`],
    ['moon/outside.mjs', /isn't in the project, and models reach no other files/],
  ] as const) {
    expect(await client.open({ source: { path } }).evaluation()).toMatchObject({
      evaluation: { issues: [{ message: expect.stringMatching(message) }] },
    });
  }
});
