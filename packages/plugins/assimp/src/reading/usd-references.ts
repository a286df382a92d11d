import type { UsdSpec } from 'three/addons/loaders/usd/USDComposer.js';
import { PlacementLimit } from './placement-limit.ts';

/** What a USD file says of its things and their properties, by paths such as "/World/lamp" and "/World/lamp.points". */
export type UsdSpecs = Record<string, UsdSpec>;

const THING = 6; // the type of specs that may have others within them
const HIDDEN = 0; // no type, so that the library leaves out the thing with all that it has

/** What things are there for: to be shown, to add to what others say of them, or to be referred to. */
export const usdSpecifiers = ['def', 'over', 'class'] as const;
const OVER = usdSpecifiers.indexOf('over');

/** The fields that say what a thing is made like, the strongest first: "@file@</path>", where one part may be missing. */
const referringFields = ['inherits', 'references', 'payload', 'specializes'] as const;

/**
 * Gives things whatever they refer to within their own file, and takes away what is hidden. The library follows only
 * references to other files, and shows all that it finds.
 */
export function composeThings(name: string, specs: UsdSpecs): void {
  new ThingsComposer(name, specs).compose();
}

class ThingsComposer {
  readonly #specs: UsdSpecs;
  readonly #limit: PlacementLimit;
  /** The things and properties that each thing has, by their paths. */
  readonly #contents = new Map<string, Set<string>>();
  readonly #begun = new Set<string>();

  constructor(name: string, specs: UsdSpecs) {
    this.#specs = specs;
    this.#limit = new PlacementLimit(name);
    for (const path of Object.keys(specs)) this.#list(path);
  }

  compose(): void {
    for (const path of this.#contentsOf('/')) this.#complete(path);
    for (const [path, spec] of Object.entries(this.#specs)) {
      if (spec.specType !== THING || path === '/') continue;
      const { active, specifier = 0, references } = spec.fields;
      const isInvisible = this.#specs[`${path}.visibility`]?.fields['default'] === 'invisible';
      const isVariant = path.includes('{'); // it adds to the thing that has it
      const isThere = specifier === 0 || (specifier === OVER && references) || isVariant;
      if (isInvisible || active === false || !isThere) {
        this.#specs[path] = { ...spec, specType: HIDDEN };
      }
    }
  }

  #list(path: string): void {
    const end = Math.max(path.lastIndexOf('/'), path.lastIndexOf('.'));
    const around = path.slice(0, end) || '/';
    if (path !== '/') this.#contents.getOrInsertComputed(around, () => new Set()).add(path);
  }

  #contentsOf(path: string): readonly string[] {
    return [...(this.#contents.get(path) ?? [])];
  }

  /** Each thing is begun once, since some refer to each other. */
  #complete(path: string): void {
    const spec = this.#specs[path];
    if (spec?.specType !== THING || this.#begun.has(path)) return;
    this.#begun.add(path);
    const fields: Record<string, unknown> = { ...spec.fields };
    const references = referringFields.flatMap((field) => referencesIn(fields[field]));
    for (const field of referringFields) delete fields[field];
    const toFiles = references.filter(({ file }) => file !== undefined).map(({ text }) => text);
    if (toFiles.length > 0) fields['references'] = [toFiles.join()]; // as the library wants them
    this.#specs[path] = { specType: THING, fields };

    for (const { file, target } of references) {
      if (file !== undefined || target === undefined || `${path}/`.startsWith(`${target}/`))
        continue;
      this.#complete(target);
      this.#copy(target, path, 0);
    }
    for (const content of this.#contentsOf(path)) this.#complete(content);
  }

  /** What the second one says itself stays as it is. */
  #copy(from: string, to: string, depth: number): void {
    const source = this.#specs[from];
    if (!source) return;
    this.#limit.count(depth);
    const own = this.#specs[to];
    this.#specs[to] = own ? { ...own, fields: mergeFields(own.fields, source.fields) } : source;
    this.#list(to);
    for (const path of this.#contentsOf(from)) {
      const place = to + path.slice(from.length);
      if (this.#specs[path]!.specType === THING || this.#contents.has(path)) {
        this.#copy(path, place, depth + 1);
      } else if (!this.#specs[place]) {
        this.#specs[place] = this.#specs[path]!;
        this.#list(place);
      }
    }
  }
}

function referencesIn(field: unknown) {
  const matches = String(field ?? '').matchAll(/@([^@]*)@(?:<([^>]*)>)?|<([^>]*)>/g);
  return Array.from(matches, ([text, file, within, target = within]) => ({ text, file, target }));
}

function mergeFields(own: UsdSpec['fields'], source: UsdSpec['fields']): UsdSpec['fields'] {
  const isAddition = own['specifier'] === OVER;
  return {
    ...source,
    ...own,
    typeName: own['typeName'] || source['typeName'],
    specifier: isAddition ? source['specifier'] : own['specifier'],
  };
}
