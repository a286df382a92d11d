import type { KernelIssue } from '@zorlen/types';

/** What the library's first version gave to models without an import. */
const firstVersion: ReadonlySet<string> = new Set(
  `union difference intersection translate rotate scale mirror center expand contract multmatrix minkowski hull chain_hull
  color html2rgb rgb2html hsl2rgb rgb2hsl hsv2rgb rgb2hsv css2rgb
  cube sphere cylinder geodesicSphere torus polyhedron circle square ellipse polygon triangle
  linear_extrude rotate_extrude rectangular_extrude vector_char vector_text
  sin cos tan asin acos atan atan2 ceil floor abs min max rands log lookup pow sign sqrt round
  CSG CAG OpenJsCad include echo`.split(/\s+/),
);

/** `import` gives a file's content, and so does `require` of a file that the library can't read, such as STEP. */
export const fileAdvice =
  'For the shapes in an STL file, write const part = require("./part.stl").';

/** Leads on from a name of the first version, and from what the library says where not all operands are shapes. */
export function withAdvice(issue: KernelIssue): KernelIssue {
  const advice = adviceOn(issue.message);
  return advice ? { ...issue, message: `${issue.message}. ${advice}` } : issue;
}

function adviceOn(message: string): string | undefined {
  if (/^only \w+ of the (?:same )?types? are supported$/.test(message)) {
    return `All have to be solids, or all outlines. ${fileAdvice}`;
  }
  if (message === 'extruded path must be closed') {
    return 'For the area that it encloses, write geometries.path2.close(path).';
  }
  const [, name = ''] = /^(\w+) is not defined$/.exec(message) ?? [];
  if (!firstVersion.has(name)) return undefined;
  return 'It belongs to JSCAD 1. The functions come from "@jscad/modeling" now, and some have other names.';
}
