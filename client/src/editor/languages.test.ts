/*
 * Types into an editor with the real language support and reindenting on input, then compares the
 * whole text. This covers both what the language adds by itself and where it puts each line.
 */
import { defaultKeymap } from '@codemirror/commands';
import { indentOnInput } from '@codemirror/language';
import { keymap } from '@codemirror/view';
import { expect, test } from 'vitest';
import { Typist } from './fixtures/typist.ts';
import { languageOf } from './languages.ts';

async function openText(path: string, text?: string): Promise<Typist> {
  return new Typist([indentOnInput(), keymap.of(defaultKeymap), (await languageOf(path))!], text);
}

test('tags that are typed out stand there once', async () => {
  const typist = await openText('lamp.circuit.tsx');
  // The closing tag is typed in full, so one added by the editor would stand there twice. It also
  // has to move back out from the indentation of the line above.
  typist.type('<board width="20mm">\n<led name="D1" />\n</board>');
  expect(typist.text).toBe('<board width="20mm">\n  <led name="D1" />\n</board>');
});

test.each([
  'export default ({ width }) =>\n  drawRoundedRectangle(width, 40, 5)\n    .sketchOnPlane()\n    .extrude(4);',
  'const plate = drawCircle(5)\n  .sketchOnPlane()\n  .extrude(4);\nconst other = plate;',
  'function main() {\n  return plate\n    ?.clone()\n    .rotate(90);\n}',
  'const holes = places.map(([x, y]) =>\n  drawCircle(2)\n    .translate(x, y),\n);',
  'part = part.fillet(2, (edge) =>\n  edge\n    .inPlane("XY")\n    .ofLength(5),\n).shell(2);',
  'const sizes = [\n  1.5,\n  .5,\n];\nconst part = union(\n  cube(5),\n  ...others,\n);',
  'const list = (\n  <ul>\n    {names\n      .sort()\n      .map((name) => (\n        <li />\n      ))}\n  </ul>\n);',
])('a line stands where a formatter has it once it is typed: %j', async (text) => {
  const typist = await openText('plate.tsx');
  // The expected text without its leading spaces is what gets typed, so the indentation in the
  // result comes from the editor alone. Lines such as `.5,` and `...others` begin with a dot too,
  // but must not be indented as steps of a chain.
  typist.type(text.replace(/^ +/gm, ''));
  expect(typist.text).toBe(text);
});

test('a further step stands below those that somebody has aligned', async () => {
  // Fifteen spaces are no multiple of the unit, so the new step has to take its column from the
  // step above.
  const typist = await openText('plate.ts', 'const plate = draw()\n               .hLine(5)');
  typist.type('\n.vLine(5)');
  expect(typist.text).toBe(
    `const plate = draw()\n${' '.repeat(15)}.hLine(5)\n${' '.repeat(15)}.vLine(5)`,
  );
});
