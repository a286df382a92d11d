import { getOwn, isPlainRecord, type PlainRecord } from '@zorlen/core';
import { referenceOf, typesOf, type FindType } from '../definitions.ts';
import { schemaListKeywords } from '../keywords.ts';

/**
 * The schemas that lead back to themselves without taking a step into the value, such as a type that is
 * an alias of itself: checking a value against them would never end.
 */
export function findValuelessLoops(
  findType: FindType,
  schemas: Iterable<PlainRecord>,
): ReadonlySet<PlainRecord> {
  const loops = new Set<PlainRecord>();
  const state = new Map<PlainRecord, 'open' | 'done'>();
  // A chain of references may have any length, so the search keeps its own stack.
  const path: { schema: PlainRecord; next: PlainRecord[] }[] = [];
  const enter = (schema: PlainRecord): void => {
    state.set(schema, 'open');
    path.push({ schema, next: schemasOfSameValue(findType, schema) });
  };
  for (const start of schemas) {
    if (!state.has(start)) enter(start);
    for (let step = path.at(-1); step !== undefined; step = path.at(-1)) {
      const next = step.next.pop();
      if (next === undefined) {
        state.set(step.schema, 'done');
        path.pop();
      } else if (!state.has(next)) {
        enter(next);
      } else if (state.get(next) === 'open') {
        loops.add(next);
      }
    }
  }
  return loops;
}

/** The schemas that judge the very value that this one judges. */
function schemasOfSameValue(findType: FindType, schema: PlainRecord): PlainRecord[] {
  const listed = [...schemaListKeywords].map((keyword) => getOwn(schema, keyword));
  const single = ['not', 'if', 'then', 'else'].map((keyword) => getOwn(schema, keyword));
  // An inline choice is itself what its chosen schema describes.
  const choices = Object.hasOwn(schema, 'selector') ? getOwn(schema, 'choices') : undefined;
  return [
    ...typesOf(schema).map((member) => findType(referenceOf(member))),
    ...listed.filter(Array.isArray).flat(),
    ...single,
    ...Object.values(choices ?? {}),
  ].filter(isPlainRecord);
}
