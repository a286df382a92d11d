/*
 * Checks the engine's boundary representation and follows its references from solids through
 * shells to faces, and from faces through loops to edges. Parts refer to each other by their index
 * in flat lists, so holes are kept in place. A well-formed reference to a missing part is left out
 * and recorded in the caller's `warnings`, and the walk goes on.
 */
import { isPlainRecord, type PlainRecord } from '@zorlen/core';

/** The boundary representation in an engine's GLB. What isn't a record is a hole, so that indices stay valid. */
export interface KittyCadBrepPayload {
  readonly solids: readonly BrepEntry[];
  readonly shells: readonly BrepEntry[];
  readonly faces: readonly BrepEntry[];
  readonly loops: readonly BrepEntry[];
  readonly edges: readonly BrepEntry[];
}

type BrepEntry = PlainRecord | undefined;

const parts = ['solids', 'shells', 'faces', 'loops', 'edges'] as const;

/** A reference that leads to nothing. */
export type BrepReferenceWarning =
  | { readonly code: 'KBR_INVALID_SHELL_REF'; readonly shellIndex: number }
  | {
      readonly code: 'KBR_INVALID_FACE_REF';
      readonly shellIndex: number;
      readonly faceIndex: number;
    }
  | {
      readonly code: 'KBR_INVALID_LOOP_REF';
      readonly faceIndex: number;
      readonly loopIndex: number;
    }
  | {
      readonly code: 'KBR_INVALID_EDGE_REF';
      readonly faceIndex: number;
      readonly loopIndex: number;
      /** The edge's entry as JSON text. */
      readonly edgeEntry: string;
    };

/**
 * Gives undefined unless all five lists are there, so later code needn't check for them. Entries
 * are only checked for being records: edges of `[{}, 'none']` become `[{}, undefined]`, and index
 * 1 is then a reference to nothing.
 */
export function asKittyCadBrepPayload(payload: unknown): KittyCadBrepPayload | undefined {
  if (!isPlainRecord(payload)) return undefined;
  const lists = parts.map((part) => [part, payload[part]] as const);
  if (!lists.every(([, list]) => Array.isArray(list))) return undefined;
  return Object.fromEntries(
    lists.map(([part, list]) => [
      part,
      (list as unknown[]).map((entry) => (isPlainRecord(entry) ? entry : undefined)),
    ]),
  ) as unknown as KittyCadBrepPayload;
}

/** The faces of a solid, as its shells list them. */
export function flattenSolidFaces(
  { shells, faces }: KittyCadBrepPayload,
  solid: PlainRecord,
  warnings: BrepReferenceWarning[],
): number[] {
  // Entries that aren't indices at all are dropped by `readIndices` without a warning; only an
  // index that finds no shell is told.
  return readIndices(solid['shells']).flatMap((shellIndex) => {
    const shell = shells[shellIndex];
    if (!shell) {
      warnings.push({ code: 'KBR_INVALID_SHELL_REF', shellIndex });
      return [];
    }
    return readIndices(shell['faces']).filter((faceIndex) => {
      if (faces[faceIndex]) return true;
      warnings.push({ code: 'KBR_INVALID_FACE_REF', shellIndex, faceIndex });
      return false;
    });
  });
}

/**
 * Gives the edges in the order of the loops and keeps repeats, since an edge that comes twice in
 * one face is how a seam shows in the edge uses.
 */
export function getFaceEdgeIndices(
  { faces, loops, edges }: KittyCadBrepPayload,
  faceIndex: number,
  warnings: BrepReferenceWarning[],
): number[] {
  return readIndices(faces[faceIndex]?.['loops']).flatMap((loopIndex) => {
    const loop = loops[loopIndex];
    if (!loop) {
      warnings.push({ code: 'KBR_INVALID_LOOP_REF', faceIndex, loopIndex });
      return [];
    }
    return asArray(loop['edges']).flatMap((entry) => {
      // A null entry is passed over without a warning.
      if (entry === null) return [];
      const edgeIndex = readIndex(entry);
      if (edgeIndex !== undefined && edges[edgeIndex]) return [edgeIndex];
      // The entry may be something other than an index, so the warning carries it as text.
      const edgeEntry = JSON.stringify(entry);
      warnings.push({ code: 'KBR_INVALID_EDGE_REF', faceIndex, loopIndex, edgeEntry });
      return [];
    });
  });
}

function readIndices(list: unknown): number[] {
  // `??` keeps index 0, which `||` would lose; undefined becomes an empty list and vanishes in the
  // flattening.
  return asArray(list).flatMap((entry) => readIndex(entry) ?? []);
}

/** Engines refer to a part by its index, or by a record that holds the index beside a direction. */
function readIndex(entry: unknown): number | undefined {
  const index = isPlainRecord(entry) ? entry['index'] : entry;
  // Refuses -1, 1.5 and the text "2" alike, so that what comes out can be used to look into a
  // list.
  return Number.isSafeInteger(index) && (index as number) >= 0 ? (index as number) : undefined;
}

function asArray(value: unknown): unknown[] {
  // A missing list thus reads as an empty one.
  return Array.isArray(value) ? value : [];
}
