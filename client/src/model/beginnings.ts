/**
 * What new models begin with, by the endings of their names: a plate to see at once, to change or to type over. Only
 * languages that need no download are here, and no endings that helpers of models also have, such as ".ts".
 */
const beginnings: Readonly<Record<string, string>> = {
  '.replicad.ts': `import { drawRoundedRectangle } from 'replicad';

export const defaultParams = { width: 60, thickness: 4 };
export default ({ width, thickness }) =>
  drawRoundedRectangle(width, 40, 5)
    .sketchOnPlane()
    .extrude(thickness);
`,
  '.scad': `width = 60;
cube([width, 40, 4]);
`,
  '.jscad.ts': `import { cuboid } from '@jscad/modeling/primitives';

export const defaultParams = { width: 60 };
export const main = ({ width }) =>
  cuboid({ size: [width, 40, 4] });
`,
  '.jscad': `const { cuboid } = require('@jscad/modeling').primitives;

const defaultParams = { width: 60 };
const main = ({ width }) =>
  cuboid({ size: [width, 40, 4] });
module.exports = { defaultParams, main };
`,
  '.manifold.ts': `import { Manifold } from 'manifold-3d/manifoldCAD';

export const defaultParams = { width: 60 };
export default ({ width }) =>
  Manifold.cube([width, 40, 4]);
`,
  '.smlib.ts': `import { Box } from 'kestrelio';

export const defaultParams = { width: 60 };
export const main = ({ width }) => Box(width, 40, 4);
`,
  '.granulith.ts': `import { box } from 'granulith';

export const defaultParams = { width: 60 };
export default ({ width }) =>
  box([0, 0, 0], [width, 40, 4]);
`,
  '.opencascade.ts': `export const defaultParams = { width: 60 };
export default (oc, { width }) =>
  new oc.BRepPrimAPI_MakeBox(width, 40, 4).Shape();
`,
  '.kcl': `width = 60
plate = startSketchOn(XY)
  |> startProfile(at = [0, 0])
  |> xLine(length = width)
  |> yLine(length = 40)
  |> xLine(length = -width)
  |> close()
  |> extrude(length = 4)
`,
  '.circuit.tsx': `export default () => (
  <board width="20mm" height="10mm">
    <resistor
      name="R1"
      resistance="1k"
      footprint="0603"
      pcbX={-4}
      connections={{ pin1: 'net.IN', pin2: 'net.OUT' }}
    />
    <capacitor
      name="C1"
      capacitance="100nF"
      footprint="0603"
      pcbX={4}
      connections={{ pin1: 'net.IN', pin2: 'net.OUT' }}
    />
  </board>
);
`,
};

/** The endings that have a beginning. */
export const begunEndings = Object.keys(beginnings);

/** Scripts begin alike in JavaScript and in TypeScript. */
export function beginningOf(name: string): string {
  const script = name.toLowerCase().replace(/\.js$/, '.ts');
  const ending = begunEndings.find((one) => script.endsWith(one));
  return ending === undefined ? '' : beginnings[ending]!;
}

/** A name as the person has typed it, or that of a replicad model if it has no ending. In "M2.5 spacer" it has none. */
export function withEnding(name: string): string {
  return /\.[a-z][^./ ]*$/i.test(name) ? name : `${name}.replicad.ts`;
}
