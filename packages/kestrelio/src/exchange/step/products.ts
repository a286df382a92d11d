/*
 * Writes the product instances of a STEP file through a shared writer. Adding an instance returns
 * its number, which later instances put into their text, so whatever is referred to is written
 * first. The constructor writes what all products share, and each product then gets a chain from
 * its PRODUCT over formation and definition to its shape. One object has to serve the whole file,
 * because it remembers the ids that are taken.
 */
import { _refs, _s } from './literals.ts';
import type { _Writer } from './writer.ts';

/** Writes the products of a file, and what all of them refer to. */
export class _ProductWriter {
  readonly #w: _Writer;
  readonly #application: number;
  readonly #productContext: number;
  /**
   * Written with the first product and shared by the later ones, so a file without products has
   * none.
   */
  #definitionContext: number | undefined;
  readonly #ids = new Set<string>();
  /** The units, and how exact the file is. */
  readonly context: number;

  constructor(w: _Writer) {
    this.#w = w;
    this.#application = w.add(
      "APPLICATION_CONTEXT('core data for automotive mechanical design processes')",
    );
    w.add(
      `APPLICATION_PROTOCOL_DEFINITION('international standard','automotive_design',2000,#${this.#application})`,
    );
    this.#productContext = w.add(`PRODUCT_CONTEXT('',#${this.#application},'mechanical')`);
    this.context = writeContext(w);
  }

  /** A product that has the given shape. */
  add(label: string, representation: string, items: readonly number[]): void {
    // The product comes first, then the representation with its items. The last instance ties the
    // two together, and without it the shape would belong to no product.
    const { shape } = this.newProduct(label);
    const w = this.#w;
    const written = w.add(`${representation}(${_s(label)},${_refs(items)},#${this.context})`);
    w.add(`SHAPE_DEFINITION_REPRESENTATION(#${shape},#${written})`);
  }

  newProduct(label: string): { readonly definition: number; readonly shape: number } {
    const w = this.#w;
    const names = `${_s(this.#idFor(label))},${_s(label)}`;
    const product = w.add(`PRODUCT(${names},'',(#${this.#productContext}))`);
    w.add(`PRODUCT_RELATED_PRODUCT_CATEGORY('part',$,(#${product}))`);
    const formation = w.add(`PRODUCT_DEFINITION_FORMATION('','',#${product})`);
    this.#definitionContext ??= w.add(
      `PRODUCT_DEFINITION_CONTEXT('part definition',#${this.#application},'design')`,
    );
    const definition = w.add(
      `PRODUCT_DEFINITION('design','',#${formation},#${this.#definitionContext})`,
    );
    return { definition, shape: w.add(`PRODUCT_DEFINITION_SHAPE('','',#${definition})`) };
  }

  /** Programs that go by the id would take two products of one id for the same part. */
  #idFor(label: string): string {
    let id = label;
    // Three products called 'bolt' get the ids 'bolt', 'bolt-2' and 'bolt-3'. A suffix that is
    // already taken, by a label 'bolt-2' for example, is passed over. The visible name stays the
    // plain label.
    for (let count = 2; this.#ids.has(id); count += 1) id = `${label}-${count}`;
    this.#ids.add(id);
    return id;
  }
}

function writeContext(w: _Writer): number {
  const length = w.add('(LENGTH_UNIT() NAMED_UNIT(*) SI_UNIT(.MILLI.,.METRE.))');
  const angle = w.add('(NAMED_UNIT(*) PLANE_ANGLE_UNIT() SI_UNIT($,.RADIAN.))');
  const solidAngle = w.add('(NAMED_UNIT(*) SI_UNIT($,.STERADIAN.) SOLID_ANGLE_UNIT())');
  // The accuracy is 1.E-7 in the length unit above, which is the millimetre.
  const uncertainty = w.add(
    `UNCERTAINTY_MEASURE_WITH_UNIT(LENGTH_MEASURE(1.E-7),#${length},'distance_accuracy_value','')`,
  );
  return w.add(
    `(GEOMETRIC_REPRESENTATION_CONTEXT(3) GLOBAL_UNCERTAINTY_ASSIGNED_CONTEXT((#${uncertainty})) GLOBAL_UNIT_ASSIGNED_CONTEXT(${_refs([length, angle, solidAngle])}) REPRESENTATION_CONTEXT('',''))`,
  );
}
