/*
 * Evaluates models that drop the result of a shape operation and checks which source lines are
 * warned of. The expected lines are marked in the model's own text, and expectTold compares them
 * with the reported locations, so a missing warning fails as much as a needless one. The last test
 * instead reads the full wording, from the issues of an evaluation that fails.
 */
import { startKernel } from '@zorlen/module-vm/testing';
import { expect, test } from 'vitest';
import { replicad } from './index.ts';

/** The model's lines that are told of are those that end with "// told". */
async function expectTold(files: Readonly<Record<string, string>>) {
  const { warningsOf } = await startKernel(replicad(), files);
  const told = (await warningsOf('a.ts'))!.map(
    ({ location }) => `${location!.fileName}:${location!.startLineNumber}`,
  );
  // Locations count lines from one, hence the added 1. A statement over several lines is marked on
  // its first, where the part's name stands.
  const marked = Object.entries(files).flatMap(([path, text]) =>
    text
      .split('\n')
      .flatMap((line, index) => (line.endsWith('// told') ? [`${path}:${index + 1}`] : [])),
  );
  // Both lists are sorted because warnings of unused results come before those of dropped shapes,
  // whatever their lines. Repeated entries count, so two warnings on one marked line would fail.
  expect(told.toSorted()).toEqual(marked.toSorted());
}

/**
 * The hole reaches from z = -1 to 9 and the plate from 0 to 5, so a cut goes right through.
 */
const solids = `
  import { makeBaseBox, makeCylinder } from 'replicad';
  const plate = makeBaseBox(40, 30, 5);
  const hole = makeCylinder(4, 10, [0, 0, -1]);`;

test('a result that nobody takes is told at its line', async () => {
  const manifest = { dependencies: { drills: '1.0.0' } };
  // The marked lines differ in what stands before the call, such as a brace, "else", a loop's head
  // or a forEach callback; "würfel" needs names beyond ASCII. In the unmarked ones something takes
  // the result: a variable, a text, map, a return, or ".solids" read behind the call. The package
  // "drills" drops a result as well, but that isn't the model's own code, so it stays unmarked.
  await expectTold({
    'a.ts': `${solids}
      import { pegged } from './pegs.ts';
      import { drilled } from 'drills';
      const würfel = plate.clone();
      const parts = [plate];
      export default () => {
        plate.cut(hole); // told
        plate // told
          .clone()
          .fuse(hole);
        würfel.fillet(1); // told
        parts[0].intersect(hole); // told
        for (const size of [1, 2]) plate.chamfer(size); // told
        if (parts.length > 1) plate.shell(1, (faces) => faces.inPlane('XY')); // told
        else plate.cut(hole); // told
        [hole].forEach((tool) => plate.cut(tool)); // told
        plate.clone().rotate(90); // told
        plate.cut(hole.clone()).fillet(1, (edges) => edges.inDirection('Z')); // told

        const cut = plate.cut(hole);
        const texts = \`\${plate.cut(hole).faces.length} faces\`;
        const all = [hole].map((tool) => plate.cut(tool));
        const drill = () => plate.cut(hole);
        const pick = (at) => { return [plate, hole][at].fillet(1); };
        plate.cut(hole.clone()).translate(1, 0, 0).solids.forEach((piece) => parts.push(piece));
        // plate.cut(hole);
        return [cut.fuse(hole), pegged(plate), drilled(plate, hole)];
      };`,
    'pegs.ts': `${solids}
      export const pegged = (part) => {
        part.fuse(hole); // told
        return part.fuse(hole);
      };`,
    'package.json': JSON.stringify(manifest),
    'package-lock.json': JSON.stringify({
      lockfileVersion: 3,
      packages: { '': manifest, 'node_modules/drills': { version: '1.0.0' } },
    }),
    'node_modules/drills/package.json': '{ "name": "drills", "version": "1.0.0", "main": "a.js" }',
    'node_modules/drills/a.js':
      'export const drilled = (part, tool) => { part.cut(tool); return part.cut(tool); };',
  });
});

test('shapes that a comma or square brackets leave out are told', async () => {
  // "plate.cut[hole]" reads a property of the method and calls nothing. The object "sizes" has
  // keys of the same names, which must cause no warning. Its numbers give (1 + 1) / 2 = 1, which
  // isn't above 5, so the last return runs and gives "parts" alone. The comma within the text has
  // a space behind it, which tells it from code.
  await expectTold({
    'a.ts': `${solids}
      const sizes = { cut: [1, 2], shell: { thin: 1 } };
      const middle = (a, b) => (a + b) / sizes.cut[1];
      const text = \`return it, or leave it: \${plate}\`;
      export default () => {
        const parts = [plate.cut[hole], hole.clone().fuse(plate)]; // told
        if (middle(1, sizes.shell['thin']) > 5) return [plate, hole], text;
        return plate, parts; // told
      };`,
  });
});

// A method, a field with an arrow function and a prototype function each count as the model's own
// "cut". That silences warnings for this name in the whole model, while "fuse" is still told.
test.for([
  'class Board { part = plate; cut(tool, times = Math.max(1, 2)) { this.part = this.part.cut(tool); } }',
  'class Board { part = plate; cut = (tool) => { this.part = this.part.cut(tool); }; }',
  'function Board() { this.part = plate; } Board.prototype.cut = function (tool) { this.part = this.part.cut(tool); };',
])('objects of a model may change themselves: %s', async (board) => {
  await expectTold({
    'a.ts': `${solids}
      ${board}
      export default () => {
        const board = new Board();
        board.cut(hole);
        plate.fuse(hole); // told
        return board.part;
      };`,
  });
});

test('the words name the part as the model does, also where that fails for want of the hole', async () => {
  // Both files have a top-level "plate", so one bundle can't keep both names, yet the warning has
  // to say "plate". As the cut is dropped, the plate has no round edge for the fillet to find, and
  // the warning must come along with that error.
  const { evaluate } = await startKernel(replicad(), {
    'a.ts': `${solids}
      import { plate as other } from './b.ts';
      export default () => {
        plate.cut(hole);
        return [other, plate.fillet(1, (edges) => edges.ofCurveType('CIRCLE'))];
      };`,
    'b.ts': `${solids} export { plate };`,
  });
  const text = 'plate.cut(…)';
  await expect(evaluate('a.ts')).rejects.toMatchObject({
    issues: [
      { severity: 'error' },
      {
        severity: 'warning',
        message: `${text} changes nothing by itself: it gives a new shape. Write "const result = ${text}", and go on with that, or in a loop "plate = ${text}".`,
      },
    ],
  });
});
