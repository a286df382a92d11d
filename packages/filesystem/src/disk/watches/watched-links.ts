import { ancestorsOf } from '../../watching/watch-scope.ts';
import type { LinkWay } from './link-way.ts';

/**
 * The links among what is watched. Where they lead depends on places that nobody asked to watch: their targets,
 * further links on the way there, and the folders of all these.
 */
export class WatchedLinks {
  readonly #links = new Map<string, { readonly target: string; readonly places: Set<string> }>();
  /** The links that lead over a place, by the place. */
  readonly #over = new Map<string, Set<string>>();

  set(link: string, { target, crossed }: LinkWay): void {
    this.delete(link);
    const places = new Set([target, ...crossed].flatMap((path) => [path, ...ancestorsOf(path)]));
    places.delete(''); // it is watched anyway, and always the same
    this.#links.set(link, { target, places });
    for (const place of places) this.#over.getOrInsertComputed(place, () => new Set()).add(link);
  }

  delete(link: string): void {
    for (const place of this.#links.get(link)?.places ?? []) {
      const links = this.#over.get(place)!;
      links.delete(link);
      if (links.size === 0) this.#over.delete(place);
    }
    this.#links.delete(link);
  }

  clear(): void {
    this.#links.clear();
    this.#over.clear();
  }

  keepOnly(isWatched: (link: string) => boolean): void {
    for (const link of this.#links.keys()) if (!isWatched(link)) this.delete(link);
  }

  has(link: string): boolean {
    return this.#links.has(link);
  }

  leadOver(place: string): boolean {
    return this.#over.has(place);
  }

  /** Links that may lead elsewhere, or to something else, since something happened at the places. */
  leadingOver(places: readonly string[]): Set<string> {
    return new Set(places.flatMap((place) => Array.from(this.#over.get(place) ?? [])));
  }

  /** Answers the further paths under which links to folders show what lies at a path. */
  furtherPaths(): (path: string) => string[] {
    const linksTo = Map.groupBy(this.#links.keys(), (link) => this.#links.get(link)!.target);
    return (path) =>
      ancestorsOf(path).flatMap((folder) =>
        (linksTo.get(folder) ?? []).map((link) => link + path.slice(folder.length)),
      );
  }
}
