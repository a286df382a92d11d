/*
 * Turns a toolpath into three.js objects: thin, dimmed lines for the layers below, and flat bands
 * for the layer that is looked at. The lines of all layers are built once, and moving through them
 * only changes how many vertices are drawn. Bands and ways belong to a single layer and are built
 * anew at each showUntil. isPrinted decides for all of them which segments count as printed, so a
 * segment is drawn either as a line and band or as a way.
 */
import { featureKinds, type FeatureKind, type Toolpath } from '@zorlen/slicer-plugin/toolpath';
import {
  Box3,
  BufferAttribute,
  BufferGeometry,
  Color,
  DoubleSide,
  Group,
  LineBasicMaterial,
  LineSegments,
  Mesh,
  MeshBasicMaterial,
  Vector3,
} from 'three';
import { createGrid } from '../geometry/ground.ts';
import { rgbOf } from './colors.ts';
import { disposeAll, type ProgramDrawing } from './program-view.ts';

/** The colours that other slicers have too, so that people needn't learn them anew. */
export const kindColors: Readonly<Record<FeatureKind, string>> = {
  'outer-wall': '#e8762c',
  'inner-wall': '#f2c230',
  infill: '#b0413e',
  bridge: '#4a7fd0',
  ironing: '#c07ad0',
  support: '#4fa36b',
  'support-interface': '#2c7a4b',
  skirt: '#35908c',
  brim: '#35908c',
  purge: '#7d8790',
  unknown: '#98a1aa',
};

/** The width of lines, in millimetres, where the program doesn't tell it. */
const USUAL_WIDTH = 0.45;
/** Lower layers are there for the shape; the one on top is looked at. */
const DIMMED = 0.55;

/** Draws a print program up to one of its layers, and that one as wide as it will be printed. */
export function drawPrint(toolpath: Toolpath): ProgramDrawing {
  const { lines, ends, bounds } = drawLines(toolpath);
  // Where nothing is printed, the bounds are empty and their size is 0, so 1 stands in. The grid's
  // place is rounded to tens: a middle at X 128 puts it at 130.
  const reach = bounds.getSize(new Vector3()).length() / 2 || 1;
  const grid = createGrid(reach, 1);
  const middle = bounds.getCenter(new Vector3());
  grid.position.set(Math.round(middle.x / 10) * 10, Math.round(middle.y / 10) * 10, 0);
  const top = new Group();
  return {
    group: new Group().add(grid, lines, top),
    bounds,
    // Lines are drawn up to the end of the layer before, as the bands draw this one; layer 0 has
    // none before it, hence 0. The former bands and ways must be disposed of first, or their
    // buffers would pile up on the graphics card with each move of the slider.
    showUntil(layer, showsWays) {
      lines.geometry.setDrawRange(0, ends[layer - 1] ?? 0);
      disposeAll(top);
      top.add(drawBeads(toolpath, layer));
      if (showsWays) top.add(drawWays(toolpath, layer));
    },
  };
}

/**
 * In the order of featureKinds, because the toolpath stores a kind as its index there.
 */
const rgbOfKinds = featureKinds.map((kind) => rgbOf(kindColors[kind]));

/**
 * Each segment has six numbers, its start and its end as X, Y, Z; segment 2 starts at 12 and ends
 * at 15. Filament that is pushed out while the nozzle stands still or only rises leaves no line.
 * Thus a printed segment has a length above 0 in the plane, by which drawBeads divides.
 */
function isPrinted({ columns: { positions, extrusion } }: Toolpath, segment: number): boolean {
  const at = segment * 6;
  const isMoved = positions[at] !== positions[at + 3] || positions[at + 1] !== positions[at + 4];
  return extrusion[segment]! > 0 && isMoved;
}

/** All printed lines, in the order of their layers. */
function drawLines(toolpath: Toolpath) {
  const { columns, segmentCount, layers } = toolpath;
  // Counted beforehand, as typed arrays can't grow. A line has two vertices of three numbers each,
  // so positions and colours both take six.
  let count = 0;
  for (let segment = 0; segment < segmentCount; segment += 1) {
    if (isPrinted(toolpath, segment)) count += 1;
  }
  const positions = new Float32Array(count * 6);
  const colors = new Uint8Array(count * 6);
  const bounds = new Box3();
  const corner = new Vector3();
  let vertex = 0;
  // Gives for each layer the vertex count up to its end: layers with 3 and 2 printed lines give 6
  // and 10. An empty layer repeats the number before it.
  const ends = layers.map(({ firstSegment, segmentCount: ofLayer }) => {
    for (let segment = firstSegment; segment < firstSegment + ofLayer; segment += 1) {
      if (!isPrinted(toolpath, segment)) continue;
      positions.set(columns.positions.subarray(segment * 6, segment * 6 + 6), vertex * 3);
      const color = rgbOfKinds[columns.kinds[segment]!]!;
      colors.set(color, vertex * 3);
      colors.set(color, vertex * 3 + 3);
      // Only printed lines widen the bounds, so a far travel doesn't make the print look small.
      bounds.expandByPoint(corner.fromArray(positions, vertex * 3));
      bounds.expandByPoint(corner.fromArray(positions, vertex * 3 + 3));
      vertex += 2;
    }
    return vertex;
  });
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(positions, 3));
  geometry.setAttribute('color', new BufferAttribute(colors, 3, true));
  const material = new LineBasicMaterial({ vertexColors: true });
  material.color.setScalar(DIMMED);
  return { lines: new LineSegments(geometry, material), ends, bounds };
}

/** The layer's lines as the bands that they will be. */
function drawBeads(toolpath: Toolpath, index: number): Mesh {
  const { columns, layers } = toolpath;
  const { firstSegment = 0, segmentCount = 0 } = layers[index] ?? {};
  const positions: number[] = [];
  const colors: number[] = [];
  const corners: number[] = [];
  for (let segment = firstSegment; segment < firstSegment + segmentCount; segment += 1) {
    if (!isPrinted(toolpath, segment)) continue;
    const [x0 = 0, y0 = 0, z0 = 0, x1 = 0, y1 = 0, z1 = 0] = columns.positions.subarray(
      segment * 6,
    );
    const half = (columns.widths[segment]! || USUAL_WIDTH) * 0.46; // a gap shows where one line ends
    const length = Math.hypot(x1 - x0, y1 - y0);
    // The direction turned by a right angle and cut to half the width. With the usual width, half
    // is 0.207, and a line from 0, 0 to 10, 0 gives 0, -0.207: the band reaches from Y -0.207 to
    // 0.207.
    const [dx, dy] = [((y1 - y0) / length) * half, ((x0 - x1) / length) * half];
    const first = positions.length / 3;
    positions.push(x0 + dx, y0 + dy, z0, x0 - dx, y0 - dy, z0);
    positions.push(x1 + dx, y1 + dy, z1, x1 - dx, y1 - dy, z1);
    for (let side = 0; side < 4; side += 1) colors.push(...rgbOfKinds[columns.kinds[segment]!]!);
    // Two triangles that share the edge between the second and third corner. Seen from above they
    // run clockwise, which three.js takes for the back, so the material has to be double-sided.
    corners.push(first, first + 1, first + 2, first + 2, first + 1, first + 3);
  }
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(new Float32Array(positions), 3));
  geometry.setAttribute('color', new BufferAttribute(new Uint8Array(colors), 3, true));
  geometry.setIndex(corners);
  return new Mesh(geometry, new MeshBasicMaterial({ vertexColors: true, side: DoubleSide }));
}

function drawWays(toolpath: Toolpath, index: number): LineSegments {
  const { columns, layers } = toolpath;
  const { firstSegment = 0, segmentCount = 0 } = layers[index] ?? {};
  const positions: number[] = [];
  for (let segment = firstSegment; segment < firstSegment + segmentCount; segment += 1) {
    if (isPrinted(toolpath, segment)) continue;
    positions.push(...columns.positions.subarray(segment * 6, segment * 6 + 6));
  }
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(new Float32Array(positions), 3));
  return new LineSegments(geometry, new LineBasicMaterial({ color: new Color('#3f6fd8') }));
}
