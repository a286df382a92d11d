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

/** Says what became of a name that the model uses. */
export function withAdvice(issue: KernelIssue): KernelIssue {
  const [, name = ''] = /^(\w+) is not defined$/.exec(issue.message) ?? [];
  if (!firstVersion.has(name)) return issue;
  const advice =
    'It belongs to JSCAD 1. The functions come from "@jscad/modeling" now, and some have other names.';
  return { ...issue, message: `${issue.message}. ${advice}` };
}
