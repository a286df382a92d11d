// OpenCascade's writer begins each entity on a line of its own: "#12 = PRODUCT('Lid','Lid','',(#13));".

/** A reference to an entity, such as "#12". */
export type Reference = string;

/** A file of OpenCascade's writer that is being completed. */
export interface StepFile {
  /** The products by their quoted names, as are the components. */
  readonly products: ReadonlyMap<string, ProductEntities>;
  /** The entities that stand for the form of each component. */
  readonly components: ReadonlyMap<string, Reference>;
  add(entity: string): Reference;
  /** Gives a face of a product its name, unless it has one. Faces are counted as OpenCascade explores them. */
  nameFace(product: ProductEntities, faceIndex: number, name: string): void;
  /** Adds to what a product consists of. */
  addItem(product: ProductEntities, item: Reference): void;
  toBytes(): Uint8Array<ArrayBuffer>;
}

export interface ProductEntities {
  readonly definition: Reference;
  /** Its own frame, of which its items follow: solids, surfaces or curves. */
  readonly frame: Reference;
  readonly items: readonly Reference[];
  /** The units and precision of the items. */
  readonly context: Reference;
  /** Where the list of items ends in the text. */
  readonly itemsEnd: number;
}

export function openStepFile(file: Uint8Array): StepFile {
  const text = mendNames(new TextDecoder().decode(file));
  const end = text.lastIndexOf('ENDSEC;');
  let entityCount = Number.parseInt(text.slice(text.lastIndexOf('\n#', end) + 2), 10);
  const entities: string[] = [];
  const insertions: Insertion[] = [];
  const facesOf = new Map<ProductEntities, readonly Reference[]>();
  let nameless: ReadonlyMap<Reference, number> | undefined;
  return {
    ...findEntities(text),
    add(entity) {
      entityCount += 1;
      entities.push(`#${entityCount} = ${entity};\n`);
      return `#${entityCount}`;
    },
    nameFace(product, faceIndex, name) {
      const faces = facesOf.getOrInsertComputed(product, () => listFaces(text, product));
      nameless ??= findNamelessFaces(text);
      const at = nameless.get(faces[faceIndex] ?? '');
      if (at !== undefined) insertions.push({ at, text: encodeName(name) });
    },
    addItem({ itemsEnd }, item) {
      insertions.push({ at: itemsEnd, text: `,${item}` });
    },
    toBytes: () =>
      new TextEncoder().encode(insert(text, [...insertions, { at: end, text: entities.join('') }])),
  };
}

const namedEntity = /^#\d+ = (?:PRODUCT|NEXT_ASSEMBLY_USAGE_OCCURRENCE)\((?:'[^']*'|[^';])*;/gm;

/**
 * The writer breaks long names into lines, and not all readers find a letter's code that goes on in the next one. Some
 * take a component's number for its name where that has no ASCII letters, so the name stands in both places.
 */
function mendNames(text: string): string {
  return text.replaceAll(namedEntity, (entity) =>
    entity.replaceAll('\n', '').replace(/(?<=OCCURRENCE\()'\d+', *('[^']*')/, '$1,$1'),
  );
}

/** A name as the writer writes it. */
export function quoteName(name: string): string {
  return `'${encodeName(name)}'`;
}

/**
 * A name as the writer takes it. In STEP files, what isn't plain ASCII has a code of its own. So have apostrophes here:
 * OpenCascade can't read all files in which they are doubled, as in "Pipe (5'')".
 */
export function encodeName(name: string): string {
  return name.replaceAll(
    /[\u{10000}-\u{10ffff}]+|[^ -&(-[\]-~\u{10000}-\u{10ffff}]+/gu,
    encodeLetters,
  );
}

/** The letters have codes of one size. */
function encodeLetters(letters: string): string {
  const size = letters.codePointAt(0)! > 0xffff ? 4 : 2;
  const codes = Array.from(letters, (letter) => letter.codePointAt(0)!.toString(16));
  const digits = codes.map((code) => code.padStart(2 * size, '0').toUpperCase());
  return `\\X${size}\\${digits.join('')}\\X0\\`;
}

const entityPattern =
  /^(?<id>#\d+) = (?<type>PRODUCT\w*|NEXT_ASSEMBLY_USAGE_OCCURRENCE|\w*SHAPE\w*_REPRESENTATION)\((?<values>(?:'[^']*'|[^';])*)\);/gm;

function findEntities(text: string): Pick<StepFile, 'products' | 'components'> {
  const entities = new Map(
    Array.from(text.matchAll(entityPattern), ({ index, 0: entity, groups }) => {
      const { id, type, values } = groups as Record<'id' | 'type' | 'values', string>;
      const names = values.match(/'[^']*'/g) ?? [];
      const references = values.replaceAll(/'[^']*'/g, '').match(/#\d+/g) ?? [];
      const lastListEnd = index + entity.lastIndexOf(')', entity.length - 3);
      return [id, { type, names, references, lastListEnd }];
    }),
  );
  const follow = (id: Reference | undefined) => entities.get(id ?? '');

  const products = new Map<string, ProductEntities>();
  const components = new Map<string, Reference>();
  for (const [id, { type, references }] of entities) {
    const described = follow(references[0]);
    if (described?.type === 'NEXT_ASSEMBLY_USAGE_OCCURRENCE') {
      components.set(described.names[1]!, id);
    }
    if (type !== 'SHAPE_DEFINITION_REPRESENTATION') continue;
    const definition = described!.references[0]!;
    const product = follow(follow(follow(definition)!.references[0])!.references[0])!;
    const representation = follow(references[1])!;
    const [frame, ...items] = representation.references;
    const context = items.pop()!;
    const itemsEnd = representation.lastListEnd;
    // The assembly comes first, so a part of the same name takes its place.
    products.set(product.names[0]!, { definition, frame: frame!, items, context, itemsEnd });
  }
  return { products, components };
}

/** The faces of a product's solids, which follow it in the text. Cavities would come in another order. */
function listFaces(text: string, { items, itemsEnd }: ProductEntities): readonly Reference[] {
  const referencesOf = (id: Reference | undefined, type: string) => {
    const start = `\n${id} = ${type}(`;
    const at = text.indexOf(start, itemsEnd);
    return at === -1 ? [] : text.slice(at + start.length, text.indexOf(';', at)).match(/#\d+/g);
  };
  const shells = items.map((item) => referencesOf(item, 'MANIFOLD_SOLID_BREP')?.[0]);
  if (shells.includes(undefined)) return [];
  return Array.from(new Set(shells.flatMap((shell) => referencesOf(shell, 'CLOSED_SHELL') ?? [])));
}

/** Where their names belong. */
function findNamelessFaces(text: string): ReadonlyMap<Reference, number> {
  const faces = text.matchAll(/^(#\d+) = ADVANCED_FACE\('(?=')/gm);
  return new Map(
    Array.from(faces, ({ 0: start, 1: id = '', index }) => [id, index + start.length]),
  );
}

interface Insertion {
  readonly at: number;
  readonly text: string;
}

function insert(text: string, insertions: readonly Insertion[]): string {
  const inOrder = insertions.toSorted((a, b) => a.at - b.at);
  const pieces = inOrder.map(
    ({ at, text: added }, index) => text.slice(inOrder[index - 1]?.at, at) + added,
  );
  return pieces.join('') + text.slice(inOrder.at(-1)?.at);
}
