/*
 * Reads tables out of a parsed STEP file, keyed or paired by instance numbers, so that callers can
 * go from a representation to its items, its product's name or its equals. The name lookup builds
 * on the pairs of definition and representation, and follows references from there to the product.
 * Links that can't be followed there are left out rather than ending the read.
 */
import { integerOf, Ref, type StepText, type Value } from './structure.ts';

/** The items of each representation. */
export function representationItems(file: StepText): ReadonlyMap<number, readonly number[]> {
  const found = new Map<number, readonly number[]>();
  const enter = (id: number, name: string, items: Value | undefined) => {
    // The ending alone lets in SHAPE_DEFINITION_REPRESENTATION as well, but its second value is a
    // reference and not a list, so it is dropped here.
    if (!name.endsWith('REPRESENTATION') || !Array.isArray(items)) return;
    const refs = (items as readonly Value[]).flatMap((item) =>
      item instanceof Ref ? item.id : [],
    );
    found.set(id, refs);
  };
  for (const [id, [type, values]] of file.entities) enter(id, type, values[1]);
  for (const [id, parts] of file.complex) {
    for (const [name, values] of parts) enter(id, name, values[1]);
  }
  return found;
}

/** The names of products by the representations that show them. */
export function namesOfRepresentations(file: StepText): Map<number, string> {
  const names = new Map<number, string>();
  for (const [definition, representation] of shapeDefinitionsOf(file)) {
    try {
      const [, [, , formation]] = file.get(definition);
      const [, [, , product]] = file.get(formation!);
      const [, values] = file.get(product!);
      // The product's second value is preferred, and its first stands in where that is blank:
      // ('P-7', ' ') gives 'P-7'.
      const name = [values[1], values[0]].find((text) => typeof text === 'string' && text.trim());
      if (typeof name === 'string') names.set(representation, name);
    } catch {
      continue; // the part can be read without its name
    }
  }
  return names;
}

/** Product definitions, each with the representation of its shape. */
export function shapeDefinitionsOf(
  file: StepText,
): (readonly [definition: number, representation: number])[] {
  return file.ofType('SHAPE_DEFINITION_REPRESENTATION').flatMap((id) => {
    try {
      const [, [shape, representation]] = file.get(id);
      const [, [, , definition]] = file.get(shape!);
      const type = file.typeOf(definition!);
      // Occurrences in assemblies are reached through the same kind of instance; their type lacks
      // PRODUCT_DEFINITION, so they give no pair.
      if (!type.includes('PRODUCT_DEFINITION') || type.includes('SHAPE')) return [];
      return [[integerOf(definition), integerOf(representation)] as const];
    } catch {
      return [];
    }
  });
}

/** Representations that show the same thing at the same place. */
export function plainRelationsOf(file: StepText): (readonly [number, number])[] {
  const types = ['SHAPE_REPRESENTATION_RELATIONSHIP', 'REPRESENTATION_RELATIONSHIP'];
  return file.ofType(...types).flatMap((id) => {
    const [, , a, b] = file.get(id)[1];
    return a instanceof Ref && b instanceof Ref ? [[a.id, b.id] as const] : [];
  });
}
