import type { StreamParser, StringStream } from '@codemirror/language';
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
  hooks: {
    // `use <…>` ends without a semicolon, so the next line is no part of it.
    token(stream: StringStream, state: State) {
      const { type, info, prev } = state.context;
      const isReference = type === 'statement' && /^(?:include|use)$/.test(info);
      if (isReference && stream.current() === '>') state.context = prev;
    },
  },
});

const kclMode = clike({
  name: 'kcl',
  keywords: wordsOf('fn return if else import export as from'),
  builtin: wordsOf(
    'startSketchOn startProfile line xLine yLine angledLine arc tangentialArc bezierCurve close circle ' +
      'circleThreePoint ellipse rectangle polygon subtract2d mirror2d offsetPlane planeOf faceOf extrude revolve loft ' +
      'sweep shell hollow fillet chamfer subtract union intersect translate rotate scale mirror3d clone ' +
      'patternLinear2d patternLinear3d patternCircular2d patternCircular3d patternTransform helix appearance',
  ),
  atoms: wordsOf('true false PI E TAU START END XY XZ YZ X Y Z'),
  blockKeywords: wordsOf('if else'),
});

/** Statements end with their lines. Only the steps of a pipeline stand further in than the first one. */
export const kcl: StreamParser<unknown> = {
  ...kclMode,
  indent(state, textAfter, context) {
    const { type, indented } = (state as State).context;
    if (type !== 'statement' || textAfter.startsWith('}')) {
      return kclMode.indent!(state, textAfter, context);
    }
    return textAfter.startsWith('|>') ? indented + context.unit : null; // as the line above
  },
  languageData: { ...kclMode.languageData, indentOnInput: /^\s*(?:\|>|[{}])$/ },
};

/** What the mode for such languages knows of a place. */
interface State {
  /** The innermost statement or pair of braces around it. */
  context: Context;
}

interface Context {
  readonly type: string;
  /** The word that a statement begins with. */
  readonly info: string;
  readonly indented: number;
  readonly prev: Context;
}

function wordsOf(list: string): Record<string, true> {
  return Object.fromEntries(list.split(' ').map((word) => [word, true]));
}
