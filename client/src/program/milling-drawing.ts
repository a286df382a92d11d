import {
  Box3,
  BufferAttribute,
  BufferGeometry,
  ConeGeometry,
  Group,
  LineBasicMaterial,
  LineSegments,
  Mesh,
  MeshBasicMaterial,
  Vector3,
} from 'three';
import { createAxes, createGrid } from '../geometry/ground.ts';
import { rgbOf } from './colors.ts';
import type { MillingPath } from './milling-path.ts';
import type { ProgramDrawing } from './program-view.ts';

export const rapidColor = '#8b939c';
/** None of them is the colour of an axis. */
const bitColors = ['#e8762c', '#a866c8', '#e0b020', '#35a0a0', '#8a5a3c'] as const;

/** The colour of what a bit cuts; `index` is its place among the program's bits. */
export const colorOfBit = (index: number): string => bitColors[index % bitColors.length]!;

/** Draws a milling program up to one of its moves, with the work zero and the bit. */
export function drawMilling(path: MillingPath): ProgramDrawing {
  const cuts = drawPieces(path, 0);
  const rapids = drawPieces(path, 1);
  rapids.lines.renderOrder = -1; // the way out of a hole lies on the way into it
  rapids.lines.material.depthWrite = false;
  const bounds = boundsOf(path.pieces.positions);
  const size = bounds.getSize(new Vector3()).length() || 1;
  const farthest = Math.max(bounds.min.length(), bounds.max.length()) || 1;
  const bit = drawBit(size / 30);
  const grid = createGrid(farthest, 1);
  grid.position.z = -size / 1000; // or it would hide the axes, which lie in it
  return {
    group: new Group().add(grid, createAxes(size / 6), cuts.lines, rapids.lines, bit),
    bounds,
    showUntil(move, showsWays) {
      cuts.lines.geometry.setDrawRange(0, cuts.ends[move] ?? 0);
      rapids.lines.geometry.setDrawRange(0, rapids.ends[move] ?? 0);
      rapids.lines.visible = showsWays;
      const last = (path.moves[move]?.pieceEnd ?? 0) - 1;
      bit.visible = last >= 0;
      if (last < 0) return;
      bit.position.fromArray(path.pieces.positions, last * 6 + 3);
      const fitted = path.bits.findLastIndex(({ firstMove }) => firstMove <= move);
      bit.material.color.set(colorOfBit(fitted));
    },
  };
}

/** The cuts or the rapid moves, and the vertex at which those of each move end. */
function drawPieces({ pieces, moves, bits }: MillingPath, areRapid: 0 | 1) {
  const count = pieces.areRapid.reduce((sum, one) => sum + (one === areRapid ? 1 : 0), 0);
  const positions = new Float32Array(count * 6);
  const colors = new Uint8Array(count * 6);
  let piece = 0;
  let vertex = 0;
  let bit = 0;
  let color = rgbOf(areRapid ? rapidColor : colorOfBit(bit));
  const ends = moves.map(({ pieceEnd }, move) => {
    if (bits[bit + 1]?.firstMove === move) {
      bit += 1;
      if (!areRapid) color = rgbOf(colorOfBit(bit));
    }
    for (; piece < pieceEnd; piece += 1) {
      if (pieces.areRapid[piece] !== areRapid) continue;
      positions.set(pieces.positions.subarray(piece * 6, piece * 6 + 6), vertex * 3);
      colors.set(color, vertex * 3);
      colors.set(color, vertex * 3 + 3);
      vertex += 2;
    }
    return vertex;
  });
  const geometry = new BufferGeometry();
  geometry.setAttribute('position', new BufferAttribute(positions, 3));
  geometry.setAttribute('color', new BufferAttribute(colors, 3, true));
  return { lines: new LineSegments(geometry, new LineBasicMaterial({ vertexColors: true })), ends };
}

/** A pin whose tip is where the bit's is. */
function drawBit(height: number) {
  const pin = new ConeGeometry(height / 4, height, 16);
  pin.rotateX(-Math.PI / 2).translate(0, 0, height / 2);
  return new Mesh(pin, new MeshBasicMaterial());
}

/** The work zero belongs to the picture: people measure from there. */
function boundsOf(positions: Float32Array): Box3 {
  const bounds = new Box3(new Vector3(), new Vector3());
  const corner = new Vector3();
  for (let at = 0; at < positions.length; at += 3) {
    bounds.expandByPoint(corner.fromArray(positions, at));
  }
  return bounds;
}
