/*
 * Merges what the project and the overlays have in one folder into a single listing. The route of
 * the folder decides who is asked; the project's rows are then cleared of hidden names and given
 * their provenance, and the overlays fill in the names still free. The two parts stay separate
 * because project rows keep the shape that `listProject` gives them, while added ones carry stats.
 */
import { isNotFoundError, joinRootedPath } from '@zorlen/core';
import type { NamedFileStat } from '@zorlen/types';
import { projectProvenance, type ViewLayers, type ViewRoute } from './layers.ts';
import { overlayChildren, overlayStat, type Proven } from './overlay.ts';

interface Named {
  readonly name: string;
}

export interface MergedListing<Row> {
  readonly project: Proven<Row>[];
  /** What the overlays add to the project's entries. */
  readonly added: Proven<NamedFileStat>[];
}

/** Lists a folder, the project's own entries by `listProject`. Each name comes once. */
export async function listMerged<Row extends Named>(
  layers: ViewLayers,
  spelled: string,
  listProject: (folder: string) => Promise<Row[]>,
): Promise<MergedListing<Row>> {
  const { path: folder, route } = await layers.find(spelled);
  // Inside a unit that an overlay serves, the base isn't asked at all.
  const rows = route.kind === 'overlay' ? [] : await listOwn(route, () => listProject(folder));
  const project = await withProvenance(layers, folder, rows);

  const names = new Set(project.map(({ name }) => name));
  const added: Proven<NamedFileStat>[] = [];
  for (const overlay of overlaysOf(route)) {
    for (const name of overlayChildren(overlay, folder)) {
      const path = joinRootedPath(folder, name);
      // A name goes to the project first, then to the earliest overlay that has it: with "mill" in
      // both, only the project's row remains.
      if (names.has(name) || layers.access.isHidden(path)) continue;
      names.add(name);
      added.push({ name, ...overlayStat(overlay, path) });
    }
  }
  return { project, added };
}

/** A folder that only overlays have holds nothing of the project. */
async function listOwn<Row>(route: ViewRoute, list: () => Promise<Row[]>): Promise<Row[]> {
  try {
    return await list();
  } catch (error) {
    // Only a merged folder may be missing from the project. On a plain project route the same
    // error reaches the caller.
    if (route.kind === 'merge' && isNotFoundError(error)) return [];
    throw error;
  }
}

/** Leaves out what is hidden. */
async function withProvenance<Row extends Named>(
  layers: ViewLayers,
  folder: string,
  rows: readonly Row[],
): Promise<Proven<Row>[]> {
  const pathOf = ({ name }: Row) => joinRootedPath(folder, name);
  const visible = rows.filter((row) => !layers.access.isHidden(pathOf(row)));
  // Saves routing each row where no overlay could have a say.
  if (!layers.isReachedByOverlays(folder)) {
    return visible.map((row) => ({ ...row, provenance: { source: 'project' } }));
  }
  return Promise.all(
    visible.map(async (row) => {
      // Routed by the row's own path, not the folder's, since each child may replace a different
      // unit and name it in `overrides`.
      const route = await layers.routeFor(pathOf(row));
      return { ...row, provenance: projectProvenance(route) };
    }),
  );
}

function overlaysOf(route: ViewRoute) {
  if (route.kind === 'overlay') return [route.overlay];
  return route.kind === 'merge' ? route.overlays : [];
}
