import type { Blueprint, Shape2D } from 'replicad';
import type { ReplicadLibrary } from '../replicad-library.ts';
import type { Area } from './outlines.ts';

export function areasOf(library: ReplicadLibrary, shape: Shape2D): readonly Area[] {
  if (!shape) return [];
  if (shape instanceof library.Blueprint) return [[shape]];
  if (shape instanceof library.Blueprints) {
    return shape.blueprints.flatMap((part) => areasOf(library, part));
  }
  return [shape.blueprints as [Blueprint, ...Blueprint[]]];
}

/** Puts areas into what the library would have made of them: one with holes stands in a group. */
export function toShape(library: ReplicadLibrary, areas: readonly Area[]): Shape2D {
  const [area] = areas;
  if (!area) return null;
  return areas.length === 1 && area.length === 1 ? area[0] : toGroup(library, areas);
}

/** A group of no areas can still be extruded, as when no hole of a pattern lies on a plate. */
export function toGroup(library: ReplicadLibrary, areas: readonly Area[]) {
  return new library.Blueprints(areas.map((area) => toPart(library, area)));
}

export function toPart({ CompoundBlueprint }: ReplicadLibrary, area: Area) {
  return area.length > 1 ? new CompoundBlueprint([...area]) : area[0];
}
