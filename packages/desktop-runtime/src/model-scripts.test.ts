/*
 * Tables of short scripts pin down when a Python script counts as a model and when a script with
 * elements counts as a circuit. Both answers come from regular expressions over the text, so many
 * rows differ only in layout, comments or strings. The last test keeps the expressions from
 * becoming slow on long input.
 */
import { expect, test } from 'vitest';
import { drawsCircuit, runsAsModel } from './model-scripts.ts';

// One outer line that does more than define is enough, such as `show(Box(1, 2, 3))`. In the row
// about screws, "They are made by screw(4)." would be such a line if the long text weren't cut out
// first. A `with BuildPart()` stands in for the import only at the start of a line.
test.each([
  ['from build123d import *\nfrom ocp_vscode import show\nshow(Box(1, 2, 3))', true],
  ['import os, build123d as bd\r\n\r\nlid = bd.Box(1, 2, 3)\r\n', true],
  ['from build123d import *\nwith BuildPart() as lid:\n    Box(1, 2, 3)', true],
  [
    'from build123d import *\ndef lid():\n    show(Box(1, 2, 3))\nif __name__ == "__main__":\n    lid()',
    true,
  ],
  [
    `"""Screws.
They are made by screw(4).
"""
from build123d import (
    Box,
)
try:
    import numpy
except ImportError:
    numpy = None

PITCH: float = 0.7
SIZES = [
    3,
]

@cache
def screw(
    size,
) -> Part:
    return Box(size, 1, 1)
`,
    false,
  ],
  ['length = 80.0\n\nwith BuildPart() as plate:\n    Box(length, 60, 10)', true],
  ['def lid():\n    with BuildPart() as part:\n        Box(1, 2, 3)\n    return part', false],
  ['print(sum([1, 2]))', false],
])('%s runs as a model: %s', (script, isModel) => {
  expect(runsAsModel(script)).toBe(isModel);
});

// Comments are cut out before elements are looked for, so their `<div>` and `<p>` don't make a
// page. `Array<a>` is no link, as a letter stands before the bracket. A lone `<chip>` counts only
// with a default export, while a `<board>` needs just some export.
test.each([
  ['export default () => (\n  <board width="20mm"><led name="D1" /></board>\n);', true],
  ['export const Lamp = () => <board>{/* no <div> */}</board>; // a lamp', true],
  [
    'import { Fragment } from "react"\nconst Lamp = () => <chip name="U1" />\nexport default Lamp',
    true,
  ],
  ['import { Lamp } from "./Lamp";\nexport default () => <Lamp pcbX={5} />;', true],
  ['export const Pad = () => <chip name="U1" />;', false],
  ['export default () => <div className="board">Hello</div>;', false],
  [
    'import { Viewer } from "@tscircuit/viewer";\nexport default () => <p>\n<Viewer code="<board />" /></p>;',
    false,
  ],
  ['export default function App() { return <Layout><Home /></Layout>; }', false],
  ['const board: Array<a> = []; export default () => <board />;', true],
  ['const pictures = "image/*"; export default () => <board />; // no <p>', true],
])('%s draws a circuit: %s', (script, isCircuit) => {
  expect(drawsCircuit(script)).toBe(isCircuit);
});

test('what a model repeats without an end is read in one go', () => {
  expect(runsAsModel(`from build123d import *\n${'a'.repeat(1_000_000)}`)).toBe(true);
  expect(drawsCircuit(`<board />${'/* '.repeat(1_000_000)}`)).toBe(false);
});
