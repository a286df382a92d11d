/**
 * Holds the sources of the models that the day script saves over and over. Each file name leads to
 * a function that writes the whole source for a given number, so a save with another number gives
 * a picture of another size. The two sets become two projects, and the plate is written into both.
 */
type Sources = Readonly<Record<string, (height: number) => string>>;

/** Models of each kernel. Their height, or the length of a board, tells in the window which version is shown. */
export const meshModels: Sources = {
  'box.jscad.js': (height) => `import { primitives } from '@jscad/modeling';
    export const main = () => primitives.cuboid({ size: [5, 5, ${height}] });`,
  'box.manifold.ts': (height) => `import { Manifold } from 'manifold-3d/manifoldCAD';
    export default Manifold.cube([5, 5, ${height}]);`,
  'box.granulith.ts': (height) => `import { box } from 'granulith';
    export const main = () => box([0, 0, 0], [5, 5, ${height}]);`,
  'box.scad': (height) => `cube([5, 5, ${height}]);`,
  'tip.stl': (height) => `solid tip
    ${tetrahedron([0, 0, 0], [5, 0, 0], [0, 5, 0], [0, 0, height])}
    endsolid tip`,
};

/**
 * The script waits until the number stands anywhere in the size shown. It saves 20 to 119, so the
 * fixed sides of 5 and 10 can't end that wait early.
 */
export const solidModels: Sources = {
  'box.replicad.js': (height) =>
    `export default () => replicad.makeBox([0, 0, 0], [5, 5, ${height}]);`,
  'box.opencascade.js': (height) =>
    `export default (oc) => new oc.BRepPrimAPI_MakeBox(5, 5, ${height}).Shape();`,
  'box.smlib.ts': (height) => `import { Box } from 'kestrelio';
    export const main = () => Box(5, 5, ${height});`,
  'box.kcl': (height) => `box = startSketchOn(XY) |> startProfile(at = [0, 0]) |> line(end = [5, 0])
      |> line(end = [0, 5]) |> line(end = [-5, 0]) |> close() |> extrude(length = ${height})`,
  'board.circuit.tsx': (length) =>
    `export default () => <board width="${length}mm" height="10mm" />;`,
};

/** Has the agent's tools find a thickness. */
export const plate = `import { primitives } from '@jscad/modeling';
const thickness = 5;
export const main = () => primitives.cuboid({ size: [200, 300, thickness] });`;

type Corner = readonly [number, number, number];

function tetrahedron(a: Corner, b: Corner, c: Corner, d: Corner): string {
  // Corners run counterclockwise seen from outside, provided that d lies above a, b and c: the
  // base a, c, b faces down.
  const facets = [
    [a, c, b],
    [a, b, d],
    [b, c, d],
    [c, a, d],
  ];
  return facets
    .map((corners) => {
      const vertices = corners.map((corner) => `vertex ${corner.join(' ')}`).join('\n');
      // The zero normal leaves a facet's direction to the order of its vertices.
      return `facet normal 0 0 0\nouter loop\n${vertices}\nendloop\nendfacet`;
    })
    .join('\n');
}
