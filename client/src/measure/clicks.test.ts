import { createRandom, trialSeeds } from '@zorlen/core/testing';
import { beforeAll, expect, test, vi } from 'vitest';
import { startDesktopRuntime } from '../../../packages/desktop-runtime/src/fixtures/start-desktop-runtime.ts';
import { ShownModel } from '../geometry/shown-model.ts';
import type { Feature } from './features.ts';
import { measure, type Finding } from './findings.ts';
import { Clicker } from './fixtures/clicks.ts';
import {
  edgesOf,
  gapBetween,
  outlinesAt,
  profileOf,
  seamsOf,
  sizeOf,
  type KnownEdge,
  type Told,
} from './fixtures/known-edges.ts';
import {
  jscadPlate,
  openScadPlate,
  randomFrom,
  randomPlate,
  replicadPlate,
  type Plate,
} from './fixtures/plates.ts';

beforeAll(() => void vi.stubGlobal('ProgressEvent', Event)); // browsers have it, and the loader tells its progress

const SLACK = 0.02; // millimetres or degrees: what calipers tell
const CLICKS = 60;

async function open(path: string, content: string | Uint8Array) {
  const runtime = await startDesktopRuntime({ [path]: content });
  return runtime.open({ source: { path } });
}

async function show(path: string, content: string | Uint8Array): Promise<ShownModel> {
  const outcome = await (await open(path, content)).view().read();
  const rendering = outcome.superseded ? undefined : outcome.rendering;
  if (!rendering?.success) throw new Error(rendering?.issues[0]?.message);
  return ShownModel.load(rendering.artifact.content as Uint8Array);
}

async function showStep(plate: Plate): Promise<ShownModel> {
  const exported = await (await open('plate.ts', replicadPlate(plate))).export('step');
  if (!exported.success) throw new Error(exported.issues[0]?.message);
  return show('plate.step', exported.files[0]!.bytes);
}

const languages = {
  'OpenSCAD with fine rounds': (plate) => show('plate.scad', openScadPlate(plate, '$fn = 64;')),
  'OpenSCAD with coarse rounds': (plate) => show('plate.scad', openScadPlate(plate)),
  JSCAD: (plate) => show('plate.js', jscadPlate(plate)),
  replicad: (plate) => show('plate.ts', replicadPlate(plate)),
  STEP: showStep,
} satisfies Record<string, (plate: Plate) => Promise<ShownModel>>;

const cases = Object.entries(languages).flatMap(([name, build]) =>
  trialSeeds(1, 5).map((seed) => ({ name, seed, build })),
);

test.each(cases)('edges of $name have their sizes, plate $seed', async ({ name, seed, build }) => {
  const random = randomFrom(createRandom(seed));
  const plate = randomPlate(random);
  const model = await build(plate);
  const level = random(0.1 * plate.height, 0.9 * plate.height);
  const edges = edgesOf(plate);
  const wrong: string[] = [];
  const check = (findings: readonly Finding[], known: Told, ...of: readonly KnownEdge[]) => {
    const told = findings[0] && toldBy(findings[0]);
    const isRight = told?.[0] === known[0] && Math.abs(told[1] - known[1]) < SLACK;
    if (!isRight) wrong.push(`${told} in place of ${known}: ${JSON.stringify(of)}`);
  };
  const clickAround = (clicker: Clicker, shown: readonly KnownEdge[]) => {
    // Where a circle has few sides, it has corners between them.
    const isExact = ({ kind }: KnownEdge) => kind === 'line' || !name.includes('coarse');
    const clicks = clicker.clickAround(shown.filter(isExact), random, [
      ...shown,
      ...edges,
      ...seamsOf(plate),
    ]);
    let last: { readonly edge: KnownEdge; readonly feature: Feature } | undefined;
    for (const { edge, found } of clicks.take(CLICKS)) {
      const feature = found?.feature;
      check(feature ? measure(feature) : [], sizeOf(edge), edge);
      if (feature && last)
        check(measure(last.feature, feature), gapBetween(last.edge, edge), last.edge, edge);
      last = feature && { edge, feature };
    }
  };
  clickAround(new Clicker(model), edges);
  clickAround(new Clicker(model, { axis: 'x', offset: 0 }), profileOf(plate));
  clickAround(new Clicker(model, { axis: 'z', offset: level }), outlinesAt(plate, level));
  expect(wrong).toEqual([]);
});

function toldBy({ kind, value, isAbout }: Finding): Told {
  return [isAbout ? `about ${kind}` : kind, kind === 'angle' ? value : value * 1000];
}
