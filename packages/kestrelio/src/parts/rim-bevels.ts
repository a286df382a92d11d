/*
 * Covers a selection of edges with whole rims and makes one cutting solid for each. Edges are
 * matched by identity, and those of a finished rim are struck off, so a rim is handled once
 * however many of its edges were selected. A single edge that fits no complete rim, or a rim with
 * uneven sides, makes the whole answer null.
 */
import '../sketches/solids.ts';
import '../sketches/tapers.ts';
import { k } from '../kernel/module.ts';
import { _fromWires } from '../sketches/regions.ts';
import { Edge } from '../topology/edge.ts';
import type { Face } from '../topology/face.ts';
import type { Wire } from '../topology/wire.ts';
import { type BevelTool, _orNull } from './bevels.ts';
import { type SetBack, _setBackOn } from './round-room.ts';
import { _straightWall } from './wall-openings.ts';

/**
 * What bevels whole rims of flat faces whose walls stand upright, outlines as well as holes: the difference between an
 * upright and a leaning extrusion of the rim. Null where other edges are to be bevelled too. The kernel itself fails at
 * outlines of many short sides.
 */
export function _rimBevels(
  edges: readonly Edge[],
  setbacks: readonly SetBack[],
): BevelTool[] | null {
  // Setbacks run parallel to the edges, so both lists must have the same order and length.
  const sizes = new Map(edges.map((edge, at) => [edge._identity(), setbacks[at]!]));
  const left = new Set(sizes.keys());
  const tools: BevelTool[] = [];
  for (const edge of edges) {
    if (!left.has(edge._identity())) continue;
    // An edge may border two flat faces, and the first loop whose edges are all still unhandled
    // wins.
    const rim = edge
      .faces()
      .filter((face) => face.isPlanar)
      .flatMap(rimsOf)
      .find((one) => {
        const ids = one.edges.map((part) => part._identity());
        return ids.includes(edge._identity()) && ids.every((id) => left.has(id));
      });
    const tool = rim && bevelAlong(rim, sizes);
    if (!tool) return null;
    tools.push(tool);
    for (const part of rim.edges) left.delete(part._identity());
  }
  return tools;
}

interface FaceRim {
  readonly face: Face;
  readonly wire: Wire;
  readonly edges: readonly Edge[];
  readonly isHole: boolean;
}

const rimsOf = (face: Face): FaceRim[] => {
  const wires = face.wires();
  // Loops and wires are paired by index, with the outline first and the holes after it.
  return k.face_boundary_loops(face._f).map((loop, at) => ({
    face,
    wire: wires[at]!,
    edges: loop.map(([item]) => Edge._of(face._owner, item)),
    isHole: at > 0,
  }));
};

function bevelAlong(
  { face, wire, edges, isHole }: FaceRim,
  sizes: ReadonlyMap<string, SetBack>,
): BevelTool | null {
  const normal = face.normalAt();
  const sides = edges.map((edge) => {
    const wall = edge.faces().find(({ _f }) => _f !== face._f);
    const setback = sizes.get(edge._identity())!;
    return {
      edge,
      wall,
      inward: _setBackOn(face, setback),
      down: wall && _setBackOn(wall, setback),
    };
  });
  // One taper serves the whole rim, so every side must match the first in both setbacks.
  const { inward, down } = sides[0]!;
  const isEven = sides.every(
    (one) =>
      one.wall &&
      one.inward === inward &&
      one.down === down &&
      one.edge.convexity === 'convex' &&
      _straightWall(one.edge, one.wall, normal, one.down!),
  );
  if (!isEven || !down) return null;
  return _orNull(() => {
    const outline = _fromWires([wire], face.plane);
    // The plane of the outline may face against the face's normal, and extrusions follow the
    // plane, so their sign is corrected here.
    const side = outline.plane.zDir.dot(normal) > 0 ? 1 : -1;
    // Equal setbacks give 45 degrees, and −45 for a hole, which has to widen towards the face.
    const taper = ((isHole ? -1 : 1) * Math.atan2(inward, down) * 180) / Math.PI;
    const leaning = outline.translate(normal.mul(-down)).extrude(side * down, { taper });
    const upright = outline.extrude(-side * down);
    // Both solids fill the same layer below the face. The leaning one is the narrower for an
    // outline and the wider for a hole, so the order of the cut swaps to leave the ring to be
    // removed.
    const tool = isHole ? leaning.cut(upright) : upright.cut(leaning);
    return { tool, volume: tool.volume, fills: false };
  });
}
