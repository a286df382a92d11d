import { readFileSync } from 'node:fs';
import { readGlbJson } from '@zorlen/gltf';
import { startKernel } from '@zorlen/module-vm/testing';
import type { KernelIssue } from '@zorlen/types';
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import type { PythonModelHandle } from '@zorlen/native-kernels/python-kernel';
import { evaluateModel } from './fixtures/evaluate-model.ts';
import { canUseLibrary, prepareMilliseconds, useLibrary } from './fixtures/prepared-library.ts';
import { build123d } from './index.ts';

const plate = `
from build123d import Box, Color, Cylinder
from parts.holes import drill

def main(width: float = 40.0, holes: int = 2, name: str = "Plate"):
    print("drilling", holes, width)
    plate = drill(Box(width, 20, 5), width, holes)
    plate.label, plate.color = name, Color(1, 0, 0)
    return plate
`;
const holes = `
from build123d import Cylinder, Pos

def drill(plate, width, count):
    for number in range(count):
        plate = plate - Pos(width * ((number + 1) / (count + 1) - 0.5)) * Cylinder(2, 10)
    return plate
`;
const project = { 'plate.build123d.py': plate, 'parts/holes.py': holes };

const corners = ['0 0 0', '1 0 0', '0 1 0'].map((place) => `vertex ${place}`).join('\n');
const knob = `solid k
facet normal 0 0 1
outer loop
${corners}
endloop
endfacet
endsolid k
`;

describe.runIf(canUseLibrary)('a Python model', () => {
  let kernel: Awaited<ReturnType<typeof startOwn>>;
  const startOwn = (files: Readonly<Record<string, string | Uint8Array>>) =>
    startKernel<PythonModelHandle>(build123d(), files);

  beforeAll(async () => {
    await useLibrary();
    kernel = await startOwn({});
  }, prepareMilliseconds);
  afterAll(() => kernel?.dispose());

  /** Gives the kernel another project. Its Python stays, which takes seconds to start. */
  async function open(files: Parameters<typeof startOwn>[0] = project) {
    const other = await startOwn(files);
    onTestFinished(() => other.dispose());
    Object.assign(kernel.runtime, other.runtime, { operationId: kernel.runtime.operationId + 1 });
  }

  test('tells its parameters, and is shown and exported', async () => {
    await open();
    const log = vi.spyOn(console, 'log').mockImplementation(() => undefined);
    const entry = 'plate.build123d.py';
    expect(await kernel.describe(entry)).toMatchObject({
      success: true,
      data: { parameters: { defaults: { width: 40, holes: 2, name: 'Plate' } } },
    });
    const handle = await kernel.evaluate(entry, { width: 60, holes: 1, name: 'Gehäuse' });
    expect(log).toHaveBeenCalledWith('drilling 1 60.0');
    const content = { includeEdges: true, includeTopology: true };
    const { content: glb, tessellation } = await kernel.render(handle, { content });
    const { nodes, materials } = readGlbJson(glb as Uint8Array);
    expect(nodes).toMatchObject([{ name: 'Gehäuse' }]);
    expect(materials![0]!.pbrMetallicRoughness!.baseColorFactor).toEqual([1, 0, 0, 1]);
    expect(tessellation!.triangles).toBeGreaterThan(50);
    const fine = await kernel.render(handle, { options: { tessellation: 'high' } });
    expect(fine.tessellation!.triangles).toBeGreaterThan(tessellation!.triangles);

    const { files } = await kernel.export('step', handle);
    expect(files).toMatchObject([{ name: 'assembly.step' }]);
    const step = Buffer.from(files[0]!.bytes).toString();
    expect(step).toContain('CYLINDRICAL_SURFACE');
    expect(step).toContain(String.raw`PRODUCT('Geh\X2\00E4\X0\use'`);
    expect((await kernel.export('glb', handle)).files).toMatchObject([{ name: 'model.glb' }]);
  });

  test('takes 62.5 in place of 60, unless it asks for whole numbers', async () => {
    await open({
      'plate.py':
        'def main(width=60, depth: float | None = 40, holes: int = 4, flat=True): return 7',
    });
    const types = { width: 'number', depth: 'number', holes: 'integer', flat: 'boolean' };
    const properties = Object.entries(types).map(([name, type]) => [name, { type }]);
    expect(await kernel.describe('plate.py')).toMatchObject({
      data: { parameters: { schema: { properties: Object.fromEntries(properties) } } },
    });
  });

  test('tells parameters whose values are sure without running it', async () => {
    const sizes = 'from build123d import *\nimport math\nLENS = 40\n';
    const models = [
      ['a=LENS, b=3 * MM, c=-IN / 2', sizes, { a: 40, b: 3, c: -12.7 }],
      ['a=math.pi, b=0.1 * 3', sizes, { a: Math.PI, b: 0.3 }],
      ['a=2 * M, b=LENS', `${sizes}from lens import M`, { b: 40 }],
      ['a=LENS, b=M, c=MM', `${sizes}from lens import *\nM = 5`, { b: 5 }],
      ['a=LENS, b=M', `${sizes}if LENS > 9:\n  LENS = 9`, { b: 1000 }],
      ['a=M', `${sizes}def f():\n  global M\n  M = 2\nf()`, {}],
      ['a=a, b="b" * 1000000000, c=1 / 0', `a = 9999\n${'a = a * a\n'.repeat(60)}`, {}], // too long for any memory
    ] as const;
    const files = models.map(([values, lines], index) => {
      return [`${index}.py`, `${lines}\ndef main(${values}): return 7`] as const;
    });
    await open({ 'lens.py': 'LENS = 3\nM = 4', ...Object.fromEntries(files) });
    for (const [index, [values, , defaults]] of models.entries()) {
      const described = await kernel.describe(`${index}.py`);
      expect(described.success && described.data.parameters.defaults, values).toEqual(defaults);
    }
  });

  test('draws the same numbers whenever it runs with the same values', async () => {
    const source = `
import random
import numpy
from build123d import Box
low = random.random()
def main(width=60):
    print(width, low, random.random(), numpy.random.rand())
    return Box(width, 1, 1)`;
    await open({ 'grown.py': source });
    const log = vi.spyOn(console, 'log').mockImplementation(() => undefined);
    for (const width of [60, 50, 60]) await kernel.evaluate('grown.py', { width });
    const [first, other, again] = log.mock.calls.map(([line]) => String(line));
    expect(first).toMatch(/^60 0\.\d+ 0\.\d+ 0\.\d+$/);
    expect(again).toBe(first);
    expect(other!.split(' ')[1]).not.toBe(first!.split(' ')[1]);
  });

  test('draws Hebrew and Arabic as they are read', async () => {
    // The font has the shapes of Latin letters for those of other scripts, and for each form of two Arabic ones.
    const model = `
from build123d import *

def look(text):
    boxes = [face.bounding_box() for face in Text(text, 10, font_path="forms.ttf").faces()]
    return sorted((round(box.min.X, 3), round(box.min.Y, 3), round(box.max.X, 3)) for box in boxes)

def main():
    for text, seen in (("דנ (12)", "(12) KJ"), ("AB דנ (1) נד", "AB JK (1) KJ"), ("AB\\nדנ", "AB\\nKJ"), ("منم 12", "12 DGB")):
        print(look(text) == look(seen), len(look(text)))
    return Box(1, 1, 1)
`;
    const font = '../../../../libs/core/src/fonts/fixtures/forms.ttf';
    await open({ 'label.py': model, 'forms.ttf': readFileSync(new URL(font, import.meta.url)) });
    const log = vi.spyOn(console, 'log').mockImplementation(() => undefined);
    await kernel.evaluate('label.py', {});
    expect(log.mock.calls.flat()).toEqual(['True 6', 'True 9', 'True 4', 'True 5']);
  });

  test('is made of all files that it reads, whatever is built after it', async () => {
    await open({
      'knob.stl': knob,
      'size.txt': '2',
      'reading.py':
        'from build123d import *\nfrom pathlib import Path\nresult = import_stl("kno" + "b.stl"), Box(float(open("siz" + "e.txt").read()), 1, 1)\n[path.read_text() for path in Path("data").glob("*")]\nPath("list.csv").exists()\nText("Q", 9, font_path=r"C:\\q.ttf")',
      'data/one.csv': '1',
      'scans/lid.step': '',
      'ends.py': 'part = "lid"\nimport_step(f"scans/{part}.step")',
      'failing.py': 'open("none.txt")',
      'elsewhere.py': 'for name in open("size.txt"): import_stl(name)',
      ...project,
    });
    Object.assign(kernel.runtime, { readModelFiles: async () => new Map() });
    // It is asked for again once its files are known.
    const wanting = { wantedFiles: ['data', 'list.csv'] }; // a folder stands for the files that are read in it
    await expect(kernel.evaluate('reading.py')).rejects.toMatchObject(wanting);
    await kernel.evaluate('reading.py');
    await kernel.evaluate('plate.build123d.py');
    expect(await kernel.resolve('reading.py')).toMatchObject({
      resolved: ['data/one.csv', 'knob.stl', 'reading.py', 'size.txt'],
      unresolved: ['list.csv', 'pyproject.toml'],
    });
    const wantingOne = { wantedFiles: ['none.txt'] }; // it works once that one has come
    await expect(kernel.evaluate('failing.py')).rejects.toMatchObject(wantingOne);
    // Also of those that it only names in part, or by what it reads.
    expect(await kernel.resolve('ends.py')).toMatchObject({
      resolved: ['ends.py', 'scans/lid.step'],
    });
    expect(await kernel.resolve('elsewhere.py')).toMatchObject({
      resolved: ['elsewhere.py', 'knob.stl', 'size.txt'],
    });
  });

  test('that looks for a file runs once, unless one comes meanwhile', async () => {
    const source = `import time
from pathlib import Path
from build123d import Box
print(Path("list.csv").exists(), name := f"{time.time_ns()}.stl", Path(name).exists())
`;
    await open({
      'lasting.py': `${source}result = Box(1, 1, 1)`,
      'failing.py': `${source}1 / 0`,
      'late.py': `${source}result = Box(1, 1, 1)`,
    });
    const log = vi.spyOn(console, 'log').mockImplementation(() => undefined);
    const lastPrinted = () => log.mock.lastCall![0] as string;
    const printed = () => [{ message: lastPrinted() }];
    Object.assign(kernel.runtime, { readModelFiles: async () => new Map(), printed });
    const wanting = { wantedFiles: expect.arrayContaining(['list.csv']) };
    for (const entry of ['lasting.py', 'failing.py']) {
      await expect(kernel.evaluate(entry)).rejects.toMatchObject(wanting);
      const first = lastPrinted();
      log.mockClear();
      const again = kernel.evaluate(entry);
      await (entry === 'lasting.py' ? again : expect(again).rejects.toThrow('division by zero'));
      expect(log.mock.calls).toEqual([[first]]); // whoever hears of the result hears that as well
    }
    await expect(kernel.evaluate('late.py')).rejects.toMatchObject(wanting);
    await kernel.runtime.filesystem.writeFile('list.csv', '1');
    await expect(kernel.evaluate('late.py')).rejects.toThrow('asks for more files');
    expect(lastPrinted()).toMatch(/^True/);
    await kernel.evaluate('late.py');
  });

  test('reads large files that only it can name, as they are now', async () => {
    const blank = ' '.repeat(1024 * 1024);
    await open({
      'scans/knob.stl': `${knob}${blank}`,
      'scans/notes.txt': `${blank}first`,
      'scans/bytes.csv': `${blank}named in bytes`,
      'scans/moved.log': `${blank}moved`,
      'scans.py': `
import os
from pathlib import Path
from build123d import import_stl
from OCP.StlAPI import StlAPI
from OCP.TopoDS import TopoDS_Shape
scans = Path(__file__).parent / "scans"
print(next(scans.glob("*.txt")).read_text().strip())
print(open(os.fsencode(next(scans.glob("*.csv")))).read().strip())
print(next(scans.glob("*.log")).replace(scans / "old.txt").read_text().strip())
os.remove(scans / "old.txt")
raw = TopoDS_Shape()
StlAPI.Read_s(raw, str(next(scans.glob("*.stl"))))
result = [raw, *(import_stl(path) for path in scans.glob("*.stl"))]
`,
    });
    const log = vi.spyOn(console, 'log').mockImplementation(() => undefined);
    // It is built again when they change, and they change what names its build.
    const resolved = ['bytes.csv', 'knob.stl', 'moved.log', 'notes.txt'].map(
      (name) => `scans/${name}`,
    );
    expect(await kernel.resolve('scans.py')).toMatchObject({
      resolved: ['scans.py', ...resolved],
    });
    await expect(kernel.evaluate('scans.py')).rejects.toMatchObject({ wantedFiles: ['scans'] });
    expect(await kernel.evaluate('scans.py')).toMatchObject({ partNames: ['Shape', 'Shape'] });
    await kernel.runtime.filesystem.writeFile('scans/notes.txt', `${blank}other`);
    Object.assign(kernel.runtime, { operationId: kernel.runtime.operationId + 1 });
    await kernel.evaluate('scans.py');
    const others = [['named in bytes'], ['moved']];
    expect(log.mock.calls).toEqual([['first'], ...others, ['other'], ...others]);
  });

  test('tells which parts a STEP file can’t hold', async () => {
    await open({
      'knob.stl': knob,
      'knob.py': 'from build123d import *\nknob = import_stl("knob.stl")',
      'both.py':
        'from build123d import Box\nfrom knob import knob\nresult = {"Knob": knob, "": Box(1, 1, 1)}',
    });
    const { issues } = await kernel.export('step', await kernel.evaluate('both.py'));
    expect(issues).toMatchObject([{ message: expect.stringContaining('lacks “Knob”') }]);
    const alone = kernel.export('step', await kernel.evaluate('knob.py'));
    await expect(alone).rejects.toThrow('consists of triangles');
  });

  test('drills what an STL file holds, also one that is a text with several solids', async () => {
    const model = `from build123d import *
from pathlib import Path
texts = []
for x in (0, 8):
    export_stl(Pos(x) * Box(2, 3, 10, align=(Align.MIN,) * 3), "box.stl", ascii_format=True)
    texts.append(Path("box.stl").read_text())
Path("boxes.stl").write_text("".join(texts))
boxes = Mesher().read("boxes.stl")
print(round((Compound(boxes) - Box(1, 1, 1)).volume, 3), round(import_stl("boxes.stl").bounding_box().size.X, 3))
result = boxes
`;
    await open({ 'drilled.py': model });
    const log = vi.spyOn(console, 'log').mockImplementation(() => undefined);
    await kernel.evaluate('drilled.py');
    expect(log.mock.calls[0]).toEqual(['119.875 10.0']);
  });

  const faults = [
    ['def main(:', { type: 'compilation', location: { startLineNumber: 1 } }],
    [
      'def main(size): return size',
      { message: expect.stringContaining("'size'"), type: 'compilation' },
    ],
    [
      'import sys\ndef main():\n  return 1 / 0',
      {
        message: 'ZeroDivisionError: division by zero',
        type: 'runtime',
        location: { fileName: '2.py', startLineNumber: 3 },
        details: { pythonCode: 'ZeroDivisionError', pythonType: 'runtime' },
      },
    ],
    ['def main(): return 7', { message: 'The model returned a int, which is no shape.' }],
    ['exit(3)', { message: 'SystemExit: 3' }],
    [
      'import gridfinity_build123d',
      { message: expect.stringContaining("put the folder of the package 'gridfinity_build123d'") },
    ],
    ['import pandas as pd', { message: expect.stringContaining('Read tables with numpy or csv.') }],
    [
      'import cadquery as cq',
      { message: expect.stringContaining('built with build123d, not with CadQuery') },
    ],
    [
      'width = 7\nreturn width',
      { message: expect.stringContaining("'return' outside"), location: { startLineNumber: 2 } },
    ],
    ['open("none.txt")', { message: expect.stringMatching(/directory: 'none.txt'$/) }],
    [
      'import os\nopen(os.path.abspath("none.txt"))',
      { message: expect.stringMatching(/directory: 'none.txt'$/) },
    ],
    ['width = 7', { message: expect.stringContaining('neither a function main()') }],
    [
      'from build123d import *\nfrom ocp_vscode import show\nshow(Box(1, 1, 1) - Box(2, 2, 2))',
      { message: 'What the model shows is empty.' },
    ],
    [
      'import crystal.core',
      {
        message:
          "ModuleNotFoundError: No module named 'crystal.core'. Models can't load compiled packages from the project.",
      },
    ],
    ['import crystal.cor', { message: "ModuleNotFoundError: No module named 'crystal.cor'" }],
    [
      'import numpy\nnumpy.loadtxt("/home/ada/wing.dat")',
      { message: expect.stringContaining("Put a copy beside the model, and write 'wing.dat'.") },
    ],
    [
      'open("/home/ada/crystal/__init__.py")',
      { message: expect.stringContaining("Write 'crystal/__init__.py'.") },
    ],
    [
      'open("/home/ada/wing.dat", "w")',
      { message: expect.stringMatching(/directory: '.*wing.dat'$/) },
    ],
    [
      'import socket\nsocket.create_connection(("192.0.2.1", 80))',
      { message: expect.stringContaining("Models can't reach the network.") },
    ],
    [
      'from multiprocessing import Pool\nPool(2)',
      { message: expect.stringContaining('Models run in one process.') },
    ],
    ...['Box(1, 1, 1) + knob', 'knob - Box(1, 1, 1)', 'split(knob)'].map(
      (made) =>
        [
          `from build123d import *\nknob = import_stl("knob.stl")\nresult = ${made}`,
          { message: expect.stringContaining('Mesher().read'), location: { startLineNumber: 3 } },
        ] as const,
    ),
    ['width = input()', { message: expect.stringContaining('a parameter of main()') }],
  ] as const;

  test('that is wrong tells where', async () => {
    const files = faults.map(([source], index) => [`${index}.py`, source] as const);
    const compiled = 'crystal/core.cpython-30-x86_64-linux-gnu.so';
    await open({
      ...Object.fromEntries(files),
      'crystal/__init__.py': '',
      [compiled]: '',
      'knob.stl': knob,
    });
    for (const [index, [source, issue]] of faults.entries()) {
      const entry = `${index}.py`;
      const described = await kernel.describe(entry);
      const issues = described.success
        ? await evaluateModel(kernel, entry).catch(
            (error: { issues: KernelIssue[] }) => error.issues,
          )
        : described.issues;
      expect(issues, source).toMatchObject([{ code: 'RUNTIME', severity: 'error', ...issue }]);
    }
  });

  test('that ends its Python, or never ends, costs no more than its own build', async () => {
    await open({
      'crash.py': 'import os\nos._exit(9)',
      'endless.py': 'while True: pass',
      'spoil.py': 'import build123d\nresult = build123d.Box(1, 2, 3)\nbuild123d.Box = None',
      'empty.py': 'from build123d import *\nresult = [Box(1, 1, 1) - Box(2, 2, 2), Part()]',
      ...project,
    });
    const first = await kernel.evaluate('plate.build123d.py');
    const crash = kernel.evaluate('crash.py');
    await expect(crash).rejects.toThrow('The model ended its Python (9).');

    const stop = new AbortController();
    const endless = kernel.evaluate('endless.py', {}, { ...kernel.runtime, signal: stop.signal });
    setTimeout(() => stop.abort(new Error('enough')), 100);
    await expect(endless).rejects.toThrow('enough');
    const { files } = await kernel.export('glb', first);
    expect(files).toHaveLength(1);
    await kernel.evaluate('spoil.py');
    await kernel.evaluate('plate.build123d.py');
    expect(await kernel.warningsOf('empty.py')).toHaveLength(1);
  });

  test('warns when the project wants another version of the library', async () => {
    const pyproject = '[project]\ndependencies = ["build123d==0.1"]';
    await open({ ...project, 'pyproject.toml': pyproject });
    const issues = await kernel.warningsOf('plate.build123d.py');
    expect(issues).toMatchObject([{ code: 'LIBRARY_VERSION_MISMATCH', severity: 'warning' }]);
  });
});
