/*
 * Lists the estimated time, the toolpath's warnings and the colours of the kinds that the program
 * prints. The colours come from the drawing's own table, so legend and picture agree.
 */
import { featureKinds, type FeatureKind, type Toolpath } from '@zorlen/slicer-plugin/toolpath';
import { useMemo } from 'preact/hooks';
import { kindColors } from './print-drawing.ts';
import { describeTime, timeOf } from './words.ts';

/** How long a print takes, and what the colours of its lines mean. */
export function PrintLegend({ toolpath }: { readonly toolpath: Toolpath }) {
  // Goes through every segment, so it is kept until the toolpath changes rather than repeated at
  // each step of the slider.
  const kinds = useMemo(() => printedKinds(toolpath), [toolpath]);
  return (
    <div class="legend">
      <p>About {describeTime(timeOf(toolpath))}</p>
      {Array.from(toolpath.warnings, (warning) => (
        <p key={warning}>{warning}</p>
      ))}
      <ul>
        {kinds.map((kind) => (
          <li key={kind}>
            <span style={{ background: kindColors[kind] }} />
            {kindTitles[kind]}
          </li>
        ))}
      </ul>
    </div>
  );
}

/**
 * The order of the keys is the order of the legend.
 */
const kindTitles: Readonly<Record<FeatureKind, string>> = {
  'outer-wall': 'Outer walls',
  'inner-wall': 'Inner walls',
  infill: 'Infill',
  bridge: 'Bridges',
  ironing: 'Ironing',
  support: 'Supports',
  'support-interface': 'Support tops',
  skirt: 'Skirt',
  brim: 'Brim',
  purge: 'Purge',
  unknown: 'Other',
};

/**
 * Collects the kinds' indexes first, then filters the titles by them. A program that prints skirt,
 * infill and outer walls in turn is listed as outer walls, infill, skirt.
 */
function printedKinds({ columns, segmentCount }: Toolpath): FeatureKind[] {
  const found = new Set<number>();
  for (let segment = 0; segment < segmentCount; segment += 1) {
    if (columns.extrusion[segment]! > 0) found.add(columns.kinds[segment]!);
  }
  return (Object.keys(kindTitles) as FeatureKind[]).filter((kind) =>
    found.has(featureKinds.indexOf(kind)),
  );
}
