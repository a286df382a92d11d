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
/** "FEATURE: Outer wall", "TYPE:Skirt" */
export const typePattern = /^\s*(?:FEATURE|TYPE):\s*(.+?)\s*$/;
export const headerEstimatePattern = /total estimated time:\s*((?:\d+(?:\.\d+)?\s*[dhms]\s*)+)/i;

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
