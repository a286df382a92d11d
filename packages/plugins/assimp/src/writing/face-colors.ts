import type { Material } from '@gltf-transform/core';
import { areaOf } from '@zorlen/gltf';
import { colorOf } from './colors.ts';
import { floatsOf, keepOwnVertices, type Part, type PartSurface } from './parts.ts';

const MOST_COLORS = 64; // scans have another one at each corner

/**
 * The same parts with a material for each colour of their faces, for formats that know no other colours. In the model, such
 * faces have them at their corners. The first is that of most of a surface, in which some programs show all of it.
 */
export function withFaceMaterials(parts: readonly Part[]): Part[] {
  const known = new Map<Material, Map<string, Material>>();
  const paint = (material: Material, color: readonly number[]) =>
    known
      .getOrInsertComputed(material, () => new Map())
      .getOrInsertComputed(color.join(), () => {
        const [red, green, blue, alpha] = colorOf(material).map(
          (factor, channel) => factor * (color[channel] ?? 1),
        );
        return material.clone().setBaseColorFactor([red!, green!, blue!, alpha!]);
      });
  return parts.map((part) => ({
    ...part,
    surfaces: part.surfaces.flatMap((surface) => {
      const { material } = surface;
      const groups = material && groupByColor(surface);
      if (!groups) return [surface];
      return groups.map(({ color, triangles }) => ({
        ...takeTriangles(surface, triangles),
        material: paint(material, color),
      }));
    }),
  }));
}

interface ColorGroup {
  readonly color: readonly number[];
  readonly triangles: number[];
}

/** Undefined where colours run into each other, or nothing has one. */
function groupByColor({
  primitive,
  positions,
  triangles,
  vertices,
}: PartSurface): ColorGroup[] | undefined {
  const colors = primitive.getAttribute('COLOR_0');
  if (!colors) return undefined;
  const size = colors.getElementSize();
  const channels = floatsOf(colors, vertices);
  const groups = new Map<string, ColorGroup>();
  for (let at = 0; at < triangles.length; at += 3) {
    const corners = [...triangles.subarray(at, at + 3)];
    const [color, ...others] = corners.map((vertex) => [
      ...channels.subarray(vertex * size, vertex * size + 3),
    ]);
    const key = color!.join();
    if (others.some((other) => other.join() !== key)) return undefined;
    const group = groups.getOrInsertComputed(key, () => ({ color: color!, triangles: [] }));
    group.triangles.push(...corners);
    if (groups.size > MOST_COLORS) return undefined;
  }
  const inOrder = Array.from(groups.values(), (group) => ({
    ...group,
    area: areaOf(positions, group.triangles),
  }));
  return inOrder.toSorted((one, other) => other.area - one.area);
}

function takeTriangles(surface: PartSurface, corners: readonly number[]): PartSurface {
  const triangles = Uint32Array.from(corners);
  const own = keepOwnVertices(triangles, surface.positions.length / 3);
  if (!own) return { ...surface, triangles };
  const positions = Float32Array.from(
    { length: own.length * 3 },
    (_, at) => surface.positions[own[Math.floor(at / 3)]! * 3 + (at % 3)]!,
  );
  const vertices = own.map((vertex) => surface.vertices?.[vertex] ?? vertex);
  return { ...surface, positions, triangles, vertices };
}
