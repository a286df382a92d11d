// Measures random solids as geometric tests do, in each language, and holds the numbers against OpenCascade's own:
//   npx node libs/desktop-services-host/scripts/hold-measures-against-opencascade.ts [first seed] [how many] [LANGUAGE …]
// It names each true claim that fails and each false one that passes. OpenCascade comes from Python's index into a
// temporary folder, or from the Python that the variable JUDGE names.
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createRandom } from '@zorlen/core/testing';
import { InternalAuthority } from '@zorlen/filesystem';
import { createNativeMetrovaRunner } from '@zorlen/metrova';
import { qivClientExporter } from '@zorlen/metrova-runs';
import { createBundlerModuleVm } from '@zorlen/module-vm';
import { adaptInlineFileSystem, MemoryFileSystem } from '@zorlen/runtime/memory-file-system';
import { openKernelHost } from '../src/fixtures/open-kernel-host.ts';

type Vector = readonly [number, number, number];

/**
 * Lengths before the solid's factor is applied. The rod stands along Z, and all three are centred
 * on the origin, so a writer has to shift a shape that its language builds up from the base.
 */
type Primitive =
  | readonly ['box', number, number, number]
  | readonly ['rod', radius: number, height: number]
  | readonly ['ball', radius: number];

/** A body around the origin with a bore along Z, which is then mirrored across YZ, scaled, turned about X and Z, and moved. */
interface Solid {
  readonly body: Primitive;
  readonly bore: Primitive;
  readonly boreAt: number;
  readonly isMirrored: boolean;
  readonly factor: number;
  /**
   * Degrees about X, then about Z. Swapping the two turns would give another solid.
   */
  readonly turns: readonly [number, number];
  readonly at: Vector;
}

interface Pair {
  readonly size: number;
  readonly origin: Vector;
  readonly solids: readonly [Solid, Solid];
  readonly points: readonly Vector[];
}

/**
 * There is one of these for each pair, matched by index, so `measure-solids.py` has to answer in
 * the order it was given.
 */
interface Measures {
  readonly volume: number;
  readonly area: number;
  readonly centre: Vector;
  readonly min: Vector;
  readonly max: Vector;
  readonly distance: number;
  readonly shared: number;
  readonly points: readonly { at: Vector; isWithin: boolean; depth: number }[];
}

interface Language {
  readonly extension: string;
  /**
   * Whether the models are tried as STEP too; the others build meshes and are tried as GLB alone.
   */
  readonly isExact: boolean;
  readonly write: (solid: Solid) => string;
}

/**
 * Writes the solid as one chain of calls, with the words that differ handed in. Every writer has
 * to keep the order cut, mirror, scale, turn about X, turn about Z, move, or it would build
 * another solid than the one measured.
 */
const chained = (
  { body, bore, boreAt, isMirrored, factor, turns: [x, z], at }: Solid,
  shape: (primitive: Primitive) => string,
  [cut, mirror, turnX, turnZ]: readonly [
    string,
    string,
    (x: number) => string,
    (z: number) => string,
  ],
) =>
  `${shape(body)}.${cut}(${shape(bore)}.translate([${boreAt}, 0, 0]))${isMirrored ? mirror : ''}
    .scale(${factor})${turnX(x)}${turnZ(z)}.translate([${at}])`;

/**
 * Cylinder and box stand on their base here, so both are lowered by half their height: a rod 10
 * high begins at z = -5.
 */
const replicad = ([kind, ...sides]: Primitive) => {
  const [a, b, c] = sides as number[];
  if (kind === 'ball') return `makeSphere(${a})`;
  return kind === 'rod'
    ? `makeCylinder(${a}, ${b}, [0, 0, ${-b! / 2}])`
    : `makeBaseBox(${a}, ${b}, ${c}).translate([0, 0, ${-c! / 2}])`;
};
const kestrelio = ([kind, ...sides]: Primitive) =>
  `${{ box: 'Box', rod: 'Cylinder', ball: 'Sphere' }[kind]}(${sides})`;
/**
 * The height comes before the radius, which is given twice, for the lower and the upper end. The 0
 * leaves the number of segments to Manifold, and `true` centres the shape.
 */
const manifold = ([kind, ...sides]: Primitive) => {
  if (kind === 'ball') return `Manifold.sphere(${sides})`;
  const [a, b] = sides;
  return kind === 'rod'
    ? `Manifold.cylinder(${b}, ${a}, ${a}, 0, true)`
    : `Manifold.cube([${sides}], true)`;
};
const scad = ([kind, ...sides]: Primitive) => {
  if (kind === 'ball') return `sphere(r = ${sides});`;
  const [a, b] = sides;
  return kind === 'rod'
    ? `cylinder(r = ${a}, h = ${b}, center = true);`
    : `cube([${sides}], center = true);`;
};
const jscad = ([kind, ...sides]: Primitive) => {
  if (kind === 'ball') return `primitives.sphere({ radius: ${sides} })`;
  const [a, b] = sides;
  return kind === 'rod'
    ? `primitives.cylinder({ radius: ${a}, height: ${b} })`
    : `primitives.cuboid({ size: [${sides}] })`;
};
/**
 * A ball is a half circle turned about its straight side: with radius 5 the arc runs from [0, -5]
 * to [0, 5], and `close` adds the side along the axis.
 */
const kcl = ([kind, ...sides]: Primitive) => {
  const [a, b, c] = sides as number[];
  if (kind === 'ball') {
    return `revolve(startSketchOn(XZ) |> startProfile(at = [0, ${-a!}])
      |> arc(angleStart = -90, angleEnd = 90, radius = ${a}) |> close(), axis = Y)`;
  }
  // A rod has no `c`, so its height is `b`. Height 10 puts the sketch at z = -5, and the extrusion
  // ends at 5.
  const plane = `startSketchOn(offsetPlane(XY, offset = ${-(c ?? b!) / 2}))`;
  if (kind === 'rod')
    return `extrude(circle(${plane}, center = [0, 0], radius = ${a}), length = ${b})`;
  return `extrude(${plane} |> startProfile(at = [${-a! / 2}, ${-b! / 2}]) |> line(end = [${a}, 0])
    |> line(end = [0, ${b}]) |> line(end = [${-a!}, 0]) |> close(), length = ${c})`;
};

const languages: readonly Language[] = [
  {
    extension: 'replicad.ts',
    isExact: true,
    write: (solid) => `import { makeBaseBox, makeCylinder, makeSphere } from 'replicad';
      export default () => ${chained(solid, replicad, [
        'cut',
        ".mirror('YZ')",
        (x) => `.rotate(${x}, [0, 0, 0], [1, 0, 0])`,
        (z) => `.rotate(${z}, [0, 0, 0], [0, 0, 1])`,
      ])};`,
  },
  {
    extension: 'smlib.ts',
    isExact: true,
    write: (solid) => `import { Box, Cylinder, Plane, Sphere, X, Z } from 'kestrelio';
      export const main = () => ${chained(solid, kestrelio, [
        'cut',
        '.mirror(new Plane([0, 0, 0], [0, 1, 0], [1, 0, 0]))',
        (x) => `.rotate(X, ${x})`,
        (z) => `.rotate(Z, ${z})`,
      ])};`,
  },
  {
    extension: 'kcl',
    isExact: true,
    // `global = true` makes each step work from the world's origin and axes, as the chained calls
    // do. `mirror3d` gives a list, hence the `[0]`, and the unmirrored whole is deleted so that
    // the model holds one body.
    write: ({ body, bore, boreAt, isMirrored, factor, turns, at }) => `body = ${kcl(body)}
      bore = ${kcl(bore)} |> translate(x = ${boreAt}, global = true)
      whole = subtract(body, tools = bore)
      ${isMirrored ? 'placed = mirror3d(whole, across = YZ)[0]\ndelete(whole)' : 'placed = whole'}
      placed |> scale(factor = ${factor}, global = true)
        |> rotate(axis = X, angle = ${turns[0]}, global = true)
        |> rotate(axis = Z, angle = ${turns[1]}, global = true)
        |> translate(x = ${at[0]}, y = ${at[1]}, z = ${at[2]}, global = true)`,
  },
  {
    extension: 'manifold.ts',
    isExact: false,
    write: (solid) => `import { Manifold } from 'manifold-3d/manifoldCAD';
      export default ${chained(solid, manifold, [
        'subtract',
        '.mirror([1, 0, 0])',
        (x) => `.rotate([${x}, 0, 0])`,
        (z) => `.rotate([0, 0, ${z}])`,
      ])};`,
  },
  {
    extension: 'scad',
    isExact: false,
    // OpenSCAD applies the innermost step first, so this reads backwards: cut, mirror, scale,
    // turn, move. `rotate` turns about X before Z, and mirroring by [0, 0, 0] changes nothing.
    write: ({ body, bore, boreAt, isMirrored, factor, turns: [x, z], at }) =>
      `translate([${at}]) rotate([${x}, 0, ${z}]) scale(${factor}) mirror([${Number(isMirrored)}, 0, 0])
        difference() { ${scad(body)} translate([${boreAt}, 0, 0]) ${scad(bore)} }`,
  },
  {
    extension: 'jscad.js',
    isExact: false,
    // JSCAD turns by radians, so 90 degrees are written as 1.5707963267948966.
    write: ({ body, bore, boreAt, isMirrored, factor, turns: [x, z], at }) => `
      const { booleans, primitives, transforms: { mirrorX, rotateX, rotateZ, scale, translate } } = require('@jscad/modeling');
      module.exports.main = () => {
        const whole = booleans.subtract(${jscad(body)}, translate([${boreAt}, 0, 0], ${jscad(bore)}));
        const scaled = scale([${factor}, ${factor}, ${factor}], ${isMirrored ? 'mirrorX(whole)' : 'whole'});
        return translate([${at}], rotateZ(${(z * Math.PI) / 180}, rotateX(${(x * Math.PI) / 180}, scaled)));
      };`,
  },
];

/** From a hundredth of a millimetre to some metres; the other solid lies within the first, across its surface or beside it. */
function createPair(seed: number): Pair {
  const random = createRandom(seed * 7919);
  for (let skipped = 0; skipped < 5; skipped += 1) random(2); // the first numbers of near seeds are alike
  // Rounds to four significant digits, which keeps the drawn numbers short. A draw of 500000
  // between -2 and 3.5 gives 0.75.
  const between = (low: number, high: number) =>
    Number((low + ((high - low) * random(1e6)) / 1e6).toPrecision(4));
  const around = (at: Vector, reach: number) =>
    at.map((value) => value + between(-reach, reach)) as unknown as Vector;
  // Draws the exponent, so that each power of ten is equally likely: 0.75 gives about 5.6 mm.
  const size = 10 ** between(-2, 3.5);
  const origin: Vector = random(3) === 0 ? around([0, 0, 0], 100 * size) : [0, 0, 0];
  // The draws depend on their order: one more or one moved gives the seeds other solids, and a
  // reported seed no longer brings its fault back.
  const createSolid = (length: number, at: Vector): Solid => {
    const factor = random(2) === 0 ? 1 : between(0.2, 5);
    // Divides by the factor that the solid is scaled by later. With length 100, factor 4 and a
    // draw of 0.5 the side is 12.5, and 50 once scaled.
    const side = () => Number(((length / factor) * between(0.3, 1)).toPrecision(4));
    const kind = (['box', 'rod', 'ball'] as const)[random(3)]!;
    const body: Primitive =
      kind === 'box'
        ? [kind, side(), side(), side()]
        : kind === 'rod'
          ? [kind, side() / 2, side()]
          : [kind, side() / 2];
    // The smaller of the box's X and Y sides, or the diameter. The bore's radius is at most 0.3 of
    // it and its shift at most 0.5, so the bore may break through the side but leaves some of the
    // body.
    const width = kind === 'box' ? Math.min(body[1], body[2]!) : 2 * body[1];
    return {
      body,
      bore: ['rod', width * between(0.05, 0.3), (3 * length) / factor],
      boreAt: width * between(0, 0.5),
      isMirrored: random(2) === 0,
      factor,
      turns: random(3) === 0 ? [0, 0] : [between(-180, 180), between(-180, 180)],
      at,
    };
  };
  const share = between(0.05, 0.6);
  return {
    size,
    origin,
    solids: [
      createSolid(size, origin),
      createSolid(size * share, around(origin, size * [0.2, 0.6, 2][random(3)]!)),
    ],
    points: Array.from({ length: 6 }, () => around(origin, size / 2)),
  };
}

/** What holds for the first solid, and what is false by more than anybody should miss. */
function claimsOf({ size }: Pair, measured: Measures, format: 'glb' | 'step') {
  const { volume, area, centre, min, max, distance, shared } = measured;
  // For a size of 100 the tolerance is 0.1, and false lengths and places are 1 off, ten times what
  // is tolerated.
  const [near, off] = [size / 1000, size / 100];
  const sides = max.map((end, axis) => end - min[axis]!);
  const away = (at: Vector) => JSON.stringify([at[0], at[1] + off, at[2]]);
  // Each true claim stands before a false one, and `tryPair` relies on this order. Volume has its
  // true claim twice so that it can be missed from either side.
  const claims: [met: string, missed: string][] = [
    [
      `toHaveSize({ x: ${sides[0]}, y: ${sides[1]}, z: ${sides[2]}, tolerance: ${near} })`,
      `toHaveSize({ z: ${sides[2]! + off}, tolerance: ${near} })`,
    ],
    [
      `toHaveBounds({ min: [${min}], max: [${max}], tolerance: ${near} })`,
      `toHaveBounds({ min: ${away(min)}, tolerance: ${near} })`,
    ],
    [`toHaveVolume({ value: ${volume} })`, `toHaveVolume({ atLeast: ${volume * 1.02} })`],
    [`toHaveVolume({ value: ${volume} })`, `toHaveVolume({ atMost: ${volume * 0.98} })`],
    [`toHaveArea({ value: ${area} })`, `toHaveArea({ value: ${area * 0.98} })`],
    [
      `toHaveCentreOfMass({ at: [${centre}], tolerance: ${near} })`,
      `toHaveCentreOfMass({ at: ${away(centre)}, tolerance: ${near} })`,
    ],
    [
      `toHaveDistance({ to: other, value: ${distance}, tolerance: ${near} })`,
      `toHaveDistance({ to: other, atLeast: ${distance + off} })`,
    ],
  ];
  for (const { at, isWithin, depth } of measured.points) {
    // A point this near the surface could fall on either side in a mesh, which only approximates
    // curves.
    if (depth < near) continue;
    const [met, missed] = isWithin ? ['at', 'notAt'] : ['notAt', 'at'];
    claims.push([
      `toHaveMaterial({ ${met}: [[${at}]] })`,
      `toHaveMaterial({ ${missed}: [[${at}]] })`,
    ]);
  }
  // The tolerance is a share of the first solid's volume, since the overlap itself may be 0. With
  // volume 1000 and no overlap it is 5, and the false claim asks for at least 30.
  if (format === 'glb') {
    claims.push([
      `toHaveOverlap({ with: other, value: ${shared}, tolerance: ${volume * 0.005} })`,
      `toHaveOverlap({ with: other, atLeast: ${shared + volume * 0.03} })`,
    ]);
  }
  return claims;
}

/**
 * Languages come after both numbers, so naming one means giving the seed and the count too.
 */
const [first = 1, count = 100] = process.argv.slice(2, 4).map(Number);
const chosen = process.argv.slice(4); // such as "kcl" or "jscad.js"; all without a name
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'hold-measures-')));
// Runs after a thrown error too, and has to be synchronous since nothing is awaited on exit.
process.on('exit', () => rmSync(folder, { recursive: true, force: true }));
/**
 * Each pair depends on its own seed alone, so a reported seed can be run again with a count of 1.
 */
const pairs = Array.from({ length: count }, (_, index) => createPair(first + index));
// Nothing is answered meanwhile, so a kernel host that ran already would be given up.
const measures = JSON.parse(
  execFileSync(judge(), [join(import.meta.dirname, 'measure-solids.py')], {
    input: JSON.stringify(pairs),
    encoding: 'utf8',
    maxBuffer: 1e9,
  }),
) as Measures[];
const root = join(folder, 'project');
mkdirSync(root);
const authority = new InternalAuthority({ directory: join(folder, 'authority') });
authority.admit(root);
const host = openKernelHost(authority, root);
const tests = new MemoryFileSystem();
const runner = createNativeMetrovaRunner({
  vm: createBundlerModuleVm({ filesystem: adaptInlineFileSystem(tests) }),
  exporter: await qivClientExporter({ client: host.client }),
  carried: new Map(),
});
const counts = { decided: 0, undecided: 0, wrong: 0 };
try {
  for (const [index, pair] of pairs.entries()) await tryPair(first + index, pair, measures[index]!);
} finally {
  // Closed in the reverse order of opening, as the runner works through the host and the host
  // through the authority.
  await runner.close();
  await host.close();
  await authority.close();
}
console.log(`${counts.wrong} wrong, ${counts.decided} right and ${counts.undecided} undecided.`);
process.exitCode = counts.wrong > 0 ? 1 : 0;

/**
 * Runs while the module still loads, so `folder` has to be set before the call. Without JUDGE each
 * run makes a new environment, which is removed with the folder.
 */
function judge(): string {
  const { JUDGE } = process.env;
  if (JUDGE) return JUDGE;
  execFileSync('python3', ['-m', 'venv', join(folder, 'judge')]);
  const python = join(folder, 'judge/bin/python');
  execFileSync(python, ['-m', 'pip', 'install', '--quiet', 'build123d'], { stdio: 'ignore' });
  return python;
}

/**
 * Writes both solids in each chosen language with a test for each format, runs these tests
 * together, and compares the status of each claim with the one it should have. A fault is counted
 * and printed without ending the run.
 */
async function tryPair(seed: number, pair: Pair, measured: Measures): Promise<void> {
  const written = new Map<string, { title: string; claims: [string, string][] }>();
  for (const { extension, isExact, write } of languages) {
    const names = [extension, extension.split('.')[0]!];
    if (chosen.length > 0 && !names.some((name) => chosen.includes(name))) continue;
    const [one, other] = pair.solids.map((solid, at) => {
      const file = `pair${seed}-${at}.${extension}`;
      writeFileSync(join(root, file), write(solid));
      return file;
    });
    for (const format of isExact ? (['glb', 'step'] as const) : (['glb'] as const)) {
      const claims = claimsOf(pair, measured, format);
      // Names the language and the format too, such as `pair7-0.kcl.step.metrova.ts`, so that no
      // two tests share a path and each result finds its claims.
      const path = `${one}.${format}.metrova.ts`;
      written.set(path, { title: `${seed} ${extension} ${format}`, claims });
      await tests.writeFile(
        path,
        `import { expectGeo, loadModel, test } from 'metrova';
        test('pair', async () => {
          const one = await loadModel({ file: '${one}', format: '${format}' });
          const other = await loadModel({ file: '${other}', format: '${format}' });
          ${claims.map(([met, missed]) => `expectGeo(one).${met}; expectGeo(one).${missed};`).join('\n')}
        });`,
      );
    }
  }
  const { files } = await runner.run({ files: [...written.keys()], testTimeout: 120_000 });
  for (const { file, result } of files) {
    const { title, claims } = written.get(file)!;
    const [ran] = result.tests;
    const stops = [...result.issues, ...(ran?.diagnostics ?? [])];
    for (const { message } of stops) tell(`${title}: ${message}`);
    // Even assertions are true claims and odd ones false: assertion 5 is `claims[2][1]`, which has
    // to fail.
    for (const [at, { report }] of (ran?.assertions ?? []).entries()) {
      const { status, diagnostics } = report!;
      const right = at % 2 === 0 ? 'passed' : 'failed';
      if (status === right) counts.decided += 1;
      else if (status === 'inconclusive') counts.undecided += 1;
      else
        tell(`${title}: ${claims[at >> 1]![at % 2]} ${status}. ${diagnostics[0]?.message ?? ''}`);
    }
  }
}

function tell(fault: string): void {
  counts.wrong += 1;
  console.log(fault);
}
