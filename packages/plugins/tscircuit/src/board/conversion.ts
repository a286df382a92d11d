/*
 * Turns circuit JSON into a GLB in two stages. The first runs the circuit converter and is cached
 * by circuit object and online flag; the second adapts that result to the convention, finish and
 * edges, and runs on each call. Both stages run inside withOfflineFetch with the same flag, and
 * their issues are joined in the result, conversion first.
 */
import type { MeshExportOptions } from '@zorlen/runtime';
import type { KernelIssue } from '@zorlen/types';
import { loadBoardConverter } from '../../libraries/index.js';
import type { CircuitJson } from '../circuit-json.ts';
import { withPackModels } from '../parts/model-urls.ts';
import { withOfflineFetch, type OfflineResult } from '../parts/offline-fetch.ts';
import type { Finish } from './finishes.ts';

export type GlbConvention = Pick<MeshExportOptions, 'coordinateSystem' | 'unit'>;

export interface BoardOptions {
  readonly finish?: Finish | undefined;
  readonly includeEdges?: boolean;
}

export interface BoardGlb {
  readonly content: Uint8Array;
  readonly issues: readonly KernelIssue[];
}

/** Shows the board with its parts. */
export async function circuitJsonToGlb(
  circuitJson: CircuitJson,
  convention: GlbConvention,
  { online = false, ...options }: BoardOptions & { readonly online?: boolean },
): Promise<BoardGlb> {
  const converted = await convertedGlb(circuitJson, online);
  const presented = await withOfflineFetch(
    async () => {
      const { applyGlbConvention } = await import('./present.ts');
      // The bytes in converted.value come from the cache and are shared with later calls, so this
      // step must not write into them.
      return applyGlbConvention(converted.value, convention, { circuitJson, ...options });
    },
    { online },
  );
  return { content: presented.value, issues: [...converted.issues, ...presented.issues] };
}

type ConvertedGlb = OfflineResult<Uint8Array>;

/**
 * Keys are compared by identity: a circuit changed in place keeps its earlier GLB, while an equal
 * copy is converted anew. Weak keys let an entry go together with its circuit.
 */
const convertedGlbs = new WeakMap<CircuitJson, Map<boolean, Promise<ConvertedGlb>>>();

/** Converts a circuit once: a view and an export differ only in what is made of it afterwards. */
export function convertedGlb(circuitJson: CircuitJson, online: boolean): Promise<ConvertedGlb> {
  const known = convertedGlbs.getOrInsertComputed(circuitJson, () => new Map());
  const earlier = known.get(online);
  if (earlier) return earlier;
  const conversion = convert(circuitJson, online);
  // The promise is stored, not its outcome, so callers that arrive during a conversion share it.
  known.set(online, conversion);
  // This handler just clears the cache. Callers hold the conversion itself and still see its
  // rejection.
  conversion.catch(() => {
    if (known.get(online) === conversion) known.delete(online); // the next caller tries again
  });
  return conversion;
}

async function convert(circuitJson: CircuitJson, online: boolean): Promise<ConvertedGlb> {
  const { convertCircuitJsonToGltf, loadCadComponentMesh } = await loadBoardConverter();
  const { value, issues } = await withOfflineFetch(
    async () => {
      const parts = await withPackModels(circuitJson, { online, loadModel: loadCadComponentMesh });
      const glb = await convertCircuitJsonToGltf(parts.circuitJson, {
        format: 'glb',
        boardTextureResolution: 0, // the board is replaced anyway
      });
      return { glb, issues: parts.issues };
    },
    { online },
  );
  const { glb } = value;
  // The converter's result is checked at run time, because the Uint8Array constructor would also
  // accept other values, such as a number or a plain array.
  if (!(glb instanceof ArrayBuffer) && !(glb instanceof Uint8Array)) {
    throw new TypeError('The circuit converter did not return binary GLB bytes.');
  }
  return { value: new Uint8Array(glb), issues: [...value.issues, ...issues] };
}
