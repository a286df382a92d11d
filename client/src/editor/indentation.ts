import { indentUnit } from '@codemirror/language';
import type { Extension } from '@codemirror/state';

const READ_CHARACTERS = 20_000; // this runs with each key

/** A line that opens something, and by how much the next one stands further in. */
const opening = /^([ \t]*)(?:\S.*)?[:{([]\n\1(\t| {2,4})(?=\S)/gm;

/**
 * New lines are indented as most of the text is: Python refuses a body whose lines don't begin at one place, and the
 * language counts from the line above the body. Where nothing is indented yet, as most people write the language.
 */
export function indentingLikeText(path: string): Extension {
  const usual = path.toLowerCase().endsWith('.py') ? '    ' : '  ';
  return indentUnit.compute(['doc'], ({ doc }) => {
    const counts = new Map([[usual, 0]]);
    for (const [, , unit] of doc.sliceString(0, READ_CHARACTERS, '\n').matchAll(opening)) {
      counts.set(unit!, (counts.get(unit!) ?? 0) + 1);
    }
    return Array.from(counts).reduce((most, next) => (next[1] > most[1] ? next : most))[0];
  });
}
