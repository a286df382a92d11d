// What a GLB says about CAD: the payload of its topology extension, and the extras that tie nodes and
// primitives to the payload's components. Extras are type aliases, since interfaces are no records.

import type { Bounds } from './primitive-checks.ts';

/** The payload of the root extension "QIV_cad_topology". */
export interface CadTopologyPayload {
  readonly schemaVersion: 1;
  readonly components: readonly CadTopologyComponent[];
  /** The model's mechanism in the frame and length unit of this file, naming components by their ids. */
  readonly mechanism?: unknown;
}

export interface CadTopologyComponent {
  /** ASCII letters, digits, "_", ":" and "-"; unique in the file and equal to none of its glTF names. */
  readonly id: string;
  readonly name: string;
  readonly kind: 'part' | 'assembly';
  /** The selector of the component's node. */
  readonly selector: string;
  readonly nodeIndex: number;
  readonly meshIndex?: number;
  readonly parentId?: string;
  readonly childIds?: readonly string[];
  readonly primitiveRefs?: readonly CadPrimitiveRef[];
  readonly faceGroups?: readonly FaceGroup[];
  readonly edgeGroups?: readonly EdgeGroup[];
  /** The kernel's own references; those that write groups name the groups' units here. */
  readonly sourceRefs: Readonly<Record<string, unknown>>;
  readonly capabilities: CadComponentCapabilities;
}

export interface CadPrimitiveRef {
  readonly nodeIndex: number;
  readonly meshIndex: number;
  readonly primitiveIndex: number;
}

export interface CadComponentCapabilities {
  readonly exports?: readonly {
    readonly fidelity: 'mesh' | 'brep';
    readonly formats: readonly string[];
    readonly available: boolean;
  }[];
  /** Whether faces and edges come from an exact boundary representation rather than from a mesh. */
  readonly hasPreciseTopology: boolean;
}

/** One CAD face: a range of the surface primitive's indices, three for each triangle. */
export interface FaceGroup {
  readonly start: number;
  readonly count: number;
  readonly faceId: number;
}

/** One CAD edge: a range of the line primitive's flat positions, six numbers for each segment. */
export interface EdgeGroup {
  readonly start: number;
  readonly count: number;
  /** Identifies the edge within its component. */
  readonly edgeId: number;
}

export const faceGroupUnit = 'indices-v1';
export const edgeGroupUnit = 'xyz-scalars-v1';

export type ComponentNodeExtras = {
  qivComponentId: string;
  /** "body": a solid of an outside modelling engine. */
  qivComponentKind: 'part' | 'body';
  qivComponentSelector: string;
};

/** Extras of the triangles that show a part. */
export type SurfacePrimitiveExtras = {
  qivComponentId: string;
  qivComponentKind: 'body';
  qivComponentSelector: string;
  faceGroups: readonly FaceGroup[];
  qivFaceGroupUnit: typeof faceGroupUnit;
} & Partial<ExactBoundsExtras>;

/** The true size of a round part, whose triangles end short of it. */
export type ExactBoundsExtras = {
  /** In the frame and unit of the positions. */
  qivExactBounds: Bounds;
};

/** A flat surface of which others cover a part. Whoever cuts or engraves by its outlines needs them whole. */
export type OutlineExtras = {
  /** Closed lines by x, y and z of their points, in the frame and unit of the positions. */
  qivOutlines: readonly (readonly number[])[];
};

/** The whole circles among the edges of a flat surface, of which the triangles make polygons. */
export type CircleExtras = {
  /** Each by its centre and a point on it, in the frame and unit of the positions. */
  qivCircles: readonly (readonly number[])[];
};

/** Extras of the lines that show a part's edges; an overlay that is added later may have no id. */
export type EdgePrimitiveExtras = {
  qivComponentId?: string;
  qivComponentKind: 'line';
  qivComponentSelector: string;
  edgeGroups: readonly EdgeGroup[];
  qivEdgeGroupUnit: typeof edgeGroupUnit;
};

/** Extras of a CAD face that is drawn as a primitive of its own. */
export type FacePrimitiveExtras = {
  qivComponentId: string;
  qivComponentKind: 'face';
  qivComponentSelector: string;
  /** The solid that owns the face. */
  qivSectionOwnerComponentId: string;
};
