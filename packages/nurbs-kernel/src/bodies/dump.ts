import type { CurveRecord, Point, SurfaceRecord, UVDomain } from '../records.ts';

/** A body as `brep_dump` tells it. */
export interface BrepDump {
  readonly vertices: readonly Point[];
  readonly edges: readonly DumpEdge[];
  readonly faces: readonly DumpFace[];
  readonly shells: readonly { readonly closed: boolean }[];
  readonly regions: readonly DumpRegion[];
}

export interface DumpFace {
  readonly uses: readonly DumpUse[];
  readonly uv_domain: UVDomain;
  /** The surface of the face, where geometry was asked for. */
  readonly surface?: SurfaceRecord;
}

/** One side of a face. Its normal points away from the face, into the space on that side. */
export interface DumpUse {
  /** The shell that the side belongs to. */
  readonly shell: number | null;
  /** Whether the side's normal is the surface's own. */
  readonly same: boolean;
  readonly loops: readonly DumpLoop[];
}

export interface DumpLoop {
  readonly outer: boolean;
  /** The edges in order around the face, the region that the face belongs to on the left: [index, runs forward]. */
  readonly edges: readonly (readonly [edge: number, forward: boolean])[];
  /** The vertex of a loop that is one point. */
  readonly vertex: number | null;
}

interface DumpEdge {
  readonly v0: number;
  readonly v1: number;
  /** The range of the edge on its curve. */
  readonly interval: readonly [number, number];
  /** The curve of the edge, where geometry was asked for. */
  readonly curve?: CurveRecord;
}

/** A space that shells bound: the outside, the material of a solid, or a cavity. */
interface DumpRegion {
  readonly infinite: boolean;
  readonly void: boolean;
  /** The outer shell first. */
  readonly shells: readonly number[];
}
