import { composed, identity, type Matrix } from '../placements.ts';
import { numbersIn, placementOf } from './placement.ts';
import { type UsdLayer, UsdLink, type UsdPrim, type UsdValue, parseUsd } from './syntax.ts';

/** A prim that holds an exact body, where the whole stage has it. */
export interface StageBody {
  readonly path: string;
  readonly prim: UsdPrim;
  readonly matrix: Matrix;
}

export interface Stage {
  readonly bodies: readonly StageBody[];
  /** Why layers and prims that others refer to are missing. */
  readonly unresolved: readonly string[];
  /** How long a unit is, in metres. */
  readonly unit: number;
}

export const BODY_TYPE = 'BrepArray';

/** A text of a stage, and the layers that it refers to by their paths: the ids of those given, and why others are not. */
export interface UsdLayerRecord {
  readonly id: string;
  readonly text: string;
  readonly links: Readonly<Record<string, string>>;
  readonly missing: Readonly<Record<string, string>>;
}

/** The paths of all layers that one refers to. */
export function assetsOf(text: string): string[] {
  const { metadata, prims } = parseUsd(text);
  const inPrim = ({ metadata, children }: UsdPrim): UsdLink[] => [
    ...arcsOf(metadata),
    ...children.flatMap(inPrim),
  ];
  const links = [...linksIn(metadata['subLayers']), ...prims.flatMap(inPrim)];
  return [...new Set(links.flatMap(({ asset }) => asset || []))];
}

/** Puts the layers of a stage together: the first is its root. */
export function openStage(records: readonly UsdLayerRecord[]): Stage {
  const composer = new Composer(records);
  const prims = composer.prims(records[0]!.id);
  const bodies: StageBody[] = [];
  const visit = (prim: UsdPrim, within: Matrix, above: string) => {
    // What only adds to a prim that isn't there makes none.
    if (prim.specifier !== 'def' || prim.metadata['active'] === false) return;
    const { matrix: own, isReset } = placementOf(prim);
    const matrix = composed(isReset ? identity : within, own);
    const path = `${above}/${prim.name}`;
    if (prim.hasVariants) composer.note(`the variants of ${path} are not read`);
    if (prim.type === BODY_TYPE) bodies.push({ path, prim, matrix });
    for (const child of prim.children) visit(child, matrix, path);
  };
  for (const prim of prims) visit(prim, identity, '');
  return { bodies, unresolved: composer.unresolved, unit: composer.unit };
}

/** A prim whose references are told by the ids of layers, wherever the prim comes from. */
interface BoundPrim extends Omit<UsdPrim, 'children'> {
  readonly children: readonly BoundPrim[];
  readonly references: readonly { readonly layer: string; readonly prim: string | null }[];
}

class Composer {
  readonly #records: ReadonlyMap<string, UsdLayerRecord>;
  readonly #layers: ReadonlyMap<string, UsdLayer>;
  readonly #stacks = new Map<string, readonly BoundPrim[]>();
  readonly #notes = new Set<string>();
  /** What is being resolved: broken stages refer to themselves. */
  readonly #open = new Set<string>();

  constructor(records: readonly UsdLayerRecord[]) {
    this.#records = new Map(records.map((record) => [record.id, record]));
    this.#layers = new Map(records.map(({ id, text }) => [id, parseUsd(text)]));
  }

  get unresolved(): string[] {
    return [...this.#notes];
  }

  /** The unit of the root, or where it tells none, of the first layer that does. */
  get unit(): number {
    const told = this.#layers.values().map(({ metadata }) => metadata['metersPerUnit']);
    const unit = told.find((value) => typeof value === 'number' && value > 0);
    return typeof unit === 'number' ? unit : 0.01; // which a stage means that tells none
  }

  note(text: string): void {
    this.#notes.add(text);
  }

  /** The prims of a layer with all that they refer to. */
  prims(layer: string): UsdPrim[] {
    return this.#stack(layer).map((prim) => this.#resolved(prim));
  }

  /** The prims of a layer and its sub-layers, as they stand there. */
  #stack(id: string): readonly BoundPrim[] {
    const known = this.#stacks.get(id);
    if (known) return known;
    this.#stacks.set(id, []); // for a layer that has itself below
    const { metadata, prims } = this.#layers.get(id)!;
    const below = linksIn(metadata['subLayers']).flatMap((link) => {
      const target = this.#targetOf(link, id);
      return target === null ? [] : this.#stack(target);
    });
    const stack = mergedAll([...prims.map((prim) => this.#bound(prim, id)), ...below]);
    this.#stacks.set(id, stack);
    return stack;
  }

  #bound(prim: UsdPrim, id: string): BoundPrim {
    const references = arcsOf(prim.metadata).flatMap((link) => {
      const layer = link.asset ? this.#targetOf(link, id) : id;
      return layer === null ? [] : [{ layer, prim: link.prim }];
    });
    return { ...prim, references, children: prim.children.map((child) => this.#bound(child, id)) };
  }

  #resolved(prim: BoundPrim): BoundPrim {
    const whole = prim.references.reduce((strong, { layer, prim: path }) => {
      const named = this.#layers.get(layer)!.metadata['defaultPrim'];
      const wanted = path ?? (typeof named === 'string' ? named : '');
      const key = `${layer} ${wanted}`;
      if (this.#open.has(key)) {
        this.note(`${layer} refers to itself`);
        return strong;
      }
      const found = this.#find(layer, wanted.split('/').filter(Boolean));
      if (!found) {
        this.note(`${layer} has no prim ${wanted ? `"${wanted}"` : 'by default'}`);
        return strong;
      }
      this.#open.add(key);
      const weak = this.#resolved(found);
      this.#open.delete(key);
      return merged(strong, weak);
    }, prim);
    const children = whole.children.map((child) => this.#resolved(child));
    return { ...whole, children, references: [] };
  }

  #find(layer: string, names: readonly string[]): BoundPrim | null {
    let prims = names.length > 0 ? this.#stack(layer) : [];
    let found: BoundPrim | null = null;
    for (const name of names) {
      found = prims.find((prim) => prim.name === name) ?? null;
      prims = found?.children ?? [];
    }
    return found;
  }

  #targetOf({ asset }: UsdLink, layer: string): string | null {
    const { links, missing } = this.#records.get(layer)!;
    const target = links[asset!];
    if (target !== undefined && this.#layers.has(target)) return target;
    this.note(`the layer "${asset}" is missing: ${missing[asset!] ?? 'it was not given'}`);
    return null;
  }
}

const arcsOf = (metadata: UsdPrim['metadata']): UsdLink[] => [
  ...linksIn(metadata['references']),
  ...linksIn(metadata['payload']),
];

function linksIn(value: UsdValue | undefined): UsdLink[] {
  if (value instanceof UsdLink) return [value];
  return Array.isArray(value) ? (value as readonly UsdValue[]).flatMap(linksIn) : [];
}

/** Prims of one name as one, the first being the strongest. */
function mergedAll(prims: readonly BoundPrim[]): BoundPrim[] {
  const groups = Map.groupBy(prims, ({ name }) => name);
  return Array.from(groups.values(), (group) => group.reduce(merged));
}

const merged = (strong: BoundPrim, weak: BoundPrim): BoundPrim => ({
  name: strong.name,
  specifier: strong.specifier === 'over' ? weak.specifier : strong.specifier,
  type: strong.type || weak.type,
  metadata: { ...weak.metadata, ...strong.metadata },
  attributes: { ...weak.attributes, ...strong.attributes },
  references: [...strong.references, ...weak.references],
  children: mergedAll([...strong.children, ...weak.children]),
  hasVariants: strong.hasVariants || weak.hasVariants,
});

/** The first three numbers of an attribute, or null. */
export function colorIn(value: UsdValue | undefined): readonly [number, number, number] | null {
  const [red, green, blue] = numbersIn(value);
  return blue === undefined ? null : [red!, green!, blue];
}
