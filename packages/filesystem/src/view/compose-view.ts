import { joinRootedPath } from '@zorlen/core';
import type { FileSystemProvider, PathPolicy, WatchRequest } from '@zorlen/types';
import {
  walkEntries,
  walkTree,
  type TreeEntry,
  type TreeWalk,
  type WalkOptions,
} from '../derived/walk-tree.ts';
import { ViewAccess } from './access.ts';
import { changesTo } from './changes.ts';
import { ViewLayers, type ViewBase } from './layers.ts';
import { listMerged } from './list.ts';
import {
  factsOf,
  hashFilesOf,
  pendingPathsOf,
  readSmallFilesOf,
  searchSmallFilesOf,
} from './many-files.ts';
import type { ViewOverlay } from './overlay.ts';
import { existsIn, readFrom, statFrom, streamFrom } from './read.ts';
import { visibleEvent, visibleSet } from './visible-changes.ts';

export interface ViewOptions {
  readonly base: ViewBase;
  /** A short word for refusals: "agent". */
  readonly consumer: string;
  readonly policy: PathPolicy;
  /** Lets the consumer change only what the policy grants "read-write". */
  readonly masked?: boolean;
  /** A path that the consumer may change all the same, since the person has agreed to it. */
  readonly agreed?: string | undefined;
  /** The first one that has a unit at a path serves it. */
  readonly overlays?: readonly ViewOverlay[];
  /** Whether the project has an entry at the root of an overlay's unit. */
  readonly projectOwnsUnit?: (root: string) => boolean | Promise<boolean>;
}

export type ConsumerView = FileSystemProvider &
  Required<
    Pick<
      FileSystemProvider,
      | 'apply'
      | 'facts'
      | 'hashFiles'
      | 'readdirEntries'
      | 'readdirWithStats'
      | 'readFileStream'
      | 'statTree'
      | 'watch'
      | 'watchChangeSets'
    >
  > & {
    /** The rows of `statTree` without their stats, which take most of its time. */
    listTree(folder: string, options?: WalkOptions): Promise<TreeEntry[]>;
  };

/** What one consumer sees of a project folder, and may change there. */
export function composeView({
  base,
  consumer,
  policy,
  masked = false,
  agreed,
  overlays = [],
  projectOwnsUnit = (root) => base.exists(root),
}: ViewOptions): ConsumerView {
  const access = new ViewAccess(consumer, policy, masked, agreed);
  const layers = new ViewLayers(base, access, overlays, projectOwnsUnit);
  const isHidden = (path: string) => access.isHidden(path);

  const view: ConsumerView = {
    capabilities: base.capabilities,
    ...changesTo(layers),

    readFile: readFrom(layers),
    readFileStream: (path, options) => streamFrom(layers, path, options),
    exists: (path) => existsIn(layers, path),
    stat: (path) => statFrom(layers, path, (own) => base.stat(own)),
    lstat: (path) => statFrom(layers, path, (own) => base.lstat(own)),

    async readdir(path) {
      const entries = await view.readdirEntries(path);
      return entries.map(({ name }) => name);
    },
    async readdirEntries(path) {
      const { project, added } = await listMerged(layers, path, (own) => base.readdirEntries(own));
      return [
        ...project,
        ...added.map(({ name, type, provenance }) => ({ name, kind: type, provenance })),
      ];
    },
    async readdirWithStats(path) {
      const { project, added } = await listMerged(layers, path, (own) =>
        base.readdirWithStats(own),
      );
      return [...project, ...added];
    },

    ...(base.readSmallFiles && { readSmallFiles: (paths) => readSmallFilesOf(layers, paths) }),
    ...(base.searchSmallFiles && {
      searchSmallFiles: (paths, text) => searchSmallFilesOf(layers, paths, text),
    }),
    hashFiles: (paths) => hashFilesOf(layers, paths),
    facts: (paths, options) => factsOf(layers, paths, options),
    ...(base.pendingPaths && { pendingPaths: (paths) => pendingPathsOf(layers, paths) }),
    statTree: (folder, options) => search(walkTree, folder, options),
    listTree: (folder, options) => search(walkEntries, folder, options),

    watch: async (request, handler) =>
      base.watch(watchable(request, access), (event) => {
        const visible = visibleEvent(event, isHidden);
        if (visible) handler(visible);
      }),
    watchChangeSets: async (request, handler) =>
      base.watchChangeSets(watchable(request, access), (set) => {
        const visible = visibleSet(set, isHidden);
        if (visible) handler(visible);
      }),
  };
  return view;

  async function search<Row>(
    walk: TreeWalk<Row>,
    spelled: string,
    { admits = () => true, ...options }: WalkOptions = {},
  ): Promise<Row[]> {
    const folder = access.readable(spelled);
    if (layers.isReachedByOverlays(folder)) return walk(view, folder, { admits, ...options });
    // Whoever searches the project doesn't mean what came with the application.
    return walk(base, folder, {
      ...options,
      admits: (path, kind) => !isHidden(joinRootedPath(folder, path)) && admits(path, kind),
    });
  }
}

function watchable<Request extends WatchRequest>(request: Request, access: ViewAccess): Request {
  // Consumers may spell the root as "/".
  const paths = request.paths.map((path) => access.readable(path.replace(/^\/+/, '')));
  return { ...request, paths };
}
