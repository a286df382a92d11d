/*
 * Turns solids into the text of an OBJ or a PLY file. All solids are meshed with one set of
 * tolerances; each flat vertex and index array is then cut into triples, and the resulting bodies
 * go to the writer for the asked kind. Both writers list the vertices of all bodies together, so
 * they keep a running offset that moves each body's corner numbers past the vertices of the bodies
 * before it.
 */
import type { SceneFile } from '../../wire/engine-connection.ts';
import type { SurfaceLook } from '../entities.ts';
import { helpersFor } from '../native-helpers.ts';
import type { OpenCascadeInstance } from '../native-types.ts';
import type { ExportSolid } from './coordinates.ts';
import { meshTolerances } from './tolerances.ts';

/** Writes the triangles of each solid as text, with their colours. */
export function exportMeshDocument(
  oc: OpenCascadeInstance,
  solids: readonly ExportSolid[],
  kind: 'obj' | 'ply',
): SceneFile[] {
  const tolerances = meshTolerances(oc, solids, 'export');
  const { mesh } = helpersFor(oc);
  const bodies = solids.map(({ id, shape, look }) => {
    const { vertices, triangles } = mesh(shape, tolerances);
    return { id, look, points: inThrees(vertices), triangles: inThrees(triangles) };
  });
  const texts = kind === 'obj' ? writeObj(bodies) : { 'output.ply': writePly(bodies) };
  return Object.entries(texts).map(([name, lines]) => ({
    name,
    contents: new TextEncoder().encode(`${lines.join('\n')}\n`),
  }));
}

/**
 * Corners in triangles count from 0 within this body's own points; the writers shift them.
 */
interface Body {
  readonly id: string;
  readonly look: SurfaceLook | undefined;
  readonly points: readonly (readonly number[])[];
  readonly triangles: readonly (readonly number[])[];
}

function inThrees(values: ArrayLike<number>): number[][] {
  return Array.from({ length: values.length / 3 }, (_, at) => [
    values[at * 3]!,
    values[at * 3 + 1]!,
    values[at * 3 + 2]!,
  ]);
}

/** Colours stand in a library beside the file, where there are any. */
function writeObj(bodies: readonly Body[]): Record<string, string[]> {
  const materials: string[] = [];
  const lines: string[] = [];
  let first = 1; // vertices are counted through the whole file
  for (const { id, look, points, triangles } of bodies) {
    lines.push(`o ${id}`);
    if (look) {
      const { r, g, b } = look.color;
      materials.push(`newmtl ${id}`, `Kd ${r} ${g} ${b}`, `d ${look.opacity}`);
      lines.push(`usemtl ${id}`);
    }
    for (const point of points) lines.push(`v ${point.join(' ')}`);
    for (const corners of triangles) {
      // OBJ counts from 1: after a first body of 8 points, first is 9, so corner 0 of the second
      // body is written as 9.
      lines.push(`f ${corners.map((corner) => corner + first).join(' ')}`);
    }
    first += points.length;
  }
  // The mtllib line is added only when a material was collected, so the text never names a library
  // that is not returned with it.
  if (materials.length === 0) return { 'output.obj': lines };
  return { 'output.obj': ['mtllib output.mtl', ...lines], 'output.mtl': materials };
}

function writePly(bodies: readonly Body[]): string[] {
  const isColored = bodies.some(({ look }) => look);
  const vertices = bodies.flatMap(({ points, look }) => {
    const { r, g, b } = look?.color ?? { r: 1, g: 1, b: 1 };
    // Once one body has a look, every vertex row needs three colour values to match the header, so
    // bodies without one are written as 255 255 255. A channel of 0.5 becomes 128.
    const color = isColored ? [r, g, b].map((channel) => Math.round(channel * 255)) : [];
    return points.map((point) => [...point, ...color].join(' '));
  });
  // PLY counts from 0, and the bodies are walked in the same order as for the vertex rows, which
  // the offsets rely on.
  let first = 0;
  const faces = bodies.flatMap(({ points, triangles }) => {
    const start = first;
    first += points.length;
    return triangles.map((corners) => `3 ${corners.map((corner) => corner + start).join(' ')}`);
  });
  return [
    'ply',
    'format ascii 1.0',
    `element vertex ${vertices.length}`,
    ...['x', 'y', 'z'].map((axis) => `property float ${axis}`),
    ...(isColored ? ['red', 'green', 'blue'].map((channel) => `property uchar ${channel}`) : []),
    `element face ${faces.length}`,
    'property list uchar int vertex_indices',
    'end_header',
    ...vertices,
    ...faces,
  ];
}
