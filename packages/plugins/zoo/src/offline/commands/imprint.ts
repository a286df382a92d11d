import type { OfflineEngine } from '../engine.ts';
import type { SolidEntity } from '../entities.ts';
import { badRequest, OfflineEngineError } from '../errors.ts';
import { algoHistory, inSuccession, rebaseSolid, type ShapeHistory } from '../history.ts';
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

  const splitter = new oc.BRepAlgoAPI_Splitter();
  splitter.SetArguments(shapeList(oc, [first, ...others]));
  splitter.SetTools(shapeList(oc, tools.length > 0 ? tools : others));
  splitter.Build(new oc.Message_ProgressRange());
  if (!splitter.IsDone() || splitter.HasErrors()) {
    throw new OfflineEngineError('Split failed', 'internal_engine');
  }
  const whole = splitter.Shape();
  const history = algoHistory(splitter);
  const pieces = topLevelPieces(oc, whole);

  const extraIds: string[] = [];
  if (command.separate_bodies && pieces.length > 1) {
    const bodies = pieces.map((_, index): SolidEntity => {
      const id = index === 0 ? first.id : mint();
      return { ...first, id, sweeps: [...first.sweeps], features: [...first.features] };
    });
    for (const [index, body] of bodies.entries()) {
      rebaseSolid(oc, body, pieces[index]!, history);
      scene.add(body);
      if (index > 0) extraIds.push(body.id);
    }
  } else {
    const joined = joinSurfaces(oc, whole, pieces, history);
    rebaseSolid(oc, first, joined.shape, joined.history);
    scene.claim(first);
  }
  for (const { id } of others) {
    scene.remove(id);
    scene.alias(id, first.id);
  }
  if (!command.keep_tools) for (const { id } of tools) scene.remove(id);
  scene.makeKnownAs(first.id, commandId);
  return { extra_solid_ids: extraIds };
}

function shapeList(oc: OpenCascadeInstance, solids: readonly SolidEntity[]) {
  return toShapeList(
    oc,
    solids.map(({ shape }) => shape),
  );
}

const TOLERANCE = 1e-6;

/** Surfaces that were cut by each other may enclose a solid. */
function joinSurfaces(
  oc: OpenCascadeInstance,
  whole: Shape,
  pieces: readonly Shape[],
  history: ShapeHistory,
): { readonly shape: Shape; readonly history: ShapeHistory } {
  if (pieces.length === 1) return { shape: pieces[0]!, history };
  if (exploredShapes(oc, whole, 'TopAbs_SOLID').length > 0) return { shape: whole, history };
  const sewn = sew(oc, pieces, TOLERANCE);
  return { shape: sewn.shape, history: inSuccession(history, sewn.history) };
}
