/*
 * Clones entities and repeats them in patterns. Each pattern command works out a list of placement
 * steps for each copy, and one shared function applies these to the source. What happens then
 * depends on the source: an open path grows in place, a feature that was merged into a solid is
 * merged into it again, and anything else becomes a new entity. The source isn't counted among the
 * copies. The helpers for the ids of children also serve the mirror commands.
 */
import { normalize, scaled } from '@zorlen/kinematics/vectors';
import { mergeInto } from '../commit.ts';
import type { OfflineEngine } from '../offline-engine.ts';
import {
  sketchFrameOf,
  type OfflineEntity,
  type PathEntity,
  type SolidEntity,
} from '../entities.ts';
import { badRequest } from '../errors.ts';
import {
  directionInScene,
  globalFrame,
  pointInScene,
  subtract,
  toVector,
  type OfflineFrame,
} from '../frames.ts';
import { entityCenter } from '../lookups.ts';
import { rotation, translation, type Axis } from '../native-values.ts';
import {
  changeOf,
  patternTransforms,
  scaleStep,
  type PatternTransform,
  type PlacementStep,
} from '../placement-steps.ts';
import { toRadians } from '../sketch/draw-segment.ts';
import { isClosedChain } from '../sketch/wires.ts';
import {
  noChange,
  planarPlacing,
  transformEntity,
  transformPoint,
  type EntityChange,
  type RenameChild,
} from '../transforms.ts';
import type { Answer, Command, CommandHandlers } from './command-types.ts';

type CopiesAnswer = Required<Answer<'entity_linear_pattern'>>;

/** Copies of what has been built. */
export function patternCommands(engine: OfflineEngine): CommandHandlers {
  const { oc, scene } = engine;

  return {
    entity_clone(id, { entity_id: sourceId }) {
      const copy = transformEntity(scene.get(sourceId), id, noChange, freshIds(engine));
      // A clone is shown even if its source is hidden.
      scene.add({ ...copy, hidden: false });
      return { face_edge_ids: [] };
    },
    entity_get_all_child_uuids: (_id, { entity_id: id }) => ({
      entity_ids: childIdsOf(scene.get(id)),
    }),
    entity_linear_pattern(_id, { entity_id: id, axis, num_repetitions: count, spacing }) {
      const source = sourceOf(engine, id);
      const frame = sketchFrameOf(source.entity);
      // The axis is brought to length 1, so that the spacing alone sets the distance.
      const direction = normalize(frame ? directionInScene(frame, axis) : toVector(axis));
      // Numbers start at 1, as the source holds place 0: three copies with a spacing of 10 lie at
      // 10, 20 and 30.
      const steps = copyNumbers(count).map((copy) => [
        translation(oc, scaled(direction, copy * spacing)),
      ]);
      return addCopies(engine, source, steps);
    },
    entity_circular_pattern(_id, command) {
      const { num_repetitions: count, arc_degrees: arc } = command;
      const source = sourceOf(engine, command.entity_id);
      const axis = circleAxis(sketchFrameOf(source.entity), command);
      const center = entityCenter(engine, source.entity);
      // A whole turn has room for the source too. Along an arc, the last copy lies at its end.
      const degrees = arc / (Math.abs(arc) >= 360 ? count + 1 : count);
      // Three copies over 360 degrees lie at 90, 180 and 270, and over an arc of 90 degrees at 30,
      // 60 and 90. With a count of 0, the division by it does no harm, since no copy uses the
      // result.
      const steps = copyNumbers(count).map((copy) => {
        const turn = rotation(oc, axis, copy * degrees * (Math.PI / 180));
        // A copy that keeps its orientation is only moved, by as much as the turn would move the
        // center of the source.
        return command.rotate_duplicates
          ? [turn]
          : [translation(oc, subtract(transformPoint(turn, center), center))];
      });
      return addCopies(engine, source, steps);
    },
    entity_linear_pattern_transform(_id, command) {
      const source = sourceOf(engine, command.entity_id);
      const copies = patternTransforms(command);
      // The limit counts all the places asked for, also those that are then left out.
      refuseTooMany(copies.length);
      // One transform with replicate set to false drops the whole copy. Otherwise, the steps of
      // all its transforms are strung together in their order.
      const steps = copies
        .filter((transforms) => transforms.every(({ replicate }) => replicate !== false))
        .map((transforms) =>
          transforms.flatMap((transform) => patternSteps(engine, source.entity, transform)),
        );
      return addCopies(engine, source, steps);
    },
  };
}

const MOST_COPIES = 20_000; // take 10 s and 700 MB; five times as many would end the process

function refuseTooMany(count: number): void {
  if (count > MOST_COPIES) throw badRequest(`A pattern can have at most ${MOST_COPIES} copies.`);
}

function copyNumbers(count: number): number[] {
  // Checked before the list is made, so that a huge count doesn't take up memory first.
  refuseTooMany(count);
  return Array.from({ length: count }, (_, index) => index + 1);
}

/** Gives each child of a copy an id of its own, which is the same wherever the child is named. */
export function freshIds({ mint }: OfflineEngine): RenameChild {
  // Lives as long as the function that is given back, so call this once for each copy.
  const ids = new Map<string, string>();
  return (id) => ids.getOrInsertComputed(id, mint);
}

/** The language library pairs the children of a clone with those of the original by their order. */
export function childIdsOf(entity: OfflineEntity): string[] {
  switch (entity.kind) {
    case 'path':
      return entity.segments.map(({ id }) => id);
    case 'region':
      return Array.from(entity.curves.keys());
    case 'solid': {
      // An id that occurs in more than one of these is listed once, at its first place. Faces come
      // first, then edges, then the curves of the sweeps.
      const { faces, edges, sweeps } = entity;
      const curveIds = sweeps.flatMap((sweep) => sweep.curveIds);
      return Array.from(new Set([...faces.keys(), ...edges.keys(), ...curveIds]));
    }
    default:
      return [];
  }
}

interface PatternSource {
  readonly entity: OfflineEntity;
  /** The solid that the entity has become a part of. */
  readonly feature?: { readonly parent: SolidEntity; readonly cut: boolean };
}

/** What an id stands for. Programs may also repeat only what they have swept from a face of a solid. */
function sourceOf({ scene }: OfflineEngine, id: string): PatternSource {
  const entity = scene.get(id);
  // An alias may lead to a solid with another id. Only then can the id stand for a feature of that
  // solid.
  if (entity.kind !== 'solid' || entity.id === id) return { entity };
  const feature = entity.features.find(({ sourceId }) => sourceId === id);
  // The id is just another name for the whole solid.
  if (!feature) return { entity };
  const { shape, cut } = feature;
  return {
    entity: { ...entity, shape, faces: new Map(), edges: new Map(), sweeps: [], features: [] },
    feature: { parent: entity, cut },
  };
}

/** Makes a copy for each list of steps. An open path is drawn on instead. */
function addCopies(
  engine: OfflineEngine,
  { entity, feature }: PatternSource,
  copies: readonly (readonly PlacementStep[])[],
): CopiesAnswer {
  const { mint, scene } = engine;
  // Worked out for all copies before the scene or the path is changed.
  const changes = copies.map((steps) => changeOf(engine, steps));
  // Copies of an open path have no ids of their own, so the answer is empty.
  if (entity.kind === 'path' && !isClosedChain(entity.segments)) {
    appendPathCopies(engine, entity, changes);
    return { entity_face_edge_ids: [] };
  }
  if (entity.kind !== 'solid') scene.noteSketchCopy(entity.id, childIdsOf(entity));
  const ids = changes.map((change) => {
    const id = mint();
    const copy = transformEntity(entity, id, change);
    if (feature && copy.kind === 'solid') {
      // Each copy is merged with the same flag as its source. It never enters the scene as an
      // entity, so its id is made an alias of the parent, under which it can still be named.
      mergeInto(engine, feature.parent, copy, feature.cut);
      scene.alias(id, feature.parent.id);
    } else {
      scene.add(copy);
    }
    return id;
  });
  if (feature) scene.claim(feature.parent);
  return { entity_face_edge_ids: ids.map((id) => ({ object_id: id, faces: [], edges: [] })) };
}

function appendPathCopies(
  { mint }: OfflineEngine,
  path: PathEntity,
  changes: readonly EntityChange[],
): void {
  const { frame } = path;
  // Keeps the segments as they were at the start. Looping over the path's own list while adding to
  // it would never end. Two segments and three changes give six new segments.
  const drawn = [...path.segments];
  for (const change of changes) {
    const { course } = planarPlacing(frame, frame, change);
    for (const segment of drawn) {
      const { shape: edge } = change.shape(segment.edge);
      path.segments.push({ id: mint(), edge, ...course(segment) });
    }
  }
  // Later drawing goes on from the end of the last copy.
  path.pen = path.segments.at(-1)?.end ?? path.pen;
}

/** In a sketch, directions and points count along its frame. */
function circleAxis(
  frame: OfflineFrame | undefined,
  { axis, center }: Pick<Command<'entity_circular_pattern'>, 'axis' | 'center'>,
): Axis {
  if (!frame) return { origin: toVector(center), direction: normalize(toVector(axis)) };
  // In a sketch, an axis without length stands for the normal of the sketch.
  const isNormal = Math.hypot(axis.x, axis.y, axis.z) < MIN_LENGTH;
  return {
    origin: pointInScene(frame, center, center.z),
    direction: isNormal ? frame.z : normalize(directionInScene(frame, axis, axis.z)),
  };
}

/**
 * Also serves as the smallest angle, in radians, that counts as a turn.
 */
const MIN_LENGTH = 1e-12;

/** Scales, then turns, then moves; in a sketch, along its frame. */
function patternSteps(
  engine: OfflineEngine,
  source: OfflineEntity,
  { scale, rotation: turn, translate }: PatternTransform,
): PlacementStep[] {
  const { oc } = engine;
  // Stands for an entity that isn't a sketch. It is compared by identity below, so it has to be
  // this very object and not a copy with the same values.
  const frame = sketchFrameOf(source) ?? globalFrame;
  const center = entityCenter(engine, source);
  const steps: PlacementStep[] = [];
  // Scales along the axes of the frame but about the center of the source, which therefore stays
  // in place.
  if (scale) steps.push(scaleStep(engine, { ...frame, origin: center }, scale));
  const angle = turn ? toRadians(turn.angle) : 0;
  // Leaving out a turn by nothing also means that its axis needn't have a length.
  if (turn && Math.abs(angle) > MIN_LENGTH) {
    const { axis, origin } = turn;
    // The normal's own direction doesn't count: sketches turn about the normal that they are seen from.
    const isNormal = frame !== globalFrame && axis.x === 0 && axis.y === 0;
    // A global origin is that of the scene even for a sketch, while a custom one counts along the
    // sketch's frame. Otherwise, the source turns about its own center. In a sketch, axes of (0,
    // 0, 1) and (0, 0, -1) give the same turn.
    const about = {
      origin:
        origin.type === 'global'
          ? globalFrame.origin
          : origin.type === 'custom'
            ? pointInScene(frame, origin.origin, origin.origin.z)
            : center,
      direction: isNormal ? frame.z : normalize(directionInScene(frame, axis, axis.z)),
    };
    steps.push(rotation(oc, about, angle));
  }
  // The vector isn't normalized, as its length is the distance to move.
  if (translate) steps.push(translation(oc, directionInScene(frame, translate, translate.z)));
  return steps;
}
