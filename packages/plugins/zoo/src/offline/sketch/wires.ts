import type { OfflineSegment } from '../entities.ts';
import type { Edge, Native, OpenCascadeInstance, Wire } from '../native-types.ts';
import { isSamePoint } from './segments.ts';

/** The edges that each segment has become, in its direction, by segment id. */
export type SegmentPieces = Map<string, readonly Edge[]>;

export interface SegmentChain {
  readonly wire: Wire;
  readonly pieces: SegmentPieces;
}

/** The wire of segments that follow each other back to the first one's start, or nothing for others. */
export function loopWire(
  oc: OpenCascadeInstance,
  segments: readonly OfflineSegment[],
): SegmentChain | undefined {
  if (!isClosedChain(segments)) return undefined;
  const [run, ...others] = connectEdges(
    oc,
    segments.map(({ edge }) => edge),
  );
  if (!run || others.length > 0) return undefined;
  return { wire: run.wire, pieces: piecesOf(segments, run.edges) };
}

export function isClosedChain(segments: readonly OfflineSegment[]): boolean {
  return (
    segments.length > 0 &&
    segments.every(({ start }, index) => isSamePoint(segments.at(index - 1)!.end, start))
  );
}

/** What has become of segments, given one edge for each. */
export function piecesOf(
  segments: readonly OfflineSegment[],
  edges: readonly Edge[],
): SegmentPieces {
  return new Map(segments.map(({ id }, index) => [id, [edges[index]!]]));
}

export interface EdgeRun {
  readonly wire: Wire;
  /** The edges as the wire has them: they share their ends with their neighbours. */
  readonly edges: readonly Edge[];
}

/** Takes the edges in their order, and begins another wire wherever one doesn't follow the last. */
export function connectEdges(oc: OpenCascadeInstance, edges: readonly Edge[]): EdgeRun[] {
  const runs: { wire: Wire; edges: Edge[] }[] = [];
  let builder: Native<'BRepBuilderAPI_MakeWire'> | undefined;
  for (const edge of edges) {
    builder?.Add(edge);
    if (builder?.IsDone()) {
      runs.at(-1)!.edges.push(builder.Edge());
    } else {
      builder = new oc.BRepBuilderAPI_MakeWire(edge);
      runs.push({ wire: builder.Wire(), edges: [builder.Edge()] });
    }
    runs.at(-1)!.wire = builder.Wire();
  }
  return runs;
}
