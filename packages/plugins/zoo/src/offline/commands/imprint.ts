/*
 * Splits bodies where they cross and puts the pieces back into the scene, either as bodies of
 * their own or together as one. The splitter does this first, and plain cuts are tried when it
 * leaves in one piece what should come apart. Pieces travel together with the history that tells
 * what became of each part, since rebasing a solid needs both. The first body named lives on under
 * its id, the other bodies become aliases of it, and tools are removed unless the command keeps
 * them.
 */
import { combineSolids } from '@zorlen/opencascade';
import type { OfflineEngine } from '../offline-engine.ts';
import type { SolidEntity } from '../entities.ts';
import { badRequest, OfflineEngineError } from '../errors.ts';
import { algoHistory, inSuccession, rebaseSolid, type ShapeHistory } from '../history.ts';
import { helpersFor } from '../native-helpers.ts';
import type { OpenCascadeInstance, Shape } from '../native-types.ts';
import { toShapeList } from '../native-values.ts';
import { topLevelPieces } from '../pieces.ts';
import { sew } from '../sewing.ts';
import { exploredShapes } from '../subshapes.ts';
import type { Command, CommandHandlers } from './command-types.ts';

/** Bodies that are cut where their boundaries cross, and from which nothing is taken away. */
export function imprintCommands(engine: OfflineEngine): CommandHandlers {
  return { boolean_imprint: (id, command) => imprint(engine, id, command) };
}

function imprint(
  { oc, mint, scene }: OfflineEngine,
  commandId: string,
  command: Command<'boolean_imprint'>,
): { readonly extra_solid_ids: string[] } {
  const [first, ...others] = command.body_ids.map((id) => scene.getSolid(id));
  const tools = (command.tool_ids ?? []).map((id) => scene.getSolid(id));
  if (!first) throw badRequest('The command names no solids.');
  first.hidden = false; // as with what is cut out of a hidden blank

  const splitter = new oc.BRepAlgoAPI_Splitter();
  splitter.SetArguments(shapeList(oc, [first, ...others]));
  // Without tools, the other bodies are passed twice: as arguments, whose pieces stay in the
  // result, and as tools, which cut.
  splitter.SetTools(shapeList(oc, tools.length > 0 ? tools : others));
  splitter.Build(new oc.Message_ProgressRange());
  if (!splitter.IsDone() || splitter.HasErrors()) {
    throw new OfflineEngineError('Split failed', 'internal_engine');
  }
  const whole = splitter.Shape();
  let found: PartedSolid = {
    pieces: topLevelPieces(oc, whole),
    history: algoHistory(splitter),
  };
  const toolShapes = tools.map(({ shape }) => shape);
  // Cutting apart works with what lies inside and outside a tool, so the first body and each tool
  // need to hold a solid. Surfaces keep the splitter's result.
  const areSolid = [first.shape, ...toolShapes].every(
    (shape) => exploredShapes(oc, shape, 'TopAbs_SOLID').length > 0,
  );
  if (command.separate_bodies && found.pieces.length === 1 && areSolid) {
    const parted = cutApart(oc, first.shape, toolShapes);
    // Pieces and history are replaced together, and only if the second way does divide the solid.
    if (parted.pieces.length > 1) found = parted;
  }
  const { history } = found;
  const pieces = inOrderOfPlace(oc, found.pieces);

  const extraIds: string[] = [];
  if (command.separate_bodies && pieces.length > 1) {
    // Piece 0 keeps the id of the first body and the others get new ones. The lists are copied so
    // that the bodies don't share them.
    const bodies = pieces.map((_, index): SolidEntity => {
      const id = index === 0 ? first.id : mint();
      return { ...first, id, sweeps: [...first.sweeps], features: [...first.features] };
    });
    for (const [index, body] of bodies.entries()) {
      rebaseSolid(oc, body, pieces[index]!, history);
      scene.add(body);
      // The caller knows the first id already, so three pieces give two extra ids.
      if (index > 0) extraIds.push(body.id);
    }
  } else {
    const joined = joinSurfaces(oc, whole, pieces, history);
    rebaseSolid(oc, first, joined.shape, joined.history);
    scene.claim(first);
  }
  // An alias is set once the body itself is gone, so that its old id leads to the first body.
  // Tools get no alias.
  for (const { id } of others) {
    scene.remove(id);
    scene.alias(id, first.id);
  }
  if (!command.keep_tools) for (const { id } of tools) scene.remove(id);
  scene.makeKnownAs(first.id, commandId);
  return { extra_solid_ids: extraIds };
}

/**
 * The history describes just these pieces, so the two mustn't be mixed with those of another
 * attempt.
 */
interface PartedSolid {
  readonly pieces: readonly Shape[];
  readonly history: ShapeHistory;
}

/**
 * Makes what tools leave of a solid, and what they take away. OpenCascade may leave a solid whole that a thread or a gently
 * curved tool divides.
 */
function cutApart(
  oc: OpenCascadeInstance,
  solid: Shape,
  [tool, ...others]: readonly Shape[],
): PartedSolid {
  // With no tools left, the solid stays as it is and each part is its own image.
  if (!tool) {
    return { pieces: topLevelPieces(oc, solid), history: { modified: (part) => [part] } };
  }
  const [left, taken] = (['cut', 'common'] as const).map((kind) =>
    combineSolids(oc, kind, solid, [tool]),
  );
  const { isEmpty } = helpersFor(oc);
  // Either the tool covers the whole solid or it misses it. It divides nothing in both cases, so
  // the next tool gets the same solid.
  if (isEmpty(left!.shape) || isEmpty(taken!.shape)) return cutApart(oc, solid, others);
  // Take a bar from 0 to 10 with tools across it at 2 to 3 and at 6 to 7. The first leaves 0 to 2
  // and 3 to 10, and the second divides the latter. The list then holds the three remaining
  // pieces, then 6 to 7, then 2 to 3, which is why it has to be sorted by place afterwards.
  const rest = cutApart(oc, left!.shape as Shape, others);
  return {
    pieces: [...rest.pieces, ...topLevelPieces(oc, taken!.shape as Shape)],
    history: {
      modified(part) {
        // A part without images counts as untouched by this cut and goes on to the later tools as
        // itself. A face that the tool crosses has images on both sides, so those of the part
        // taken away are added.
        const images = left!.imagesOf(part);
        return [
          ...(images.length > 0 ? images : [part]).flatMap((image) => rest.history.modified(image)),
          ...taken!.imagesOf(part),
        ];
      },
    },
  };
}

/** Programs name pieces by their number, so that mustn't hang on how the cut was computed: the first lies lowest in x. */
function inOrderOfPlace(oc: OpenCascadeInstance, pieces: readonly Shape[]): Shape[] {
  const helpers = helpersFor(oc);
  const placed = pieces.map((piece) => {
    // A piece without bounds is placed at the origin.
    const { min = [0, 0, 0], max = [0, 0, 0] } = helpers.bounds(piece) ?? {};
    // The sum isn't halved, as the order stays the same: a box from 2 to 6 gives 8, twice its
    // middle.
    return { piece, middle: min.map((least, axis) => least + max[axis]!) };
  });
  const compare = (one: readonly number[], other: readonly number[]) => {
    // The first axis with a real difference decides. Sums of [8, 0, 3] and [8.0000001, 4, 0] count
    // as equal in x, so y puts the first one ahead. Without the tolerance, rounding in x could
    // swap such pieces. Where no axis differs, the sort keeps the order it was given.
    const apart = one.map((value, axis) => value - other[axis]!);
    return apart.find((distance) => Math.abs(distance) > TOLERANCE) ?? 0;
  };
  return placed
    .toSorted((one, other) => compare(one.middle, other.middle))
    .map(({ piece }) => piece);
}

function shapeList(oc: OpenCascadeInstance, solids: readonly SolidEntity[]) {
  return toShapeList(
    oc,
    solids.map(({ shape }) => shape),
  );
}

/**
 * Serves both for telling places apart and for sewing surfaces.
 */
const TOLERANCE = 1e-6;

/** Surfaces that were cut by each other may enclose a solid. */
function joinSurfaces(
  oc: OpenCascadeInstance,
  whole: Shape,
  pieces: readonly Shape[],
  history: ShapeHistory,
): { readonly shape: Shape; readonly history: ShapeHistory } {
  if (pieces.length === 1) return { shape: pieces[0]!, history };
  // Where there are solids, all pieces stay together in the splitter's result and nothing is sewn.
  if (exploredShapes(oc, whole, 'TopAbs_SOLID').length > 0) return { shape: whole, history };
  // Only surfaces get here. Their parts are followed through the split first and then through the
  // sewing, so the histories must be joined in that order.
  const sewn = sew(oc, pieces, TOLERANCE);
  return { shape: sewn.shape, history: inSuccession(history, sewn.history) };
}
