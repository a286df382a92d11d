import type { EngineWarning } from '../wire/engine-connection.ts';
import type { EntityKind, OfflineEntity, PathEntity, SolidEntity } from './entities.ts';
import { badRequest } from './errors.ts';

/** What the running program has built so far. */
export class OfflineScene {
  /** The entities in the order in which they appeared. Whoever looks for something takes the first that fits. */
  readonly entities = new Map<string, OfflineEntity>();
  /** Leads from the ids of entities that were used up to those of the solids that took them over. */
  readonly aliases = new Map<string, string>();
  /** Faces on which sketches are turned half a turn about the normal. */
  readonly halfTurnFaces = new Set<string>();
  /** What the person should know, by the id of the face or whatever else it is about. */
  readonly warnings = new Map<string, EngineWarning>();
  onClaim: (solid: SolidEntity) => void = () => undefined;
  /**
   * The ids that programs know solids by, by the solids' own. They aren't part of the solids, since copies have other
   * names.
   */
  readonly #knownIds = new Map<string, string>();
  /** Curves that copies have in common with a sketch from which nothing was swept yet, with the id of that sketch. */
  readonly #unsweptCurves = new Map<string, string>();

  add(entity: OfflineEntity): void {
    this.aliases.delete(entity.id);
    this.entities.set(entity.id, entity);
    if (entity.kind === 'solid') this.claim(entity);
  }

  remove(id: string): void {
    this.entities.delete(id);
    this.#knownIds.delete(id);
  }

  /** Lets commands that name the id reach the entity that took it over. */
  alias(id: string, survivorId: string): void {
    if (id !== survivorId) this.aliases.set(id, survivorId);
  }

  /** A program knows what a Boolean gives by the id of that command, not by that of the solid it changed. */
  makeKnownAs(solidId: string, commandId: string): void {
    this.alias(commandId, solidId);
    this.#knownIds.set(solidId, commandId);
  }

  /** The id that the program knows an entity by. */
  knownIdOf({ id }: OfflineEntity): string {
    return this.#knownIds.get(id) ?? id;
  }

  find(id: string): OfflineEntity | undefined {
    return this.entities.get(this.survivorOf(id));
  }

  get(id: string): OfflineEntity {
    const entity = this.find(id);
    if (!entity) throw badRequest(`The scene has no entity ${id}.`);
    return entity;
  }

  getSolid(id: string): SolidEntity {
    return expectKind(this.get(id), 'solid', id);
  }

  getPath(id: string): PathEntity {
    return expectKind(this.get(id), 'path', id);
  }

  solids(): SolidEntity[] {
    return Array.from(this.entities.values()).filter((entity) => entity.kind === 'solid');
  }

  visibleSolids(): SolidEntity[] {
    return this.solids().filter(({ hidden }) => !hidden);
  }

  /** The solid that a face's or an edge's id belongs to. */
  ownerOf(id: string): SolidEntity | undefined {
    return this.solids().find(({ faces, edges }) => faces.has(id) || edges.has(id));
  }

  /** Has to be told when an operation has given a solid of the scene another shape. */
  claim(solid: SolidEntity): void {
    this.onClaim(solid);
  }

  /** Has to be told when a sketch is copied and the copy's curves keep their ids. */
  noteSketchCopy(sketchId: string, curveIds: readonly string[]): void {
    // A copy may be copied again.
    for (const curveId of curveIds) this.#unsweptCurves.getOrInsert(curveId, sketchId);
  }

  /** Has to be told when a body was made of a sketch. */
  noteSweep(sketchId: string): void {
    for (const [curveId, id] of this.#unsweptCurves) {
      if (id === sketchId) this.#unsweptCurves.delete(curveId);
    }
  }

  /** Whether only copies of the curve's sketch were swept. */
  isUnswept(curveId: string): boolean {
    return this.#unsweptCurves.has(curveId);
  }

  clear(): void {
    this.entities.clear();
    this.aliases.clear();
    this.halfTurnFaces.clear();
    this.warnings.clear();
    this.#knownIds.clear();
    this.#unsweptCurves.clear();
  }

  survivorOf(id: string): string {
    let survivor = id;
    // An entity that stands under the id itself comes first; chains of aliases end at one.
    while (!this.entities.has(survivor)) {
      const next = this.aliases.get(survivor);
      if (next === undefined) return id;
      survivor = next;
    }
    return survivor;
  }
}

function expectKind<Kind extends EntityKind>(
  entity: OfflineEntity,
  kind: Kind,
  id: string,
): Extract<OfflineEntity, { kind: Kind }> {
  if (entity.kind === kind) return entity as Extract<OfflineEntity, { kind: Kind }>;
  throw badRequest(`A ${kind} is needed here, but ${id} is a ${entity.kind}.`);
}
