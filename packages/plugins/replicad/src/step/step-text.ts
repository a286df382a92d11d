// OpenCascade's writer has nothing for densities and named frames in our builds, so what it wrote is completed as text.
// Each entity begins on a line of its own: "#12 = PRODUCT('Lid','Lid','',(#13));".

/** What is missing of one product. */
export interface StepAdditions {
  readonly productName: string;
  /** Grams per cubic centimetre. */
  readonly density?: number | undefined;
  /** Named frames, in the product's own frame and in the file's unit. */
  readonly datums: readonly StepDatum[];
}

export interface StepDatum {
  readonly name: string;
  readonly origin: readonly number[];
  readonly xAxis: readonly number[];
  readonly zAxis: readonly number[];
}

/** A reference to an entity, such as "#12". */
type Reference = string;

/** Adds an entity to the file. */
type Add = (entity: string) => Reference;

export function completeStepFile(
  file: Uint8Array,
  additions: readonly StepAdditions[],
): Uint8Array<ArrayBuffer> {
  const text = new TextDecoder().decode(file);
  const end = text.lastIndexOf('ENDSEC;');
  let entityCount = Number.parseInt(text.slice(text.lastIndexOf('\n#', end) + 2), 10);
  const added: string[] = [];
  const add: Add = (entity) => {
    entityCount += 1;
    added.push(`#${entityCount} = ${entity};\n`);
    return `#${entityCount}`;
  };

  const products = findProducts(text);
  const placements = additions.flatMap(({ productName, density, datums }): Insertion[] => {
    const product = products.get(quote(productName));
    if (!product && datums.length > 0) {
      throw new Error(
        `Metrova datum export could not find STEP product representation '${productName}'`,
      );
    }
    if (!product) return []; // a lone point, which the writer leaves out
    if (density !== undefined) addDensity(add, product, productName, density);
    const references = datums.map((datum) => `,${addDatum(add, datum)}`);
    return [{ at: product.itemsEnd, text: references.join('') }];
  });
  return new TextEncoder().encode(insert(text, [...placements, { at: end, text: added.join('') }]));
}

/**
 * A name as OpenCascade's writer takes it. In STEP files, what isn't plain ASCII has a code of its own. So have
 * apostrophes here: OpenCascade can't read all files in which they are doubled, as in "Pipe (5'')".
 */
export function encodeStepName(name: string): string {
  return name.replaceAll(/[^ -&(-[\]-~]+/g, (special) => {
    const units = Array.from({ length: special.length }, (_, at) =>
      special.charCodeAt(at).toString(16).toUpperCase().padStart(4, '0'),
    );
    return `\\X2\\${units.join('')}\\X0\\`;
  });
}

function quote(name: string): string {
  return `'${encodeStepName(name)}'`;
}

interface ProductEntities {
  readonly definition: Reference;
  /** The units and precision of its representation. */
  readonly context: Reference;
  /** Where the list of what its representation holds ends in the text. */
  readonly itemsEnd: number;
}

const entityPattern =
  /^(?<id>#\d+) = (?<type>PRODUCT\w*|\w*SHAPE\w*_REPRESENTATION)\((?<values>(?:'[^']*'|[^';])*)\);/gm;

/**
 * The file's products by their quoted names, which the writer breaks into lines. The assembly comes first, so a part of
 * the same name takes its place.
 */
function findProducts(text: string): Map<string, ProductEntities> {
  const entities = new Map(
    Array.from(text.matchAll(entityPattern), ({ index, 0: entity, groups }) => {
      const { id, type, values } = groups as Record<'id' | 'type' | 'values', string>;
      const references = values.replaceAll(/'[^']*'/g, '').match(/#\d+/g) ?? [];
      const lastListEnd = index + entity.lastIndexOf(')', entity.length - 3);
      return [id, { type, values, references, lastListEnd }];
    }),
  );
  const firstReference = (id: Reference) => entities.get(id)?.references[0] ?? '';

  const products = new Map<string, ProductEntities>();
  for (const { type, references } of entities.values()) {
    if (type !== 'SHAPE_DEFINITION_REPRESENTATION') continue;
    const [shape = '', representationId = ''] = references;
    const definition = firstReference(shape);
    const product = entities.get(firstReference(firstReference(definition)));
    const representation = entities.get(representationId);
    if (!product || !representation) continue; // the place of a component
    const [name = ''] = product.values.match(/'[^']*'/) ?? [];
    products.set(name.replaceAll('\n', ''), {
      definition,
      context: representation.references.at(-1)!,
      itemsEnd: representation.lastListEnd,
    });
  }
  return products;
}

function addDensity(
  add: Add,
  { definition, context }: ProductEntities,
  material: string,
  density: number,
): void {
  const grams = add('( MASS_UNIT() NAMED_UNIT(*) SI_UNIT($,.GRAM.) )');
  const centimeters = add('( LENGTH_UNIT() NAMED_UNIT(*) SI_UNIT(.CENTI.,.METRE.) )');
  const factors = [`${grams},1.`, `${centimeters},-3.`].map((factor) =>
    add(`DERIVED_UNIT_ELEMENT(${factor})`),
  );
  const unit = add(`DERIVED_UNIT((${factors.join()}))`);
  const properties = {
    'material name': `DESCRIPTIVE_REPRESENTATION_ITEM(${quote(material)},'')`,
    density: `MEASURE_REPRESENTATION_ITEM('g/cm3',POSITIVE_RATIO_MEASURE(${formatReal(density)}),${unit})`,
  };
  for (const [name, item] of Object.entries(properties)) {
    const property = add(`PROPERTY_DEFINITION('material property','${name}',${definition})`);
    const value = add(`REPRESENTATION('${name}',(${add(item)}),${context})`);
    add(`PROPERTY_DEFINITION_REPRESENTATION(${property},${value})`);
  }
}

function addDatum(add: Add, { name, origin, xAxis, zAxis }: StepDatum): Reference {
  const point = add(`CARTESIAN_POINT${formatTriple(origin)}`);
  const [z, x] = [zAxis, xAxis].map((axis) => add(`DIRECTION${formatTriple(axis)}`));
  return add(`AXIS2_PLACEMENT_3D(${quote(name)},${point},${z},${x})`);
}

function formatTriple(triple: readonly number[]): string {
  return `('',(${triple.map(formatReal).join()}))`;
}

/** STEP tells a real number by its point. */
function formatReal(value: number): string {
  const [digits = '', exponent] = String(value).split('e');
  const mantissa = digits.includes('.') ? digits : `${digits}.`;
  return exponent === undefined ? mantissa : `${mantissa}E${exponent}`;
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
