/*
 * Renders short models and checks the nodes, meshes and primitives in the JSON of the GLB that
 * comes out. Tests about the tree go through nodesOf, which flattens it into one entry for each
 * node, in file order, with its triangles, owners and colours as short texts. Tests about edge
 * groups and outlines read the extras of the primitives directly. Expected values therefore depend
 * on node order and on indices between nodes, not just on names.
 */
import { readGlbJson } from '@zorlen/gltf';
import { expect, test } from 'vitest';
import { renderModel } from '../fixtures/render-model.ts';

/** Each node with its parent, and how many triangles or lines of whom it shows. */
async function nodesOf(source: string, includeEdges = false) {
  const { bytes } = await renderModel(source, { includeEdges });
  const { nodes = [], meshes = [], accessors = [], materials = [] } = readGlbJson(bytes);
  return nodes.map(({ name, mesh, extras }, index) => {
    // A glTF node lists its children but not its parent, so the parent is found by searching for
    // the node that has this index among its children.
    const parent = nodes.find(({ children }) => children?.includes(index));
    const primitives = mesh === undefined ? [] : meshes[mesh]!.primitives;
    return {
      name: parent ? `${parent.name}/${name}` : name,
      ...(extras!['openscad'] as object),
      shows: primitives.map(({ mode, indices, attributes, extras, material }) => {
        // Mode 1 is a list of separate lines with two points each, so the positions count double.
        // Triangles are counted by their indices, three to each.
        if (mode === 1) return `${accessors[attributes['POSITION']!]!.count / 2} lines`;
        // The owner is an index into the same list of nodes, so a shift in node order would show
        // up here as a wrong name.
        const owner = (extras?.['openscad'] as { owner?: number })?.owner;
        const color = materials[material!]!.pbrMetallicRoughness!.baseColorFactor!;
        const of = owner === undefined ? '' : ` of ${nodes[owner]!.name}`;
        return `${accessors[indices!]!.count / 3}${of} ${color.map((part) => part.toFixed(1)).join()}`;
      }),
    };
  });
}

test('modules are nodes, with the solids that they made and those that they had a share in', async () => {
  const nodes = await nodesOf(
    `module car() { body(); for (x = [0, 9]) translate([x, -3, 0]) wheel(); }
     module body() color("red") difference() { cube([10, 4, 4]); translate([1, 1, 1]) hold(); }
     module hold() color("blue") cube([8, 2, 9]);
     module wheel() round_one(); // is the same part
     module round_one() color([0, 0, 0, 0.5]) cylinder(r = 1, h = 1, $fn = 4);
     car();
     translate([9.5, 0, 0]) cube(1); translate([20, 0, 0]) cube(1);`,
    true,
  );
  const solid = expect.objectContaining({ solid: true });
  // Modules that all of a body comes from are added before any solid. The modules body and hold
  // had only a share in the first solid, so they are added while it is written and follow it, yet
  // body still hangs below car, which called it. Blue hold shows as red because the colour around
  // the difference wins.
  expect(nodes).toEqual([
    { name: 'car', module: 'car', line: 6, shows: [] },
    { name: 'car/wheel', module: 'wheel', line: 1, shows: [] },
    { name: 'car/wheel', module: 'wheel', line: 1, shows: [] },
    // The first cube sticks out of the body, so both are one solid, in which each has its faces.
    {
      name: 'Solid',
      solid: true,
      shows: [
        expect.stringMatching(/^\d+ of body 1.0,0.0,0.0,1.0$/),
        expect.stringMatching(/^\d+ of hold 1.0,0.0,0.0,1.0$/),
        expect.stringMatching(/^\d+ 0.7,0.7,0.7,1.0$/),
        expect.stringMatching(/^\d+ lines$/),
      ],
    },
    { name: 'car/body', module: 'body', line: 1, shows: [] },
    { name: 'body/hold', module: 'hold', line: 2, shows: [] },
    solid,
    solid,
    solid,
  ]);
});

test('the segments of a round rim are one edge, those of corners are several', async () => {
  const { bytes } = await renderModel(
    'difference() { cube(9); cylinder(r = 5, h = 99, $fn = 40); }',
    {
      includeEdges: true,
    },
  );
  const [, lines] = readGlbJson(bytes).meshes![0]!.primitives;
  // Each segment counts as 6. The cylinder has 40 sides and a quarter of it cuts the cube, so its
  // rims at the bottom and at the top have 10 segments each.
  const { edgeGroups } = lines!.extras as { edgeGroups: { count: number }[] };
  // Two quarters of a circle, twelve straight edges and the two that the cut adds, less the one that it takes away
  expect(edgeGroups.map(({ count }) => count / 6).toSorted((one, other) => one - other)).toEqual([
    ...Array.from({ length: 13 }, () => 1),
    10,
    10,
  ]);
});

test('flat parts are surfaces, and what comes later covers what lies below it', async () => {
  // The red square leaves a hole in the first one: 8 corners with one hole make 8 triangles. The
  // last square has the colour of the first and adds no node of its own.
  const nodes = await nodesOf('square(4); color("red") translate([1, 1]) square(2); square(1);');
  expect(nodes.map(({ shows }) => shows)).toEqual([['8 0.7,0.7,0.7,1.0'], ['2 1.0,0.0,0.0,1.0']]);
});

test('models with many parts are listed by what they have in common', async () => {
  // The range includes both ends, so each word has 301 letters and the model 602 loose cubes. They
  // end up in one solid for each word, with no nodes for the letters.
  const many = await nodesOf(`
    module letter(i) translate([i * 3, 0, 0]) cube();
    module word() for (i = [0 : 300]) letter(i);
    word(); translate([0, 9, 0]) word();`);
  expect(many.map(({ name }) => name)).toEqual(['word', 'word', 'word/word', 'word/word 2']);
});

test('a flat shape tells its whole outlines where others cover a part of it', async () => {
  const { bytes } = await renderModel(`
    color("red") square([60, 30]);
    color("blue") translate([50, 10]) square(20);
    color("green") translate([80, 0]) square(5);`);
  const outlines = readGlbJson(bytes).meshes!.map(
    ({ primitives }) => primitives[0]!.extras?.['qivOutlines'],
  );
  // The corner at 60, 30 becomes 0.06, 0, -0.03. All four corners are expected although blue
  // covers the part from 50 to 60 and 10 to 30.
  const corners = [0.06, 0, -0.03, 0, 0, -0.03, 0, 0, 0, 0.06, 0, 0]; // in metres, Y up
  expect(outlines).toEqual([[corners], undefined, undefined]);
});
