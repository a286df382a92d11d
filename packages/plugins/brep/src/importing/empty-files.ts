import { decodeStep, parseStep, type StepText } from '@zorlen/opencascade/step-text';
import type { BrepFormat } from '../formats.ts';

const STEP_CURVES =
  /^(?:COMPLEX:)?(?:LINE|CIRCLE|ELLIPSE|HYPERBOLA|PARABOLA|POLYLINE|\w+_CURVE(?:_WITH_KNOTS)?)$/;

/** How the other formats write lines, arcs and curves. */
const CURVES = {
  iges: /^ *(?:100|102|104|106|110|112|126) .*D *\d+ *$/m, // types of entities, in their directory
  brep: /^Ed *$/m,
} as const;

/** How a whole file ends, and what its faces need. */
const ENDS: Partial<Record<BrepFormat, readonly [end: RegExp, face: RegExp]>> = {
  step: [/END-ISO-10303-21;\s*$/, /_FACE/],
  iges: [
    /^S.{71}T[ 0]*1\s*$/m,
    /^ *(?:108|114|118|120|122|128|140|14[34]|1[5-9]\d|51\d) .*D *\d+ *$/m,
  ],
};

/** The readers refuse some files that are whole, and merely have no faces. */
export function isWholeWithoutFaces(format: BrepFormat, bytes: Uint8Array): boolean {
  const [end, face] = ENDS[format] ?? [];
  const text = decodeStep(bytes);
  return end?.test(text) === true && !face!.test(text);
}

/** Why there is nothing to see of a file that could be read. */
export function describeEmptyFile(name: string, format: BrepFormat, bytes: Uint8Array): string {
  const text = decodeStep(bytes);
  if (format !== 'step') return CURVES[format].test(text) ? linesAlone(name) : noShapes(name);
  let file: StepText;
  try {
    file = parseStep(text);
  } catch {
    return noShapes(name); // the importer forgives more
  }
  const documents = file.ofType('DOCUMENT_FILE').map((id) => file.entities.get(id)![1][0]);
  const names = new Set(documents.filter((one) => typeof one === 'string' && one.trim() !== ''));
  if (names.size > 0) return elsewhere(name, [...names] as string[]);
  const hasCurves = Array.from(file.entities.values(), ([type]) => type).some((type) =>
    STEP_CURVES.test(type),
  );
  return hasCurves ? linesAlone(name) : noShapes(name);
}

const noShapes = (name: string) => `${name} has no shapes.`;

const linesAlone = (name: string) => `${name} has lines, but no faces that could be shown.`;

const MAX_NAMES = 5;

function elsewhere(name: string, files: readonly string[]): string {
  const others = files.length - MAX_NAMES;
  const told = others > 1 ? [...files.slice(0, MAX_NAMES), `${others} more`] : files;
  const places = new Intl.ListFormat('en').format(told);
  return `${name} has no shapes of its own. They are in ${places}.`;
}
