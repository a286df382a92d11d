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

/** Says what to do about a name that the model uses and nobody has declared. The code is that of its bundle. */
export function withAdvice(issue: KernelIssue, code: string): KernelIssue {
  const [, name] = /^([\w$]+) is not defined$/.exec(issue.message) ?? [];
  if (name === undefined) return issue;
  const advice = adviceOn(name, code);
  return advice === undefined ? issue : { ...issue, message: `${issue.message}. ${advice}` };
}

function adviceOn(name: string, code: string): string | undefined {
  // The library's own programs run models as scripts, which needn't declare what they assign to.
  const escaped = name.replaceAll('$', String.raw`\$`);
  const assignment = new RegExp(
    String.raw`(?<![\w$.])${escaped}\s*(?:=(?![=>])|\s(?:in|of)\b(?<=for\s*\([^;()]*))`,
  );
  if (assignment.test(code)) return `Declare it first: let ${name};`;
  if (!firstVersion.has(name)) return undefined;
  return 'It belongs to JSCAD 1. The functions come from "@jscad/modeling" now, and some have other names.';
}
