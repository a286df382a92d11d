import { clike } from '@codemirror/legacy-modes/mode/clike';

// Both languages look like C to the eye. What their words mean is the kernels' business.

export const openscad = clike({
  name: 'openscad',
  keywords: wordsOf(
    'module function if else for let each assert echo include use intersection_for',
  ),
  builtin: wordsOf(
    'cube sphere cylinder polyhedron square circle polygon text import surface translate rotate scale resize ' +
      'mirror multmatrix color offset hull minkowski union difference intersection linear_extrude rotate_extrude ' +
      'projection render children abs sign sin cos tan asin acos atan atan2 floor round ceil ln len log pow sqrt ' +
      'exp rands min max concat lookup str chr ord search norm cross',
  ),
  atoms: wordsOf('true false undef PI'),
  blockKeywords: wordsOf('if else for let'),
  isIdentifierChar: /[\w$]/,
});

export const kcl = clike({
  name: 'kcl',
  keywords: wordsOf('fn return if else import export as from'),
  builtin: wordsOf(
    'startSketchOn startProfile line xLine yLine angledLine arc tangentialArc close circle rectangle polygon ' +
      'extrude revolve loft sweep shell fillet chamfer subtract union intersect translate rotate scale ' +
      'patternLinear2d patternLinear3d patternCircular2d patternCircular3d helix appearance',
  ),
  atoms: wordsOf('true false PI E TAU START END XY XZ YZ X Y Z'),
  blockKeywords: wordsOf('if else'),
});

function wordsOf(list: string): Record<string, true> {
  return Object.fromEntries(list.split(' ').map((word) => [word, true]));
}
