import '../sketches/solids.ts';
import '../sketches/tapers.ts';
import type { Edge } from '../topology/edge.ts';
import type { Face } from '../topology/face.ts';
import { type BevelTool, _orNull } from './bevels.ts';
import { type SetBack, _setBackOn } from './round-room.ts';
import { _straightWall } from './wall-openings.ts';

/**
 * What bevels all edges around flat faces whose walls stand upright: the layer below such a face, less what a leaning
 * extrusion leaves of it. Null where other edges are to be bevelled too. The kernel itself fails at outlines of many short
 * sides.
 */
export function _rimBevels(
  edges: readonly Edge[],
  setbacks: readonly SetBack[],
): BevelTool[] | null {
  const sizes = new Map(edges.map((edge, at) => [edge._identity(), setbacks[at]!]));
  const left = new Set(sizes.keys());
  const tools: BevelTool[] = [];
  for (const edge of edges) {
    if (!left.has(edge._identity())) continue;
    const face = edge
      .faces()
      .find((one) => one.isPlanar && one.edges().every((rim) => left.has(rim._identity())));
    const tool = face && bevelAround(face, sizes);
    if (!tool) return null;
    tools.push(tool);
    for (const rim of face.edges()) left.delete(rim._identity());
  }
  return tools;
}

function bevelAround(face: Face, sizes: ReadonlyMap<string, SetBack>): BevelTool | null {
  const normal = face.normalAt();
  const rim = [...face.edges()].map((edge) => {
    const wall = edge.faces().find(({ _f }) => _f !== face._f);
    const setback = sizes.get(edge._identity())!;
    return {
      edge,
      wall,
      inward: _setBackOn(face, setback),
      down: wall && _setBackOn(wall, setback),
    };
  });
  const { inward, down } = rim[0]!;
  const isEven = rim.every(
    (one) =>
      one.wall &&
      one.inward === inward &&
      one.down === down &&
      one.edge.convexity === 'convex' &&
      _straightWall(one.edge, one.wall, normal, one.down!),
  );
  if (!isEven || !down) return null;
  return _orNull(() => {
    const outline = face.toSketch();
    const side = outline.plane.zDir.dot(normal) > 0 ? 1 : -1;
    const taper = (Math.atan2(inward, down) * 180) / Math.PI;
    const kept = outline.translate(normal.mul(-down)).extrude(side * down, { taper });
    const tool = outline.extrude(-side * down).cut(kept);
    return { tool, volume: tool.volume, fills: false };
  });
}
