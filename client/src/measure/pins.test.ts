import { createRandom } from '@zorlen/core/testing';
import { Vector3 } from 'three';
import { expect, test } from 'vitest';
import type { ShownModel } from '../geometry/shown-model.ts';
import type { Feature } from './features.ts';
import { Clicker } from './fixtures/clicks.ts';
import { edgesOf, seamsOf } from './fixtures/known-edges.ts';
import {
  jscadPlate,
  openScadPlate,
  randomFrom,
  randomPlate,
  replicadPlate,
  type Plate,
} from './fixtures/plates.ts';
import { showModel } from './fixtures/show-model.ts';
import { findAgain } from './pointing.ts';

test.each<[language: string, build: (plate: Plate) => Promise<ShownModel>]>([
  ['OpenSCAD', (plate) => showModel('plate.scad', openScadPlate(plate, '$fn = 64;'))],
  ['JSCAD', (plate) => showModel('plate.js', jscadPlate(plate))],
  ['replicad', (plate) => showModel('plate.ts', replicadPlate(plate))],
])('pins on a model in %s stay where they are when it gets another hole', async (_, build) => {
  const random = randomFrom(createRandom(1));
  const plate = randomPlate(random);
  const another = { x: 0, y: 0.3 * plate.depth, radius: 1 };
  const model = await build(plate);
  const changed = await build({ ...plate, holes: [...plate.holes, another] });
  const clicks = new Clicker(model).clickAround(edgesOf(plate), random, seamsOf(plate));
  for (const { found } of clicks.take(60)) {
    const { pick, feature } = found!;
    expectSame(findAgain(model, pick)?.feature, feature);
    if (feature.kind === 'arc') expectSame(findAgain(changed, pick)?.feature, feature);
    const corner = findAgain(changed, { ...pick, kind: 'corner', end: 0 });
    expectSame(corner?.feature, { kind: 'corner', at: new Vector3().fromArray(pick.at) });
  }
});

function expectSame(feature: Feature | undefined, known: Feature): void {
  expect(numbersOf(feature)).toEqual(numbersOf(known).map((number) => expect.closeTo(number, 2)));
}

/** Where it is, and how large if it is round, in millimetres. */
function numbersOf(feature: Feature | undefined): number[] {
  const inMillimetres = (point: Vector3) => point.toArray().map((metres) => 1000 * metres);
  if (!feature) return [];
  switch (feature.kind) {
    case 'straight':
      return [feature.from, feature.to].flatMap(inMillimetres);
    case 'arc':
      return [...inMillimetres(feature.center), 1000 * feature.radius];
    default:
      return inMillimetres(feature.at);
  }
}
