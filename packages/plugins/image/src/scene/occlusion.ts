import type { RenderImageSettings } from '@zorlen/runtime';
import type { PixelwrightCamera } from '../camera/pixelwright-camera.ts';
import { createSampleBuffer, drawTriangles, sides } from './draw-triangles.ts';
import type { Scene } from './scene.ts';
import { createSight, scaleArea, type PictureArea } from './sight.ts';
import { createNormalAt } from './surface-normals.ts';

type OcclusionSettings = Pick<
  NonNullable<RenderImageSettings['ao']>,
  'radiusPixels' | 'intensity' | 'samples'
>;

/** Gives the part of the ambient light that reaches a pixel, from 0 to 1. */
export type Openness = (x: number, y: number) => number;

/** Corners darken gradually, so a coarse look at the scene will do. */
const PIXELS_PER_CELL = 2;

/** Cells after which the directions of looking repeat; their noise is averaged over as many. */
const PATTERN = 4;

/** Looks around each place for what stands out above its surface. */
export function createOpenness(
  { surfaces, materials }: Pick<Scene, 'surfaces' | 'materials'>,
  camera: PixelwrightCamera,
  area: PictureArea,
  { radiusPixels, intensity, samples }: OcclusionSettings,
): Openness {
  const sight = createSight(camera, scaleArea(area, 1 / PIXELS_PER_CELL));
  const { width: columns, height: rows, middle } = sight;
  const points = sight.see(surfaces.positions);
  const cells = createSampleBuffer(columns, rows);
  const sidesOf = Uint8Array.from(materials, ({ alpha }) =>
    alpha === 1 ? sides.both : sides.none,
  );
  drawTriangles(cells, { ...surfaces, points, sidesOf });
  const { nearness, triangles } = cells;
  const normalAt = createNormalAt(surfaces, points, sight.isPerspective);
  const normal = new Float64Array(3);
  const { right, up, direction, isPerspective, focalLength } = sight;
  const radius = radiusPixels / PIXELS_PER_CELL;

  /** Where a cell lies before the eye: to the right, up, and towards the eye. */
  const place = (into: Float64Array, column: number, row: number, near: number) => {
    const distance = sight.distanceOf(near);
    const scale = (isPerspective ? distance : 1) / focalLength;
    into[0] = (column + 0.5 - middle.x) * scale;
    into[1] = (middle.y - row - 0.5) * scale;
    into[2] = -distance;
  };
  const [here, there] = [new Float64Array(3), new Float64Array(3)];

  const openness = new Float32Array(columns * rows).fill(1);
  for (let cell = 0; cell < openness.length; cell += 1) {
    if (triangles[cell] === 0) continue;
    const column = cell % columns;
    const row = Math.floor(cell / columns);
    place(here, column, row, nearness[cell]!);
    normalAt(normal, triangles[cell]! - 1, column + 0.5, row + 0.5);
    const nx = normal[0]! * right[0] + normal[1]! * right[1] + normal[2]! * right[2];
    const ny = normal[0]! * up[0] + normal[1]! * up[1] + normal[2]! * up[2];
    const nz = normal[0]! * direction[0] + normal[1]! * direction[1] + normal[2]! * direction[2];
    const reach = (2 * radius * (isPerspective ? -here[2]! : 1)) / focalLength;
    const turn = ((column % PATTERN) * PATTERN + (row % PATTERN)) / PATTERN ** 2;

    let covered = 0;
    for (let sample = 0; sample < samples; sample += 1) {
      const angle = (sample * 0.618034 + turn) * 2 * Math.PI;
      const away = radius * Math.sqrt((sample + 0.5) / samples);
      const otherColumn = Math.round(column + Math.cos(angle) * away);
      const otherRow = Math.round(row + Math.sin(angle) * away);
      const isOutside =
        otherColumn < 0 || otherColumn >= columns || otherRow < 0 || otherRow >= rows;
      const near = isOutside ? 0 : nearness[otherRow * columns + otherColumn]!;
      if (near === 0) continue;
      place(there, otherColumn, otherRow, near);
      const dx = there[0]! - here[0]!;
      const dy = there[1]! - here[1]!;
      const dz = there[2]! - here[2]!;
      const distance = Math.sqrt(dx * dx + dy * dy + dz * dz) || 1;
      const rise = (dx * nx + dy * ny + dz * nz) / distance;
      // What stands far before the surface casts no shadow on it.
      covered += Math.max(0, rise - 0.1) * Math.max(0, 1 - (distance / reach) ** 2);
    }
    openness[cell] = Math.max(0, 1 - (2 * intensity * covered) / samples);
  }

  const smooth = smoothen(openness, columns, rows);
  return (x, y) =>
    smooth[Math.floor(y / PIXELS_PER_CELL) * columns + Math.floor(x / PIXELS_PER_CELL)]!;
}

/** Each cell becomes the mean of a square that holds every direction of the pattern once. */
function smoothen(cells: Float32Array, columns: number, rows: number): Float32Array {
  const across = new Float32Array(cells.length);
  const smooth = new Float32Array(cells.length);
  for (let cell = 0; cell < cells.length; cell += 1) {
    across[cell] = meanAround(cells, cell, cell % columns, columns, 1);
  }
  for (let cell = 0; cell < cells.length; cell += 1) {
    smooth[cell] = meanAround(across, cell, Math.floor(cell / columns), rows, columns);
  }
  return smooth;
}

/** The mean along one line of cells, in which the cell has a place. */
function meanAround(
  cells: Float32Array,
  cell: number,
  place: number,
  length: number,
  stride: number,
): number {
  let sum = 0;
  for (let step = -1; step < PATTERN - 1; step += 1) {
    const inside = Math.min(Math.max(place + step, 0), length - 1) - place;
    sum += cells[cell + inside * stride]!;
  }
  return sum / PATTERN;
}
