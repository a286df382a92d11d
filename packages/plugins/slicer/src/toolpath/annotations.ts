import type { FeatureKind } from './toolpath.ts';

// What slicers say in comments. Each program has the manner of its slicer.

/** "LINE_WIDTH: 0.42", "HEIGHT:0.2" */
export const dimensionPattern =
  /^\s*(LINE_WIDTH|WIDTH|LAYER_HEIGHT|HEIGHT):\s*([-+]?(?:\d+\.?\d*|\.\d+))\s*$/;
export const layerChangePattern = /^\s*(?:CHANGE_LAYER|LAYER_CHANGE|LAYER:\s*-?\d+)\s*$/;
/** "layer 12, Z = 2.4" */
export const inlineLayerPattern = /^\s*layer\s+\d+,\s*Z\s*=\s*(\d+\.?\d*|\.\d+)\s*$/i;
/** "Z_HEIGHT: 0.4", "Z:0.4" */
export const layerHeightPattern = /^\s*Z(?:_HEIGHT)?:\s*(\d+\.?\d*|\.\d+)\s*$/;
/** "FEATURE: Outer wall", "TYPE:Skirt", "feature skirt" */
const typePattern = /^\s*(?:(?:FEATURE|TYPE):|feature )(.+)$/;
/** "'Perimeter Path', 1.2 [feed mm/s], 0.4 [head mm/s]" */
const pathPattern = /^\s*('[A-Z][A-Za-z ]* Path')(?:,|$)/;
export const headerEstimatePattern = /total estimated time:\s*((?:\d+(?:\.\d+)?\s*[dhms]\s*)+)/i;

const SECONDS = /^\s*(?:(?:PRINT\.)?TIME|Print Time):\s*(\d+(?:\.\d+)?)\s*$/;
const HOURS = /^\s*Build time: (\d+) hours? (\d+) minutes?\s*$/;
const MINUTES = /^\s*Estimated Build Time:\s*(\d+(?:\.\d+)?) minutes\s*$/;
const DURATION =
  /^\s*estimated printing time(?: \(normal mode\))? = ((?:\d+(?:\.\d+)?[dhms]\s*)+)$/;

/** Seconds, where the comment is how Cura, ideaMaker, KISSlicer, Simplify3D or PrusaSlicer tell what the print takes. */
export function readPrintingTime(comment: string): number | undefined {
  const seconds = SECONDS.exec(comment)?.[1];
  if (seconds !== undefined) return Number(seconds);
  const minutes = MINUTES.exec(comment)?.[1];
  if (minutes !== undefined) return Number(minutes) * 60;
  const hours = HOURS.exec(comment);
  if (hours) return Number(hours[1]) * 3600 + Number(hours[2]) * 60;
  const duration = DURATION.exec(comment)?.[1];
  return duration === undefined ? undefined : readHeaderDuration(duration);
}

/** The labels of other slicers, by the one that `typeKind` knows. */
const translations = new Map(
  Object.entries({
    // PrusaSlicer
    'External perimeter': 'Outer wall',
    Perimeter: 'Inner wall',
    'Overhang perimeter': 'Overhang wall',
    'Gap fill': 'Gap infill',
    'Skirt/Brim': 'Skirt',
    'Support material interface': 'Support interface',
    // Cura and ideaMaker
    'WALL-OUTER': 'Outer wall',
    'WALL-INNER': 'Inner wall',
    SKIN: 'Top surface',
    FILL: 'Infill',
    'SUPPORT-INTERFACE': 'Support interface',
    'PRIME-TOWER': 'Prime tower',
    'SOLID-FILL': 'Solid infill',
    'GAP-FILL': 'Gap infill',
    // Simplify3D
    'outer perimeter': 'Outer wall',
    'inner perimeter': 'Inner wall',
    'solid layer': 'Solid infill',
    'gap fill': 'Gap infill',
    'dense support': 'Support interface',
    'prime pillar': 'Prime tower',
    // KISSlicer
    "'Perimeter Path'": 'Outer wall',
    "'Loop Path'": 'Inner wall',
    "'Solid Path'": 'Solid infill',
    "'Sparse Infill Path'": 'Sparse infill',
    "'Stacked Sparse Infill Path'": 'Sparse infill',
    "'Skirt Path'": 'Skirt',
  }),
);

/** The label of what is printed next, as `typeKind` knows it. */
export function readLabel(comment: string): string | undefined {
  const label = typePattern.exec(comment)?.[1]?.trim() ?? pathPattern.exec(comment)?.[1];
  return label === undefined || label === '' ? undefined : (translations.get(label) ?? label);
}

/** The first label that matches tells the kind. */
const kindsOfLabels: readonly (readonly [label: RegExp, kind: FeatureKind])[] = [
  [/^outer wall$/, 'outer-wall'],
  [/^(?:inner wall|overhang wall|floating vertical shell)$/, 'inner-wall'],
  [/bridge/, 'bridge'],
  [/^ironing$/, 'ironing'],
  [/^support interface$/, 'support-interface'],
  [/infill|surface/, 'infill'],
  [/^support/, 'support'],
  [/^skirt$/, 'skirt'],
  [/^brim$/, 'brim'],
  [/^(?:purge|custom|prime tower)$/, 'purge'],
];

export function typeKind(label: string): FeatureKind {
  const text = label.toLowerCase();
  return kindsOfLabels.find(([pattern]) => pattern.test(text))?.[1] ?? 'unknown';
}

const secondsIn: Readonly<Record<string, number>> = { d: 86_400, h: 3600, m: 60, s: 1 };

/** "1d 2h 3m 4s" in seconds. */
export function readHeaderDuration(text: string): number {
  let seconds = 0;
  for (const [, count, unit] of text.matchAll(/(\d+(?:\.\d+)?)\s*([dhms])/gi)) {
    seconds += Number(count) * secondsIn[unit!.toLowerCase()]!;
  }
  return seconds;
}
