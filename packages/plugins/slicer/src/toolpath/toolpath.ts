/** What the lines of a program are. A segment's kind is its place in this list. */
export const featureKinds = [
  'unknown',
  'outer-wall',
  'inner-wall',
  'bridge',
  'ironing',
  'support-interface',
  'infill',
  'support',
  'skirt',
  'brim',
  'purge',
] as const;
export type FeatureKind = (typeof featureKinds)[number];

/** A print program as its nozzle moves. Lengths are millimetres, times seconds. */
export interface Toolpath {
  /** The segments' values. These lists are longer than `segmentCount`. */
  readonly columns: ToolpathColumns;
  readonly segmentCount: number;
  readonly layers: readonly ToolpathLayer[];
  readonly events: readonly ToolpathEvent[];
  readonly coverage: ToolpathCoverage;
  readonly warnings: ReadonlySet<string>;
  readonly headerEstimate?: HeaderEstimate;
  /** Seconds, as slicers other than Bambu Studio tell them. */
  readonly slicerEstimate?: number;
}

export interface ToolpathLayer {
  readonly index: number;
  z?: number;
  /** Whether a comment gave the height. */
  zAnnotated: boolean;
  readonly firstSegment: number;
  segmentCount: number;
  readonly startTime: number;
  endTime: number;
  /** No comment announced the layer. */
  implicit: boolean;
}

export type ToolpathEvent = { readonly time: number } & (
  | { readonly kind: 'layer-change'; readonly value: number }
  | { readonly kind: 'tool-change'; readonly value: number }
  | { readonly kind: 'vendor'; readonly record: string }
  | { readonly kind: 'pause' }
);

/** How much of the program was understood. Each record counts in one of the last three. */
export interface ToolpathCoverage {
  records: number;
  known: number;
  vendor: number;
  unknown: number;
}

export interface HeaderEstimate {
  readonly seconds: number;
  readonly source: 'bambu-header';
}

/** One entry for each segment, and room for more. */
export interface ToolpathColumns {
  /** x, y and z of the segment's start, then of its end. */
  readonly positions: Float32Array;
  readonly kinds: Uint8Array;
  readonly layers: Uint32Array;
  /** How long the segment takes. */
  readonly times: Float32Array;
  /** How much filament is pushed out, negative where it is pulled back. */
  readonly extrusion: Float32Array;
  /** Millimetres a minute, as programs have them. */
  readonly feedrates: Float32Array;
  readonly tools: Uint8Array;
  readonly widths: Float32Array;
  readonly heights: Float32Array;
  /** Cubic millimetres of filament. */
  readonly volumes: Float32Array;
  /** When the segment begins. */
  readonly starts: Float32Array;
  /** 1 where comments tell what is printed, else 0. */
  readonly confidence: Uint8Array;
}

export function growColumns(
  columns: ToolpathColumns | undefined,
  capacity: number,
): ToolpathColumns {
  const floats = (old?: Float32Array, perSegment = 1) => {
    const grown = new Float32Array(capacity * perSegment);
    if (old) grown.set(old);
    return grown;
  };
  const bytes = (old?: Uint8Array) => {
    const grown = new Uint8Array(capacity);
    if (old) grown.set(old);
    return grown;
  };
  const layers = new Uint32Array(capacity);
  if (columns) layers.set(columns.layers);
  return {
    positions: floats(columns?.positions, 6),
    kinds: bytes(columns?.kinds),
    layers,
    times: floats(columns?.times),
    extrusion: floats(columns?.extrusion),
    feedrates: floats(columns?.feedrates),
    tools: bytes(columns?.tools),
    widths: floats(columns?.widths),
    heights: floats(columns?.heights),
    volumes: floats(columns?.volumes),
    starts: floats(columns?.starts),
    confidence: bytes(columns?.confidence),
  };
}
