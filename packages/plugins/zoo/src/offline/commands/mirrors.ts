/*
 * Mirrors sketches and bodies and answers with an entry for each id. For sketches, a line is
 * turned into a mirror plane that stands upright on the sketch, so that the image stays in the
 * sketch's own plane. A path is then extended in place and keeps its id, while other entities are
 * copied. Mirroring across a plane, an axis or an edge copies the entities whatever their kind,
 * and uses a line in another way: as the normal of the mirror plane.
 */
import { cross, normalize } from '@zorlen/kinematics/vectors';
import type { OfflineEngine } from '../offline-engine.ts';
import { sketchFrameOf, type OfflineSegment, type PathEntity } from '../entities.ts';
import { badRequest } from '../errors.ts';
import {
  directionInScene,
  globalFrame,
  pointInScene,
  toVector,
  type OfflineFrame,
} from '../frames.ts';
import { anyEdge, commandEdge, edgeFromSpecifier, lineAlongCap } from '../lookups.ts';
import type { Edge, Transformation } from '../native-types.ts';
import { planeMirror, typed, type Axis } from '../native-values.ts';
import { orientOutward } from '../orientation.ts';
import { chordOf, tangentAtEnd } from '../sketch/segments.ts';
import { placing, planarPlacing, transformEntity, type EntityChange } from '../transforms.ts';
import type { Answer, Command, CommandHandlers } from './command-types.ts';
import { childIdsOf, freshIds } from './patterns.ts';

type MirrorAcross = Command<'entity_mirror_across'>['across'];
type MirrorAnswer = Required<Answer<'entity_mirror'>>;

/** Mirrored sketches and bodies. */
export function mirrorCommands(engine: OfflineEngine): CommandHandlers {
  const { oc, mint, scene } = engine;

  return {
    // The point and the axis count along the frame of each sketch, so the same numbers can mean a
    // different line for each id.
    entity_mirror: (_id, { ids, axis, point }) =>
      mirrorSketches(engine, ids, (frame) => ({
        origin: pointInScene(frame, point),
        direction: normalize(directionInScene(frame, axis)),
      })),
    // The line comes from an edge, so it is the same for all the sketches, whatever their frames.
    entity_mirror_across_edge(_id, command) {
      const line = chordOf(oc, commandEdge(engine, command));
      return mirrorSketches(engine, command.ids, () => line);
    },
    entity_mirror_across(_id, { ids, across }) {
      const change = placing(oc, reflectionAcross(engine, across));
      const copies = ids.map((id) => {
        const copyId = mint();
        // Each copy gets a renaming of its own. One that was shared would give the children of two
        // copies the same ids.
        const copy = transformEntity(scene.get(id), copyId, change, freshIds(engine));
        // A reflection reverses the sense of a solid's faces, so they have to be made to point
        // outward again.
        if (copy.kind === 'solid') copy.shape = orientOutward(oc, copy.shape);
        scene.add(copy);
        return { object_id: copyId, faces: [], edges: [] };
      });
      return { entity_face_edge_ids: copies };
    },
  };
}

/** Mirrors sketches within their planes across the line that is given for each. */
function mirrorSketches(
  engine: OfflineEngine,
  ids: readonly string[],
  lineIn: (frame: OfflineFrame) => Axis,
): MirrorAnswer {
  const { oc, mint, scene } = engine;
  const answers = ids.map((id) => {
    const entity = scene.get(id);
    const frame = sketchFrameOf(entity) ?? globalFrame;
    const { origin, direction } = lineIn(frame);
    // The mirror plane holds both the line and the sketch's normal. With z as (0, 0, 1) and the
    // line along (1, 0, 0), the normal is (0, 1, 0), and a point at (3, 2) lands at (3, -2). The
    // line mustn't run along the sketch's normal, for which the cross product is zero.
    const normal = normalize(cross(frame.z, direction));
    const change = placing(oc, planeMirror(oc, origin, normal));
    if (entity.kind === 'path') {
      // The answer names the path itself, and only the new segments are listed as its edges.
      return { object_id: entity.id, faces: [], edges: appendMirrored(engine, entity, change) };
    }
    const copy = transformEntity(entity, mint(), change);
    const edges = childIdsOf(copy);
    if (entity.kind === 'region') scene.noteSketchCopy(entity.id, edges);
    scene.add(copy);
    return { object_id: copy.id, faces: [], edges };
  });
  return { entity_face_edge_ids: answers };
}

/** An open path that ends on the line goes on as its own mirror image. Gives the ids of the new segments. */
function appendMirrored(
  { oc, mint }: OfflineEngine,
  path: PathEntity,
  change: EntityChange,
): string[] {
  const { frame, segments, holes } = path;
  const { point } = planarPlacing(frame, frame, change);
  // Mirrored segments run backwards, so that the drawing goes on without a gap. A path from A over
  // B to C, with C on the line, continues from C to the image of B and then to that of A.
  const mirrored = segments.toReversed().map((segment): OfflineSegment => {
    // The edge is reversed along with its start and end. Its new end is the image of the old
    // start, so the tangent there has to be taken from the new edge and can't be the old end's.
    const edge = typed(oc, change.shape(segment.edge).shape.Reversed()) as Edge;
    return {
      id: mint(),
      edge,
      start: point(segment.end),
      end: point(segment.start),
      endTangent: tangentAtEnd(oc, frame, edge),
    };
  });
  // Added only once all the images have been made, since they are made from this same list.
  segments.push(...mirrored);
  holes.push(...holes.map((hole) => transformEntity(hole, mint(), change)));
  // Drawing goes on from the image of the path's first point. A path without segments keeps its
  // pen where it was.
  path.pen = mirrored.at(-1)?.end ?? path.pen;
  return mirrored.map(({ id }) => id);
}

/** Bodies are mirrored in a plane. That of a line stands square on it where it starts. */
function reflectionAcross(engine: OfflineEngine, across: MirrorAcross): Transformation {
  const { oc, scene } = engine;
  if ('plane' in across) {
    const entity = scene.find(across.plane.id);
    const frame = entity && sketchFrameOf(entity);
    if (!frame) throw badRequest('Mirror plane not found');
    // Any entity with a sketch frame will do here, not just a plane. The z axis of the frame is
    // the normal.
    return planeMirror(oc, frame.origin, frame.z);
  }
  const { origin, direction } = lineOf(engine, across);
  // The direction is the normal: a line that starts at (0, 0, 5) and runs along z takes a point at
  // height 7 to height 3.
  return planeMirror(oc, origin, direction);
}

function lineOf(engine: OfflineEngine, across: Exclude<MirrorAcross, { plane: object }>): Axis {
  // An axis is given in the scene's own coordinates, and unlike those for sketches it isn't read
  // in any frame.
  if ('axis' in across) {
    const { point, axis } = across.axis;
    return { origin: toVector(point), direction: normalize(toVector(axis)) };
  }
  const edge =
    'edge' in across
      ? anyEdge(engine, across.edge.id)
      : edgeFromSpecifier(engine, across.edge_reference.reference);
  return lineAlongCap(engine, edge);
}
