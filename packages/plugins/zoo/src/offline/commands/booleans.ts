import { combineSolids } from '@zorlen/opencascade';
import type { OfflineEngine } from '../offline-engine.ts';
import type { IdTable, SolidEntity } from '../entities.ts';
import { badRequest } from '../errors.ts';
import { remapIds, type ShapeHistory } from '../history.ts';
import { helpersFor } from '../native-helpers.ts';
import type { OpenCascadeInstance, Shape } from '../native-types.ts';
import { bodyOf, topLevelPieces } from '../pieces.ts';
import { ShapeIndex } from '../subshapes.ts';
import type { CommandHandlers } from './command-types.ts';

export type BooleanKind = 'union' | 'intersection' | 'subtract';

interface BooleanAnswer {
  readonly any_intersections: boolean;
  /** What the result consists of besides the body that the command's own id names. */
  readonly extra_solid_ids: string[];
}

/** Bodies that are joined, cut out of each other, or reduced to what they have in common. */
export function booleanCommands(engine: OfflineEngine): CommandHandlers {
  return {
    boolean_union: (id, { solid_ids: ids, separate_bodies: isSeparate }) =>
      boolean(engine, id, 'union', ids, [], isSeparate),
    boolean_intersection: (id, { solid_ids: ids, separate_bodies: isSeparate }) =>
      boolean(engine, id, 'intersection', ids, [], isSeparate),
    boolean_subtract: (id, { target_ids: targets, tool_ids: tools, separate_bodies: isSeparate }) =>
      boolean(engine, id, 'subtract', targets, tools, isSeparate),
  };
}

export function boolean(
  engine: OfflineEngine,
  commandId: string,
  kind: BooleanKind,
  targetIds: readonly string[],
  toolIds: readonly string[],
  isSeparate = false,
): BooleanAnswer {
  const { scene, mint } = engine;
  // The solids are looked up before anything changes: the command may name one that isn't there.
  const [first, ...others] = targetIds.map((id) => scene.getSolid(id));
  const tools = toolIds.map((id) => scene.getSolid(id));
  if (!first) throw badRequest('The command names no solids.');
  const targets = [first, ...others] as const;
  if (kind !== 'subtract' || others.length === 0) {
    return combine(engine, commandId, kind, targets, tools, { isSeparate, keepTools: false });
  }
  const resultIds = targets.map((_, index) => (index === 0 ? commandId : mint()));
  const answers = targets.map((target, index) => {
    const keepTools = index < targets.length - 1; // they are needed until the last target is cut
    return combine(engine, resultIds[index]!, kind, [target], tools, { isSeparate, keepTools });
  });
  return {
    any_intersections: answers.some((answer) => answer.any_intersections),
    extra_solid_ids: [...resultIds, ...answers.flatMap((answer) => answer.extra_solid_ids)],
  };
}

interface CombineOptions {
  /** Whether parts of the result that don't touch become solids of their own. */
  readonly isSeparate: boolean;
  readonly keepTools: boolean;
}

/** The first target becomes the result and keeps its id. All ids of what is used up lead to it. */
function combine(
  engine: OfflineEngine,
  resultId: string,
  kind: BooleanKind,
  [result, ...others]: readonly [SolidEntity, ...SolidEntity[]],
  tools: readonly SolidEntity[],
  { isSeparate, keepTools }: CombineOptions,
): BooleanAnswer {
  const { scene } = engine;
  const partners = kind === 'subtract' ? tools : others;
  const doMeet = boxesOverlap(engine, [result], partners);
  // OpenCascade intersects with all partners taken together, not with each of them.
  const steps = kind === 'intersection' ? partners.map((partner) => [partner]) : [partners];
  for (const step of steps) applyBoolean(engine, kind, result, step);

  for (const { id } of others) {
    scene.remove(id);
    scene.alias(id, result.id);
  }
  if (!keepTools) for (const { id } of tools) scene.remove(id);
  scene.makeKnownAs(result.id, resultId);
  result.hidden = false; // programs hide the blank that they cut a part out of
  const extraIds = isSeparate ? separatePieces(engine, result) : [];
  scene.claim(result);
  return { any_intersections: doMeet, extra_solid_ids: extraIds };
}

function applyBoolean(
  { oc }: OfflineEngine,
  kind: BooleanKind,
  solid: SolidEntity,
  partners: readonly SolidEntity[],
): void {
  if (partners.length === 0) return;
  const tools = partners.map(({ shape }) => shape);
  using combined = combineSolids(oc, operations[kind], solid.shape, tools);
  const shape = bodyOf(oc, combined.shape);
  if (helpersFor(oc).isEmpty(shape)) throw badRequest(nothingLeft[kind]);

  const history: ShapeHistory = { modified: combined.imagesOf };
  const index = new ShapeIndex(oc, shape, ['TopAbs_FACE', 'TopAbs_EDGE']);
  const moved = [solid, ...partners].map(({ faces, edges }) => ({
    faces: remapIds(oc, faces, history, index),
    edges: remapIds(oc, edges, history, index),
  }));
  solid.shape = shape;
  // Copies of one solid may have its ids; the first one keeps them.
  solid.faces = new Map(moved.toReversed().flatMap(({ faces }) => [...faces]));
  solid.edges = new Map(moved.toReversed().flatMap(({ edges }) => [...edges]));
  solid.sweeps.push(...partners.flatMap(({ sweeps }) => sweeps));
  solid.features.push(...partners.flatMap(({ features }) => features));
}

const operations = { union: 'fuse', intersection: 'common', subtract: 'cut' } as const;

const nothingLeft = {
  union: 'The solids are empty',
  intersection: 'The solids have no volume in common',
  subtract: 'Nothing is left of the solid after the subtraction',
};

/** Gives each body but the first an entity of its own. */
function separatePieces({ oc, mint, scene }: OfflineEngine, solid: SolidEntity): string[] {
  const [first, ...others] = topLevelPieces(oc, solid.shape);
  const pieces = [first!, ...others].map((shape, index) => ({
    ...solid,
    id: index === 0 ? solid.id : mint(),
    sweeps: [...solid.sweeps],
    features: [...solid.features],
    ...tablesWithin(oc, solid, shape),
  }));
  for (const piece of pieces.slice(1)) scene.add(piece);
  Object.assign(solid, pieces[0]);
  return pieces.slice(1).map(({ id }) => id);
}

function tablesWithin(oc: OpenCascadeInstance, { faces, edges }: SolidEntity, shape: Shape) {
  const index = new ShapeIndex(oc, shape, ['TopAbs_FACE', 'TopAbs_EDGE']);
  const within = <Part extends Shape>(table: IdTable<Part>): IdTable<Part> =>
    new Map(table.entries().filter(([, part]) => index.has(part)));
  return { shape, faces: within(faces), edges: within(edges) };
}

/** Whether the box around a solid meets that around another one; touching counts. */
export function boxesOverlap(
  { oc }: OfflineEngine,
  solids: readonly SolidEntity[],
  tools: readonly SolidEntity[],
): boolean {
  const boxesOf = (bodies: readonly SolidEntity[]) =>
    bodies.flatMap(({ shape }) => helpersFor(oc).bounds(shape) ?? []);
  const toolBoxes = boxesOf(tools);
  return boxesOf(solids).some((a) =>
    toolBoxes.some((b) =>
      a.min.every((least, axis) => least <= b.max[axis]! && b.min[axis]! <= a.max[axis]!),
    ),
  );
}
