/*
 * Builds the same ring and pins in seven modelling languages and measures them through the real
 * kernels. Model sources are written to a temporary project on disk, while the test scripts that
 * make claims about them are generated into a memory file system. Claims come in pairs, one that
 * holds and one that narrowly fails, and `claimAll` records the verdict expected for each line
 * beside its script. At the end the runner executes the scripts once, and its reports are compared
 * with that record. A check that accepts everything therefore fails here just as one that rejects
 * everything.
 */
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { InternalAuthority } from '@zorlen/filesystem';
import { createNativeMetrovaRunner } from '@zorlen/metrova';
import { qivClientExporter } from '@zorlen/metrova-runs';
import { createBundlerModuleVm } from '@zorlen/module-vm';
import { adaptInlineFileSystem, MemoryFileSystem } from '@zorlen/runtime/memory-file-system';
import { expect, onTestFinished, test } from 'vitest';
import { startKernelHost } from '../fixtures/start-kernel-host.ts';

// In each language: a ring of 90 × 30 mm with a bore of 20 mm, a pin of 8 × 10 mm within its wall, and one 11 mm beside it.

interface Language {
  readonly extension: string;
  /**
   * Models of these languages are checked both as 'glb' and as 'step', the others only as 'glb'.
   */
  readonly isExact: boolean;
  readonly ring: string;
  /**
   * The pin stands on the x axis with a radius of 4 and reaches from z = 5 to z = 15, however the
   * language places its cylinders.
   */
  readonly pinAt: (x: number) => string;
}

const replicad = (body: string) =>
  `import { makeCylinder } from 'replicad'; export default () => ${body};`;
const opencascade = (body: string) => `export default (oc) => {
  const rod = (radius, height, x, z) =>
    new oc.BRepPrimAPI_MakeCylinder(
      new oc.gp_Ax2(new oc.gp_Pnt(x, 0, z), new oc.gp_Dir(0, 0, 1)), radius, height).Shape();
  return ${body};
};`;
const kestrelio = (body: string) =>
  `import { Cylinder } from 'kestrelio'; export const main = () => ${body};`;
const jscad = (body: string) => `
  const { booleans, primitives: { cylinder } } = require('@jscad/modeling');
  module.exports = { main: () => ${body} };`;
const manifold = (body: string) =>
  `import { Manifold } from 'manifold-3d/manifoldCAD'; export default ${body};`;

const languages: readonly Language[] = [
  {
    extension: 'replicad.ts',
    isExact: true,
    ring: replicad('makeCylinder(45, 30).cut(makeCylinder(10, 30))'),
    pinAt: (x) => replicad(`makeCylinder(4, 10, [${x}, 0, 5])`),
  },
  {
    extension: 'opencascade.js',
    isExact: true,
    ring: opencascade(
      'new oc.BRepAlgoAPI_Cut(rod(45, 30, 0, 0), rod(10, 30, 0, 0), new oc.Message_ProgressRange()).Shape()',
    ),
    // `rod` takes the radius, the height, x and then the z of its base.
    pinAt: (x) => opencascade(`rod(4, 10, ${x}, 5)`),
  },
  {
    extension: 'smlib.ts',
    isExact: true,
    ring: kestrelio('Cylinder(45, 30).cut(Cylinder(10, 40)).translate([0, 0, 15])'),
    // Cylinders are centred on their origin here, so 10 high and moved up by 10 gives 5 to 15. The
    // ring is moved by 15 for the same reason.
    pinAt: (x) => kestrelio(`Cylinder(4, 10).translate([${x}, 0, 10])`),
  },
  {
    extension: 'kcl',
    isExact: true,
    ring: `bore = extrude(circle(startSketchOn(XY), center = [0, 0], radius = 10), length = 30)
      ring = subtract(extrude(circle(startSketchOn(XY), center = [0, 0], radius = 45), length = 30), tools = bore)`,
    pinAt: (x) =>
      `pin = extrude(circle(startSketchOn(offsetPlane(XY, offset = 5)), center = [${x}, 0], radius = 4), length = 10)`,
  },
  {
    extension: 'scad',
    isExact: false,
    ring: 'difference() { cylinder(r = 45, h = 30); translate([0, 0, -1]) cylinder(r = 10, h = 32); }',
    pinAt: (x) => `translate([${x}, 0, 5]) cylinder(r = 4, h = 10);`,
  },
  {
    extension: 'jscad.js',
    isExact: false,
    ring: jscad(`booleans.subtract(cylinder({ radius: 45, height: 30, center: [0, 0, 15] }),
      cylinder({ radius: 10, height: 40, center: [0, 0, 15] }))`),
    // `center` is the middle of the cylinder, hence 10 where other languages give the base at 5.
    pinAt: (x) => jscad(`cylinder({ radius: 4, height: 10, center: [${x}, 0, 10] })`),
  },
  {
    extension: 'manifold.ts',
    isExact: false,
    ring: manifold(
      'Manifold.cylinder(30, 45).subtract(Manifold.cylinder(32, 10).translate([0, 0, -1]))',
    ),
    // The height comes before the radius in this call.
    pinAt: (x) => manifold(`Manifold.cylinder(10, 4).translate([${x}, 0, 5])`),
  },
];

/**
 * Wall area times height: π × (2025 − 100) × 30, about 181,427 mm³.
 */
const volume = Math.PI * (45 ** 2 - 10 ** 2) * 30;
/**
 * The outer wall and the bore give 2π × 55 × 30, and the two flat faces 2π × 1925: together 7150π,
 * about 22,462 mm².
 */
const area = 2 * Math.PI * ((45 + 10) * 30 + 45 ** 2 - 10 ** 2);

/** What holds for the ring, and what just doesn't. */
const claims: readonly (readonly [met: string, missed: string, format?: 'glb' | 'step'])[] = [
  ['toHaveSize({ x: 90, y: 90, z: 30 })', 'toHaveSize({ y: 90.1 })'],
  ['toHaveBounds({ min: [-45, -45, 0] })', 'toHaveBounds({ min: [-45, -45.1, 0] })'],
  [`toHaveVolume({ value: ${volume} })`, `toHaveVolume({ value: ${volume * 0.995} })`],
  [`toHaveArea({ value: ${area} })`, `toHaveArea({ value: ${area * 1.005} })`],
  ['toHaveCentreOfMass({ at: [0, 0, 15] })', 'toHaveCentreOfMass({ at: [0, 0, 15.1] })'],
  ['toHaveBodies({ count: 1 })', 'toHaveBodies({ count: 2 })'],
  ['toHaveDistance({ to: inner, value: 0 })', 'toHaveDistance({ to: inner, atLeast: 0.1 })'],
  ['toHaveDistance({ to: outer, atLeast: 10.9 })', 'toHaveDistance({ to: outer, atLeast: 11.1 })'],
  [
    'toHaveMaterial({ at: [[0, 10.1, 15], [0, 44.9, 15]], notAt: [[0, 9.9, 15], [0, 45.1, 15]] })',
    'toHaveMaterial({ notAt: [[25, 0, 10]] })',
  ],
  [
    "toHaveCylinder({ diameter: 20, kind: 'hole', count: 1 })",
    "toHaveCylinder({ diameter: 20.1, kind: 'hole' })",
    'step',
  ],
  ['toHaveFaces({ count: 4 })', 'toHaveFaces({ count: 5 })', 'step'],
  [
    `toHaveOverlap({ with: inner, value: ${Math.PI * 160}, tolerance: 3 })`,
    'toHaveOverlap({ with: inner, atMost: 490 })',
    'glb',
  ],
  ["toBeSymmetric({ normal: 'z', at: 15 })", "toBeSymmetric({ normal: 'z', at: 15.1 })", 'glb'],
];

test('each claim tells right from wrong models, by what each kernel writes', async () => {
  // The temporary folder can lie behind a symbolic link, as on macOS, so it is resolved before the
  // project in it is admitted as a root.
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'qiv-measured-')));
  const root = join(folder, 'project');
  await mkdir(root);
  const authority = new InternalAuthority({ directory: join(folder, 'authority') });
  authority.admit(root);
  onTestFinished(async () => {
    await authority.close();
    await rm(folder, { recursive: true });
  });

  const tests = new MemoryFileSystem();
  const expected: Record<string, readonly string[]> = {};
  /** Claims about the first of the models, unless they name another subject. */
  const claimAll = async (
    format: 'glb' | 'step',
    models: Readonly<Record<string, string>>,
    lines: readonly string[],
  ) => {
    // The first entry is the subject, so callers put the model in question first: `ring` before
    // the two pins.
    const [[subject, file]] = Object.entries(models) as [[string, string]];
    const loads = Object.entries(models).map(
      ([name, path]) =>
        `const ${name} = await loadModel({ file: '${path}', format: '${format}' });`,
    );
    // The format is part of the name, because the same model may be claimed about in both and
    // would otherwise overwrite its first script.
    const path = `${file}.${format}.metrova.ts`;
    await tests.writeFile(
      path,
      `import { expectGeo, loadModel, test } from 'metrova';
      test('models', async () => {
        ${loads.join('\n')}
        ${lines.map((line) => (line.startsWith('expectGeo') ? line : `expectGeo(${subject}).${line}`)).join('\n')}
      });`,
    );
    // The place in the list decides the verdict: even lines must pass and odd ones fail. Callers
    // have to keep to pairs of met and missed.
    expected[path] = lines.map((line, at) => `${at % 2 === 0 ? 'passed' : 'failed'}: ${line}`);
  };
  for (const { extension, isExact, ring, pinAt } of languages) {
    // At 27 the pin spans x = 23 to 31, inside the wall between 10 and 45, so it overlaps the ring
    // by its whole volume of 160π, about 503 mm³. At 60 it starts at 56, which is 11 mm from the
    // ring's edge at 45.
    const sources = { ring, inner: pinAt(27), outer: pinAt(60) };
    const models: Record<string, string> = {};
    for (const [name, source] of Object.entries(sources)) {
      models[name] = `${name}.${extension}`;
      await writeFile(join(root, models[name]), source);
    }
    for (const format of isExact ? (['glb', 'step'] as const) : (['glb'] as const)) {
      // Of the 13 claims, nine hold for both formats, two only for 'step' and two only for 'glb'.
      // A script thus has 11 pairs, or 22 lines.
      const fitting = claims.filter(([, , only]) => only === undefined || only === format);
      const lines = fitting.flatMap(([met, missed]) => [met, missed]);
      await claimAll(format, models, lines);
    }
  }
  // The mesh of a large part is coarser, and its size is the true one all the same.
  await writeFile(join(root, 'large.ts'), replicad('makeCylinder(525, 30)'));
  await claimAll('glb', { large: 'large.ts' }, [
    'toHaveSize({ x: 1050, y: 1050 })',
    'toHaveSize({ x: 1050.2 })',
  ]);
  // About 0.00157 mm³, so a tolerance of a fixed size could swallow the whole part. The missed
  // claim is only 2 % below.
  const tinyVolume = Math.PI * 0.05 ** 2 * 0.2;
  await writeFile(join(root, 'tiny.manifold.ts'), manifold('Manifold.cylinder(0.2, 0.05)'));
  await claimAll('glb', { tiny: 'tiny.manifold.ts' }, [
    `toHaveVolume({ value: ${tinyVolume} })`,
    `toHaveVolume({ atMost: ${tinyVolume * 0.98} })`,
  ]);
  // Its volume is π × 0.005² × 0.01, about 7.85e-7 mm³, which lies between the two bounds below.
  await writeFile(join(root, 'grain.ts'), replicad('makeCylinder(0.005, 0.01)'));
  await claimAll('step', { grain: 'grain.ts' }, [
    'toHaveVolume({ atLeast: 7.8e-7 })',
    'toHaveVolume({ atLeast: 8e-7 })',
  ]);
  // The bore cuts the seam of the ball, where its surface begins and ends.
  await writeFile(
    join(root, 'ball.ts'),
    `import { makeCylinder, makeSphere } from 'replicad';
    export default () => makeSphere(10).cut(makeCylinder(1, 40, [5, 0, -20])).rotate(30, [0, 0, 0], [1, 0, 0]);`,
  );
  // The whole ball has 4188.79 mm³ and the bore takes about 54.2 of it. Turning the ball
  // afterwards changes its position but not its volume.
  await claimAll('step', { ball: 'ball.ts' }, [
    'toHaveVolume({ value: 4134.59 })',
    'toHaveVolume({ atMost: 4100 })',
  ]);

  await writeFile(
    join(root, 'case.ts'),
    `import { makeBaseBox, makeCylinder } from 'replicad';
    import { axis, datum, face } from '@zorlen/replicad/annotations';
    const interfaces = {
      top: face((faces) => faces.inPlane('XY', 20)),
      bolt: axis((faces) => faces.ofSurfaceType('CYLINDRE')),
      origin: datum({ origin: [0, 0, -2], xAxis: [1, 0, 0], zAxis: [0, 0, 1] }),
    };
    export default () => [
      { shape: makeBaseBox(40, 30, 20).cut(makeCylinder(2.5, 20, [10, 0, 0])), name: 'Box', interfaces },
      { shape: makeBaseBox(40, 30, 3).translateZ(20.5), name: 'Lid' },
    ];`,
  );
  // The lid starts at z = 20.5 above a box that ends at 20, hence the gap of 0.5. The missed
  // height of 23.5 is that of both parts together, which shows that `part` singles one out.
  const parts = [
    "expectGeo(model.part('Lid')).toHaveDistance({ to: model.part('Box'), value: 0.5 });",
    "expectGeo(model.part('Lid')).toHaveDistance({ to: model.part('Box'), atLeast: 0.6 });",
    "expectGeo(model.part('Box')).toHaveSize({ z: 20 });",
    "expectGeo(model.part('Box')).toHaveSize({ z: 23.5 });",
  ];
  await claimAll('glb', { model: 'case.ts' }, parts);
  // Places are claimed about in 'step' only. The bolt hole has a radius of 2.5, so a diameter of
  // 5, and the top at z = 20 lies 22 above the origin at −2. The last claim fails because the top
  // face has no point at z = 0.
  await claimAll('step', { model: 'case.ts' }, [
    ...parts,
    "expectGeo(model.place('bolt')).toHaveCylinder({ diameter: 5, kind: 'hole' });",
    "expectGeo(model.place('bolt')).toHaveCylinder({ diameter: 5.1 });",
    "expectGeo(model.part('Box').place('top')).toHaveDistance({ to: model.place('origin'), value: 22 });",
    "expectGeo(model.place('top')).toHaveBounds({ min: [-20, -15, 0] });",
  ]);

  const exporter = await qivClientExporter({ client: startKernelHost(authority, root) });
  const vm = createBundlerModuleVm({ filesystem: adaptInlineFileSystem(tests) });
  const runner = createNativeMetrovaRunner({ vm, exporter, carried: new Map() });
  onTestFinished(() => runner.close());
  const paths = Object.keys(expected);
  // The limit for a single test is raised to two minutes, as each script has to get its models
  // built before it can measure them.
  const { files } = await runner.run({ files: paths, testTimeout: 120_000 });
  const found = files.map(({ result }, file) => {
    const [{ assertions, diagnostics }] = result.tests as [(typeof result.tests)[0]];
    // Looked at first, because a script that broke off would otherwise show only as missing lines.
    expect(diagnostics).toEqual([]);
    // Strips the expected verdict and puts the reported one in its place, so a mismatch shows the
    // claim's text on both sides. Assertions are matched to lines by position, which works only if
    // a failed claim doesn't end its script.
    const lines = expected[paths[file]!]!.map((line) => line.replace(/^\w+: /, ''));
    return [paths[file], assertions.map(({ report }, at) => `${report!.status}: ${lines[at]}`)];
  });
  expect(Object.fromEntries(found)).toEqual(expected);
}, 300_000); // builds and measures some thirty models
