// Questions about many paths at once. Those of the project reach the base in one call, those of overlays never.
import { codeOf, sha256Hex } from '@zorlen/core';
import type { FactsOptions, IndexedFacts, SmallFilesSearch, SoughtText } from '@zorlen/types';
import { measureFacts } from '../derived/measure-facts.ts';
import { ifAny } from '../errors.ts';
import type { Place, ViewLayers } from './layers.ts';
import { overlayFacts, readOverlayFile, type ViewOverlay } from './overlay.ts';

/**
 * Answers under the paths as spelled: "./a" and "a" each get an entry, both looked up under the
 * canonical "a".
 */
export async function hashFilesOf(
  layers: ViewLayers,
  spelled: readonly string[],
): Promise<Record<string, string>> {
  const places = await layers.findAll(spelled);
  const paths = projectPaths(places);
  const ofProject = paths.length > 0 ? await layers.base.hashFiles(paths) : {};
  const digests = places.map(async ({ spelled, path, route }) => {
    // Digests of overlays are promises, those of the project plain strings; the `await` below
    // takes either. The `!` relies on the base answering for every path it was asked about,
    // missing ones included.
    const digest = route.kind === 'overlay' ? digestOf(route.overlay, path) : ofProject[path]!;
    return [spelled, await digest] as const;
  });
  return Object.fromEntries(await Promise.all(digests));
}

/** The files of overlays are left out, since reading them costs little by itself. */
export async function readSmallFilesOf(
  layers: ViewLayers,
  spelled: readonly string[],
): Promise<Map<string, Uint8Array>> {
  const places = (await layers.findAll(spelled)).filter(isOfProject);
  const contents = await layers.base.readSmallFiles!(places.map(({ path }) => path));
  // The base may leave paths out, and they stay out here too. Two spellings of one path share the
  // same bytes, so changing one array changes both.
  const found = places.filter(({ path }) => contents.has(path));
  return new Map(found.map(({ spelled, path }) => [spelled, contents.get(path)!]));
}

export async function searchSmallFilesOf(
  layers: ViewLayers,
  paths: readonly string[],
  text: SoughtText,
): Promise<SmallFilesSearch> {
  const places = await layers.findAll(paths);
  const search = await layers.base.searchSmallFiles!(projectPaths(places), text);
  // Reported as left because the base never saw them. They are named by their canonical paths, not
  // as spelled.
  const ofOverlays = places.filter((place) => !isOfProject(place)).map(({ path }) => path);
  return { ...search, left: [...search.left, ...ofOverlays] };
}

export async function factsOf(
  layers: ViewLayers,
  spelled: readonly string[],
  { listed, ...options }: FactsOptions = {},
): Promise<Map<string, IndexedFacts>> {
  const places = await layers.findAll(spelled);
  // `listed` matches `spelled` by index, so it is filtered by the same test as `projectPaths`. If
  // the second of three paths is an overlay's, the second hint goes too; otherwise the third path
  // would get it.
  const hints = listed?.filter((_, index) => isOfProject(places[index]!));
  const ofProject = await factsOfProject(layers, projectPaths(places), {
    ...options,
    ...(hints && { listed: hints }),
  });
  const facts = new Map<string, IndexedFacts>();
  for (const { spelled, path, route } of places) {
    const found =
      route.kind === 'overlay' ? overlayFacts(route.overlay.node(path)) : ofProject.get(path);
    if (found) facts.set(spelled, found);
  }
  return facts;
}

export async function pendingPathsOf(
  layers: ViewLayers,
  spelled: readonly string[],
): Promise<string[]> {
  const places = await layers.findAll(spelled);
  const paths = projectPaths(places);
  // Used only as a set, so the result keeps the order and spelling of the request.
  const pending = new Set(paths.length > 0 ? await layers.base.pendingPaths!(paths) : []);
  return places.filter(({ path }) => pending.has(path)).map(({ spelled }) => spelled);
}

async function factsOfProject(
  { base }: ViewLayers,
  paths: readonly string[],
  options: FactsOptions,
): Promise<Map<string, IndexedFacts>> {
  if (paths.length === 0) return new Map();
  try {
    // The `await` matters: without it a rejection would leave the function past the `catch`, and a
    // base that answers ENOTSUP would never be measured instead.
    if (base.facts) return await base.facts(paths, options);
  } catch (error) {
    if (codeOf(error) !== 'ENOTSUP') throw error;
  }
  return measureFacts(base, paths, options);
}

async function digestOf(overlay: ViewOverlay, path: string): Promise<string> {
  // An empty file still gets its digest, since an empty array is truthy; only the lack of one
  // gives "missing".
  const bytes = await ifAny(readOverlayFile(overlay, path));
  return bytes ? sha256Hex(bytes) : 'missing';
}

function projectPaths(places: readonly Place[]): string[] {
  return places.filter(isOfProject).map(({ path }) => path);
}

/**
 * A merged path counts as the project's, as the overlays have no more than a shared folder there.
 */
function isOfProject({ route }: Place): boolean {
  return route.kind !== 'overlay';
}
