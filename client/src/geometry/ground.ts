/*
 * Builds the lines that lie around the origin: a square grid in the plane z = 0 and three coloured
 * axes. Both collect plain lists of numbers and pass them with a material to one helper, which
 * makes the geometry. Each call makes new geometry and materials, which the caller has to dispose
 * of.
 */
import {
  BufferAttribute,
  BufferGeometry,
  Color,
  Group,
  LineBasicMaterial,
  LineSegments,
} from 'three';

const MOST_LINES = 60; // across; more would be a surface
const SUBDIVISIONS = 10;

/** Lines on the ground, a round number of the unit apart. */
export function createGrid(radius: number, metresPerUnit: number): LineSegments {
  // Rounds up to a power of ten units: a radius of 0.1 m in mm gives 6.67, so 10 mm, and 20 lines
  // on each side reach 0.2 m. The radius must be above 0, or the logarithm has no finite value.
  const spacing =
    metresPerUnit * 10 ** Math.ceil(Math.log10((4 * radius) / metresPerUnit / MOST_LINES));
  // Whole groups of ten, so that the outermost lines are strong ones.
  const count = Math.ceil((2 * radius) / spacing / SUBDIVISIONS) * SUBDIVISIONS;
  const reach = count * spacing;
  const positions: number[] = [];
  const colors: number[] = [];
  for (let line = -count; line <= count; line += 1) {
    const at = line * spacing;
    positions.push(at, -reach, 0, at, reach, 0, -reach, at, 0, reach, at, 0);
    const strength = line % SUBDIVISIONS === 0 ? 0.6 : 0.25;
    for (let corner = 0; corner < 4; corner += 1) colors.push(0.5, 0.5, 0.5, strength);
  }
  const material = new LineBasicMaterial({
    vertexColors: true,
    transparent: true,
    depthWrite: false,
  });
  return linesOf(positions, colors, material);
}

export const axisColors = ['#d8504a', '#4c9a52', '#4a7fd0'];

/** The axes through the origin: x is red, y green and z blue. */
export function createAxes(length: number): Group {
  const axes = new Group();
  for (const [axis, color] of axisColors.entries()) {
    const end = [0, 0, 0].with(axis, length);
    const material = new LineBasicMaterial({ color: new Color(color) });
    axes.add(linesOf([0, 0, 0, ...end], undefined, material));
  }
  return axes;
}

function linesOf(
  positions: number[],
  colors: number[] | undefined,
  material: LineBasicMaterial,
): LineSegments {
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(new Float32Array(positions), 3));
  if (colors) geometry.setAttribute('color', new BufferAttribute(new Float32Array(colors), 4));
  return new LineSegments(geometry, material);
}
