/*
 * Cuts a STEP text down to a few bodies and gives each a new chain of product entities, so that an
 * importer lists them apart. What a body and its context refer to is gathered as a set of numbers
 * first. Then the statements with those numbers are copied from the text as they stand, and the
 * new entities follow.
 */
import {
  integerOf,
  Ref,
  representationItems,
  withoutComments,
  type StepText,
  type Value,
} from '@zorlen/opencascade/step-text';

/** Writes a file with single bodies of another one. Each is a product of its own, whose name is the body's number. */
export function writeExcerpt(file: StepText, text: string, bodies: readonly number[]): Uint8Array {
  const representations = new Map(
    [...representationItems(file)].flatMap(([representation, items]) =>
      items.map((item) => [item, representation] as const),
    ),
  );
  const needed = new Set<number>();
  const products: string[] = [];
  // New entities count on from the highest number, so they don't clash with kept ones: after #812
  // comes #813.
  let last = file.entities.keys().reduce((most, id) => Math.max(most, id), 0);
  const add = (entity: string) => {
    last += 1;
    products.push(`#${last}=${entity};`);
    return last;
  };
  for (const body of bodies) {
    const [, [, , context]] = file.get(representations.get(body) ?? null);
    collect(file, body, needed);
    collect(file, integerOf(context), needed);
    const product = add(`PRODUCT('${body}','${body}','',())`);
    const formation = add(`PRODUCT_DEFINITION_FORMATION('','',#${product})`);
    const definition = add(`PRODUCT_DEFINITION('','',#${formation},$)`);
    const shape = add(`PRODUCT_DEFINITION_SHAPE('','',#${definition})`);
    const items = add(`SHAPE_REPRESENTATION('',(#${body}),#${integerOf(context)})`);
    add(`SHAPE_DEFINITION_REPRESENTATION(#${shape},#${items})`);
  }
  const plain = withoutComments(text);
  const start = plain.indexOf('DATA;') + 'DATA;'.length;
  // Quoted strings are matched as wholes, so the semicolon in 'a;b' doesn't end a statement.
  const kept = plain
    .slice(start)
    .matchAll(/#(\d+)\s*=[^';]*(?:'[^']*'[^';]*)*;/g)
    .filter(([, id]) => needed.has(Number(id)))
    .map(([statement]) => statement);
  const lines = [plain.slice(0, start), ...kept, ...products, 'ENDSEC;END-ISO-10303-21;'];
  return new TextEncoder().encode(lines.join('\n'));
}

/** Adds an instance, and those that it names, to the known ones. */
function collect({ entities, complex }: StepText, first: number, known: Set<number>): void {
  // A stack instead of recursion, so long chains of references can't overflow the call stack.
  // Numbers already known are skipped, which ends cycles and lets bodies share instances.
  const open: Value[] = [new Ref(first)];
  for (let next = open.pop(); next !== undefined; next = open.pop()) {
    if (Array.isArray(next)) open.push(...(next as readonly Value[]));
    if (!(next instanceof Ref) || known.has(next.id)) continue;
    known.add(next.id);
    open.push(...(entities.get(next.id)?.[1] ?? []));
    for (const values of complex.get(next.id)?.values() ?? []) open.push(...values);
  }
}
