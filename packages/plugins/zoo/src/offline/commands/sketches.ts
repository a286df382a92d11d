/*
 * Turns sketch commands into planes, paths and regions of the scene. Entering sketch mode stores a
 * frame, and perhaps a solid's face, on the engine; a path takes both over when it starts, so the
 * mode has to be entered first. Pen moves and segments then change the path in place. To make a
 * region, the path's segments are arranged into faces, one face is chosen, and its curves get new
 * ids that are mapped back to the segments they came from.
 */
import { cross, normalize } from '@zorlen/kinematics/vectors';
import type { OfflineEngine, SketchTarget } from '../offline-engine.ts';
import { sketchFrameOf, type IdTable, type PathEntity, type RegionEntity } from '../entities.ts';
import { badRequest } from '../errors.ts';
import { frameFromNormal, globalFrame, toVector } from '../frames.ts';
import { faceFrame, requireFace, warnOfCopies } from '../lookups.ts';
import type { Edge, Face } from '../native-types.ts';
import { ShapeMap } from '../shape-map.ts';
import { buildSegment } from '../sketch/draw-segment.ts';
import { pathFaces, regionAtPoint } from '../sketch/regions.ts';
import { isSamePoint } from '../sketch/segments.ts';
import { selectRegion } from '../sketch/select-region.ts';
import type { SegmentPieces } from '../sketch/wires.ts';
import { orientedFaceEdges } from '../topology/walks.ts';
import type { Command, CommandHandlers } from './command-types.ts';

/** Planes, paths and what they enclose. */
export function sketchCommands(engine: OfflineEngine): CommandHandlers {
  const { oc, scene } = engine;

  return {
    make_plane(id, { origin, x_axis: xAxis, y_axis: yAxis, hide }) {
      // The given y axis only fixes the plane and its side. The y that is stored is computed
      // again, so the frame is square even if the input isn't: x (1,0,0) with y (1,1,0) gives z
      // (0,0,1) and y (0,1,0).
      const x = normalize(toVector(xAxis));
      const z = normalize(cross(x, toVector(yAxis)));
      const frame = { origin: toVector(origin), x, y: cross(z, x), z };
      scene.add({ kind: 'plane', id, frame, hidden: hide ?? false });
    },
    enable_sketch_mode(id, command) {
      // Leaving sketch mode doesn't reset this, so a path that starts afterwards still gets the
      // last target.
      engine.sketchFrame = sketchTargetOf(engine, command);
      warnOfCopies(engine, id, command.entity_id);
    },
    sketch_mode_disable() {
      // Paths are drawn on in their own frames.
    },
    start_path(id) {
      // Without a target the path lies in the global frame and has no `onFace`, so a later
      // extrusion finds no solid to merge with.
      const { frame = globalFrame, onFace } = engine.sketchFrame ?? {};
      const origin = { x: 0, y: 0 };
      scene.add({
        kind: 'path',
        id,
        hidden: false,
        frame,
        segments: [],
        pen: origin,
        subpathStart: origin,
        holes: [],
        ...(onFace && { onFace }),
      });
    },
    move_path_pen(_id, { path: pathId, to: { x, y } }) {
      const path = scene.getPath(pathId);
      // Pen and start are one object here. A move has to replace the pen, since changing its
      // coordinates in place would shift the start as well.
      path.pen = { x, y };
      path.subpathStart = path.pen;
    },
    extend_path(id, { path: pathId, segment }) {
      const path = scene.getPath(pathId);
      const drawn = buildSegment(oc, path, id, segment);
      if (drawn) path.segments.push(drawn);
    },
    close_path(id, { path_id: pathId }) {
      const path = scene.getPath(pathId);
      // A closing line is drawn only if there is a gap. With the pen at (10,0) and the start at
      // (0,0) a line back to (0,0) is added; with both at the same point nothing is, which avoids
      // an edge without length.
      if (!isSamePoint(path.pen, path.subpathStart)) {
        const end = { ...path.subpathStart, z: 0 };
        const drawn = buildSegment(oc, path, id, { type: 'line', end, relative: false });
        if (drawn) path.segments.push(drawn);
      }
      return { face_id: engine.mint() };
    },
    solid2d_add_hole(_id, { object_id: objectId, hole_id: holeId }) {
      const hole = scene.getPath(holeId);
      // The hole is held by reference and is hidden, not removed, so it can still be found by its
      // own id.
      scene.getPath(objectId).holes.push(hole);
      hole.hidden = true;
    },
    create_region(id, command) {
      const path = scene.getPath(command.object_id);
      const arrangement = pathFaces(oc, path);
      const face = selectRegion(oc, arrangement, {
        segment: command.segment,
        intersectionSegment: command.intersection_segment,
        intersectionIndex: command.intersection_index ?? -1,
        isClockwise: command.curve_clockwise ?? false,
      });
      return { region_mapping: addRegion(engine, id, path, face, arrangement.pieces) };
    },
    create_region_from_query_point(id, { object_id: objectId, query_point: point }) {
      const path = scene.getPath(objectId);
      const arrangement = pathFaces(oc, path);
      const face = regionAtPoint(oc, arrangement, path, point);
      return { region_mapping: addRegion(engine, id, path, face, arrangement.pieces) };
    },
  };
}

/**
 * Tries three meanings of the id in turn: an entity that isn't a solid gives its own frame, or the
 * global one if it has none; a face of a solid gives the frame of that face; anything else, a
 * whole solid included, needs the normal from the command and gets a plane through the scene's
 * origin.
 */
function sketchTargetOf(
  engine: OfflineEngine,
  { entity_id: entityId, planar_normal: normal }: Command<'enable_sketch_mode'>,
): SketchTarget {
  const { scene } = engine;
  const entity = scene.entities.get(entityId);
  if (entity && entity.kind !== 'solid') {
    return { frame: sketchFrameOf(entity) ?? globalFrame, entityId };
  }
  const owner = entity ? undefined : scene.ownerOf(entityId);
  if (owner) {
    const face = requireFace(owner, entityId);
    const frame = faceFrame(engine, owner, entityId, face);
    // `commitSweep` reads `onFace` to find the solid that an extrusion joins or cuts.
    return { frame, entityId, onFace: { solidId: owner.id, faceId: entityId } };
  }
  if (!normal) throw badRequest(noSuchFace);
  return { frame: frameFromNormal([0, 0, 0], toVector(normal)), entityId };
}

// The library sends a chamfer only when its result is used.
const noSuchFace =
  'The body has no such face. The face of a chamfer is on the body that "chamfer" returns: sketch on that one.';

/** Makes an enclosed face an entity of its own. Tells from which segment each of its curves came. */
function addRegion(
  { oc, mint, scene }: OfflineEngine,
  id: string,
  { frame, onFace, segments }: PathEntity,
  face: Face,
  pieces: SegmentPieces,
): Record<string, string> {
  // Arranging can split a segment into several edges, so the table leads from each edge back to
  // its segment. An edge listed under two segments keeps the first.
  const segmentOf = new ShapeMap<Edge, string>(oc);
  for (const [segmentId, edges] of pieces) {
    for (const edge of edges) segmentOf.getOrInsertComputed(edge, () => segmentId);
  }
  const taken = new ShapeMap<Edge, string>(oc);
  const curves: IdTable<Edge> = new Map();
  const mapping: Record<string, string> = {};
  for (const edge of orientedFaceEdges(oc, face)) {
    const segmentId = segmentOf.get(edge);
    // Edges that come from no segment get no id, and an edge that the face uses twice gets only
    // one.
    if (segmentId === undefined || taken.has(edge)) continue;
    const curveId = taken.getOrInsertComputed(edge, mint);
    curves.set(curveId, edge);
    mapping[curveId] = segmentId;
  }
  // Goes by the order in which the segments were drawn, not by the order of the edges round the
  // face. If the path has s1, s2 and s3 and the face is bounded by s3 and s2, the result is a
  // curve of s2. It is undefined if no curve has a segment.
  const firstCurveId = segments
    .map((segment) => curves.keys().find((curveId) => mapping[curveId] === segment.id))
    .find((curveId) => curveId !== undefined);
  const region: RegionEntity = {
    kind: 'region',
    id,
    hidden: false,
    frame,
    face,
    curves,
    firstCurveId,
    ...(onFace && { onFace }),
  };
  scene.add(region);
  return mapping;
}
