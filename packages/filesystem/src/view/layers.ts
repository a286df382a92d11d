import { assertRootedPath, isAtOrBelow } from '@zorlen/core';
import type { FileSystemProvider, MountProvenance } from '@zorlen/types';
import { refusal } from '../errors.ts';
import type { ViewAccess } from './access.ts';
import type { ViewOverlay } from './overlay.ts';

/** What a view lies over: the provider of a folder, or a client that reaches one. */
export type ViewBase = FileSystemProvider &
  Required<
    Pick<
      FileSystemProvider,
      | 'applyBatch'
      | 'hashFiles'
      | 'readdirEntries'
      | 'readdirWithStats'
      | 'readFileStream'
      | 'watch'
      | 'watchChangeSets'
    >
  >;

/** Where a view serves a path from. */
export type ViewRoute =
  /** `overrides`: the identity of the overlay's unit that the project replaces here. */
  | { readonly kind: 'project'; readonly overrides?: string }
  | { readonly kind: 'overlay'; readonly overlay: ViewOverlay }
  /** The overlays have a folder here that they share with the project. */
  | { readonly kind: 'merge'; readonly overlays: readonly ViewOverlay[] };

/** A path as a consumer spelled it, admitted and routed. */
export interface Place {
  readonly spelled: string;
  readonly path: string;
  readonly route: ViewRoute;
}

/** The project and the overlays that a consumer sees as one. */
export class ViewLayers {
  readonly base: ViewBase;
  readonly access: ViewAccess;
  readonly #overlays: readonly ViewOverlay[];
  readonly #projectOwnsUnit: (root: string) => boolean | Promise<boolean>;

  constructor(
    base: ViewBase,
    access: ViewAccess,
    overlays: readonly ViewOverlay[],
    projectOwnsUnit: (root: string) => boolean | Promise<boolean>,
  ) {
    this.base = base;
    this.access = access;
    this.#overlays = overlays;
    this.#projectOwnsUnit = projectOwnsUnit;
  }

  /** Refuses what the consumer may not know of before anything looks for it. */
  async find(spelled: string): Promise<Place> {
    const path = this.access.readable(spelled);
    return { spelled, path, route: await this.routeFor(path) };
  }

  async findAll(spelled: readonly string[]): Promise<Place[]> {
    const places = spelled.map((path) => ({ spelled: path, path: this.access.readable(path) }));
    if (!places.some(({ path }) => this.isReachedByOverlays(path))) {
      return places.map((place) => ({ ...place, route: { kind: 'project' } }));
    }
    return Promise.all(
      places.map(async (place) => ({ ...place, route: await this.routeFor(place.path) })),
    );
  }

  /** Changes something of the project. */
  async change<Result>(spelled: string, work: (path: string) => Promise<Result>): Promise<Result> {
    return work(await this.changeable(spelled));
  }

  async changeFile<Result>(
    spelled: string,
    work: (path: string) => Promise<Result>,
  ): Promise<Result> {
    this.access.assertMayHoldFile(spelled);
    return this.change(spelled, work);
  }

  /** The canonical path of something that the consumer may change, and that no overlay serves. */
  async changeable(spelled: string): Promise<string> {
    const path = assertRootedPath(spelled);
    const route = this.isReachedByOverlays(path) ? await this.routeFor(path) : undefined;
    if (route?.kind !== 'overlay') return this.access.writable(spelled);
    throw refusal('EROFS', `what comes from ${route.overlay.source} can only be read`, spelled);
  }

  /** The first overlay with a unit at the path decides. */
  async routeFor(path: string): Promise<ViewRoute> {
    const merged: ViewOverlay[] = [];
    for (const overlay of this.#overlays) {
      if (!isAtOrBelow(path, overlay.root)) continue;
      const unit = overlay.unit(path);
      if (unit) {
        return (await this.#projectOwnsUnit(unit.root))
          ? { kind: 'project', overrides: unit.identity }
          : { kind: 'overlay', overlay };
      }
      if (overlay.node(path)) merged.push(overlay);
    }
    return merged.length > 0 ? { kind: 'merge', overlays: merged } : { kind: 'project' };
  }

  /** Whether something in the folder may come from an overlay. */
  isReachedByOverlays(folder: string): boolean {
    return this.#overlays.some(({ root }) => isAtOrBelow(folder, root));
  }
}

export function projectProvenance(route: ViewRoute): MountProvenance {
  const isReplacing = route.kind === 'project' && route.overrides !== undefined;
  return { source: 'project', ...(isReplacing && { overrides: route.overrides }) };
}
