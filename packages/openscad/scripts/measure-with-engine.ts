/*
 * Renders a source with our engine and reduces the result to the measures that are also taken of
 * OpenSCAD's solid. Volume, area and triangle count come straight from the engine, while the box
 * is worked out from the bounds in the GLB's own JSON.
 */
import { readGlbJson } from '@zorlen/gltf';
import type { OpenScadEngine, RenderOptions } from '../src/index.ts';
import { nothing, type Measures } from './openscad.ts';

export async function measureWithEngine(
  engine: OpenScadEngine,
  source: string,
  files: Pick<RenderOptions, 'entryPath' | 'files' | 'binaryFiles'>,
): Promise<Measures & { readonly told: readonly string[]; readonly is2d: boolean }> {
  const {
    bytes,
    diagnostics,
    echo = '',
    volume,
    area,
    triangleCount,
    is2d,
  } = await engine.renderToGlb(source, { ...files, parameters: new Map(), includeEdges: true });
  return {
    ...boxOf(bytes),
    volume,
    area,
    triangles: triangleCount,
    echo,
    is2d,
    told: diagnostics.map(({ message }) => message),
  };
}

/** In millimetres with z upwards, as the model is written. */
function boxOf(glb: Uint8Array): Pick<Measures, 'size' | 'corner'> {
  const bounds = (readGlbJson(glb).accessors ?? []).filter(({ min }) => min?.length === 3);
  if (bounds.length === 0) return nothing;
  const least = [0, 1, 2].map((axis) => Math.min(...bounds.map(({ min }) => min![axis]!)) * 1000);
  const most = [0, 1, 2].map((axis) => Math.max(...bounds.map(({ max }) => max![axis]!)) * 1000);
  // glTF has y upwards, so the model's y is the GLB's negated z. If that z runs from -10 to 2, the
  // model's y runs from -2 to 10: the corner takes minus the greatest z, and the length stays 12.
  return {
    size: [0, 2, 1].map((axis) => most[axis]! - least[axis]!),
    corner: [least[0]!, -most[2]!, least[1]!],
  };
}
