// What OpenCascade's writer can't write in our builds, or only at a price: it keeps all solids that it has ever
// coloured, and writes their colours twice.

import { linearToSrgb, type LinearColor } from '@zorlen/gltf';
import type { StepProduct } from './products.ts';
import {
  openStepFile,
  quoteName,
  type ProductEntities,
  type Reference,
  type StepFile,
} from './step-file.ts';
import type { ResolvedInterface } from './step-solid.ts';

type Datum = Extract<ResolvedInterface, { readonly kind: 'datum' }>;

/** Gives products their colours, densities and frames, and names to faces that the writer has left without. */
export function completeStepFile(
  bytes: Uint8Array,
  products: readonly StepProduct[],
  lengthScale: number,
): Uint8Array<ArrayBuffer> {
  const file = openStepFile(bytes);
  const addColors = createColorWriter(file);
  for (const { name, density, interfaces, occurrences } of products) {
    // Products are looked up by their name as STEP text, so the key has to be quoted just as names
    // in the file are.
    const entities = file.products.get(quoteName(name));
    if (!entities) {
      throw new Error(`Metrova datum export could not find STEP product representation '${name}'`);
    }
    addColors(entities, occurrences);
    if (density !== undefined) addDensity(file.add, entities, name, density);
    for (const known of interfaces) {
      // A datum becomes a new item of the product, while any other interface only gives its name
      // to a face that is there already.
      if (known.kind === 'datum') file.addItem(entities, addDatum(file.add, known, lengthScale));
      // It loses faces that stand for others in another place, as a top does, while it turns round corners.
      else file.nameFace(entities, known.faceIndex, known.name);
    }
  }
  return file.toBytes();
}

/**
 * The map of styles lives as long as the returned function, so products and copies with the same
 * four colour numbers share one surface style.
 */
function createColorWriter({ add, components }: StepFile) {
  const styles = new Map<string, Reference>();
  const styleOf = (color: LinearColor) =>
    styles.getOrInsertComputed(color.join(), () => addSurfaceStyle(add, color));

  return (
    { frame, items, context }: ProductEntities,
    occurrences: StepProduct['occurrences'],
  ): void => {
    // A product has its first copy's colour, unless a copy has none.
    const color = occurrences.every((copy) => copy.color) && occurrences[0]?.color;
    const style = color && add(`PRESENTATION_STYLE_ASSIGNMENT((${styleOf(color)}))`);
    // Has one entry for each item, in the same order, or none at all if the product has no colour
    // of its own. The overriding styles below find their counterpart by that index.
    const styled = style ? items.map((item) => add(`STYLED_ITEM('color',(${style}),${item})`)) : [];
    // Each coloured copy gets a representation of its own, tied to its component, as the context
    // in which its style holds. If one copy is red and another has no colour, the product stays
    // unstyled and the red copy gets a plain STYLED_ITEM, as there is nothing to override.
    const overriding = occurrences.flatMap(({ name, color }) => {
      if (!color) return [];
      const place = add(`SHAPE_REPRESENTATION('',(${frame}),${context})`);
      add(`SHAPE_DEFINITION_REPRESENTATION(${components.get(quoteName(name))},${place})`);
      const style = add(`PRESENTATION_STYLE_BY_CONTEXT((${styleOf(color)}),${place})`);
      return items.map((item, index) =>
        styled[index]
          ? add(`OVER_RIDING_STYLED_ITEM('overriding color',(${style}),${item},${styled[index]})`)
          : add(`STYLED_ITEM('color',(${style}),${item})`),
      );
    });
    const all = [...styled, ...overriding].join(',\n');
    // Without any coloured copy, there is nothing to present, and an empty list is not written.
    if (all === '') return;
    add(`MECHANICAL_DESIGN_GEOMETRIC_PRESENTATION_REPRESENTATION('',(${all}),${context})`);
  };
}

/**
 * Builds the style from the inside out, since each entity needs the reference of the one it holds.
 */
function addSurfaceStyle(add: StepFile['add'], [red, green, blue, alpha]: LinearColor): Reference {
  const rgb = add(`COLOUR_RGB('',${[red, green, blue].map(toSrgb).map(formatReal).join()})`);
  const area = add(`FILL_AREA_STYLE('',(${add(`FILL_AREA_STYLE_COLOUR('',${rgb})`)}))`);
  const styles = [add(`SURFACE_STYLE_FILL_AREA(${area})`)];
  if (alpha < 1) {
    // STEP tells transparency instead of opacity: an alpha of 0.9 becomes 0.1, where the bare
    // subtraction gives 0.09999999999999998.
    const transparency = add(`SURFACE_STYLE_TRANSPARENT(${formatReal(round(1 - alpha))})`);
    styles.push(
      add(`SURFACE_STYLE_RENDERING_WITH_PROPERTIES(.NORMAL_SHADING.,${rgb},(${transparency}))`),
    );
  }
  const side = add(`SURFACE_SIDE_STYLE('',(${styles.join()}))`);
  return add(`SURFACE_STYLE_USAGE(.BOTH.,${side})`);
}

function toSrgb(linear: number): number {
  return round(linearToSrgb(linear));
}

function round(share: number): number {
  return Number(share.toFixed(6));
}

function addDensity(
  add: StepFile['add'],
  { definition, context }: ProductEntities,
  material: string,
  density: number,
): void {
  const grams = add('( MASS_UNIT() NAMED_UNIT(*) SI_UNIT($,.GRAM.) )');
  const centimeters = add('( LENGTH_UNIT() NAMED_UNIT(*) SI_UNIT(.CENTI.,.METRE.) )');
  // Grams to the power of 1 and centimetres to the power of -3 make g/cm3, so the density is
  // written as given, without a conversion.
  const factors = [`${grams},1.`, `${centimeters},-3.`].map((factor) =>
    add(`DERIVED_UNIT_ELEMENT(${factor})`),
  );
  const unit = add(`DERIVED_UNIT((${factors.join()}))`);
  const properties = {
    'material name': `DESCRIPTIVE_REPRESENTATION_ITEM(${quoteName(material)},'')`,
    density: `MEASURE_REPRESENTATION_ITEM('g/cm3',POSITIVE_RATIO_MEASURE(${formatReal(density)}),${unit})`,
  };
  // Both properties take the same three steps: a property of the product's definition, a
  // representation that holds the value, and a link between the two.
  for (const [name, item] of Object.entries(properties)) {
    const property = add(`PROPERTY_DEFINITION('material property','${name}',${definition})`);
    const value = add(`REPRESENTATION('${name}',(${add(item)}),${context})`);
    add(`PROPERTY_DEFINITION_REPRESENTATION(${property},${value})`);
  }
}

function addDatum(
  add: StepFile['add'],
  { name, origin, xAxis, zAxis }: Datum,
  lengthScale: number,
): Reference {
  // Only the origin is scaled: the axes are directions, which have no unit of length.
  const place = origin.map((coordinate) => coordinate * lengthScale);
  const point = add(`CARTESIAN_POINT${formatTriple(place)}`);
  const [z, x] = [zAxis, xAxis].map((axis) => add(`DIRECTION${formatTriple(axis)}`));
  // The z axis comes before the x axis, as AXIS2_PLACEMENT_3D takes the main axis first and the
  // reference direction second.
  return add(`AXIS2_PLACEMENT_3D(${quoteName(name)},${point},${z},${x})`);
}

/**
 * Brings the empty name and the outer brackets along, so that callers only put the entity's type
 * in front.
 */
function formatTriple(triple: readonly number[]): string {
  return `('',(${triple.map(formatReal).join()}))`;
}

/** STEP tells a real number by its point. */
function formatReal(value: number): string {
  // JavaScript writes whole numbers without a point and tiny ones with an exponent, so 5 becomes
  // "5.", 1e-7 becomes "1.E-7", and 0.25 stays as it is.
  const [digits = '', exponent] = String(value).split('e');
  const mantissa = digits.includes('.') ? digits : `${digits}.`;
  return exponent === undefined ? mantissa : `${mantissa}E${exponent}`;
}
