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
];

/** The first version of JSCAD had other functions, which models found without an import. */
const firstVersion = {
  'old.js': `function main() { return difference(cube({ size: 3 }), CSG.sphere()); }`,
  'older.jscad': `var tooth = linear_extrude({ height: 2 }, CAG.circle()); function main() { return tooth; }`,
};

test('a published script is built by its own kernel, under its own name', async () => {
  const files = Object.fromEntries(scripts.map(([name, , source]) => [name, source]));
  const client = await startDesktopRuntime({ ...files, ...firstVersion });
  const evaluate = async (path: string) => {
    const document = client.open({ source: { path } });
    const outcome = await document.evaluation();
    document.close();
    if (outcome.superseded) throw new Error('Nothing has changed.');
    return outcome.evaluation;
  };

  const built = [];
  for (const [path] of scripts) {
    const { success, kernelId, issues } = await evaluate(path);
    built.push([path, success ? kernelId : issues]);
  }
  expect(built).toEqual(scripts.map(([path, kernelId]) => [path, kernelId]));

  for (const path of Object.keys(firstVersion)) {
    expect(await evaluate(path)).toMatchObject({
      success: false,
      issues: [{ message: expect.stringMatching(/ is not defined. It belongs to JSCAD 1\. /) }],
    });
  }
});
