/*
 * Follows pinned measurements through rebuilds of a model whose sizes change. Models come from
 * source text in several languages, a `Clicker` turns places into picks, and pins hold one or two
 * of these. After a build, `findPin` looks up the features and `renewPins` then gives the pins for
 * the next build, so the order of builds matters. A pin may find nothing for a while, but must not
 * tell of something else. Sources and known edges are in millimetres, shown models in metres.
 */
import { createRandom, trialSeeds } from '@zorlen/core/testing';
import type { ViewMeasurement, ViewPick } from '@zorlen/workbench';
import { Vector3 } from 'three';
import { expect, test } from 'vitest';
import { mesh3mf, packed3mf } from '../../../packages/plugins/assimp/src/fixtures/models.ts';
import type { ShownModel } from '../geometry/shown-model.ts';
import type { Feature } from './features.ts';
import { findPin, renewPins } from './find-again.ts';
import { measure } from './findings.ts';
import { Clicker } from './fixtures/clicks.ts';
import { edgesOf, seamsOf, type KnownEdge } from './fixtures/known-edges.ts';
import {
  jscadPlate,
  openScadPlate,
  randomFrom,
  randomPlate,
  replicadPlate,
  type Plate,
  type Random,
} from './fixtures/plates.ts';
import { showModel } from './fixtures/show-model.ts';

const languages: Readonly<Record<string, (plate: Plate) => Promise<ShownModel>>> = {
  OpenSCAD: (plate) => showModel('plate.scad', openScadPlate(plate, '$fn = 64;')),
  JSCAD: (plate) => showModel('plate.js', jscadPlate(plate)),
  replicad: (plate) => showModel('plate.ts', replicadPlate(plate)),
};

const trials = Object.keys(languages).flatMap((language) =>
  trialSeeds(1, 3).map((seed) => ({ language, seed })),
);

test.each(trials)(
  'pins in $language stay on their edges while a plate changes, plate $seed',
  async ({ language, seed }) => {
    const build = languages[language]!;
    // One stream of random numbers makes the plate, the clicks and the changes, so a seed repeats
    // the whole run as long as the order of draws stays.
    const random = randomFrom(createRandom(seed));
    const first = randomPlate(random);
    const edges = edgesOf(first);
    const model = await build(first);
    // Keyed by the edge's index, so a second click on the same edge replaces the first pin.
    const pins = new Map<number, ViewMeasurement>();
    const clicks = new Clicker(model).clickAround(edges, random, seamsOf(first));
    for (const { edge, found } of clicks.take(100)) {
      pins.set(edges.indexOf(edge), renewPins(model, [{ picks: [found!.pick] }])[0]!);
    }
    const wrong: string[] = [];
    let gone = 0;
    let plate = first;
    for (let count = 0; count < 12; count += 1) {
      plate = change(plate, random);
      const changed = await build(plate);
      // Leaves out the hole that `change` may add, so that the known edges still match the pins by
      // index.
      const known = edgesOf({ ...plate, holes: plate.holes.slice(0, 2) });
      for (const [index, pin] of pins) {
        const feature = findPin(changed, pin)[0]?.feature;
        // A lost pin is only counted, while one that has moved to another edge fails the test.
        if (!feature) gone += 1;
        else if (!isSame(feature, known[index]!)) wrong.push(`edge ${index}, change ${count}`);
        // Lost pins are renewed too, as they have to be found again once the first plate is back.
        pins.set(index, renewPins(changed, [pin])[0]!);
      }
    }
    expect(wrong).toEqual([]);
    // Each pin is looked up 12 times, so fewer than a quarter of all lookups may fail.
    expect(gone).toBeLessThan(3 * pins.size); // some of JSCAD's rounds fall into pieces after a change
    // `change` copies plates instead of altering them, so `first` still has the sizes that were
    // clicked. By now no pin may be missing.
    const reset = await build(first);
    const back = [...pins].filter(([index, pin]) =>
      findPin(reset, pin).some(({ feature }) => isSame(feature, edges[index]!)),
    );
    expect(back).toHaveLength(pins.size);
  },
);

/** Changes one size, or gives the plate another hole or takes that away. */
function change(plate: Plate, random: Random): Plate {
  const { holes, slot, pocket } = plate;
  // All of these are drawn though only one is used, so an entry added here shifts the random
  // numbers of later steps.
  const changes: readonly Partial<Plate>[] = [
    { width: random(130, 150) },
    { depth: random(90, 100) },
    { height: random(8, 20) },
    { corner: random(1.5, 9) },
    { holes: holes.map((hole) => ({ ...hole, radius: random(1.5, 5) })) },
    { slot: { ...slot, length: random(4, 24) } },
    { pocket: { ...pocket, width: random(5, 15) } },
    { holes: holes.length > 2 ? holes.slice(0, 2) : [...holes, { x: 0, y: 13.5, radius: 1 }] },
  ];
  // Taking 0.01 off keeps the rounded-down number within the list: with eight changes, 7.99
  // becomes 7.
  return { ...plate, ...changes[Math.floor(random(0, changes.length - 0.01))] };
}

/**
 * Allows 0.02 mm of difference. Arcs are compared by centre and radius, straight edges by their
 * ends in either order, since a build may turn an edge around.
 */
function isSame(feature: Feature, known: KnownEdge): boolean {
  const isAt = (place: Vector3, point: readonly [number, number, number]) =>
    place
      .clone()
      .multiplyScalar(1000)
      .distanceTo(new Vector3(...point)) < 0.02;
  if (known.kind === 'arc') {
    return (
      feature.kind === 'arc' &&
      isAt(feature.center, known.center) &&
      Math.abs(1000 * feature.radius - known.radius) < 0.02
    );
  }
  if (feature.kind !== 'straight') return false;
  const { from, to } = feature;
  return [
    [from, to],
    [to, from],
  ].some(([one, other]) => isAt(one!, known.from) && isAt(other!, known.to));
}

/** Builds a model again and again, and tells what pins tell in each build, in millimetres. */
class Pins {
  /**
   * Replaced after each reading, so a reading depends on the builds that were read before.
   */
  #pins: readonly ViewMeasurement[];

  constructor(picks: readonly (readonly ViewPick[])[]) {
    this.#pins = picks.map((pair) => ({ picks: [...pair] }));
  }

  readIn(model: ShownModel): (number | undefined)[] {
    const told = this.#pins.map((pin) => {
      const [one, other] = findPin(model, pin);
      if (!one) return undefined;
      // Rounds to tenths of a millimetre: 0.02 m becomes 200, then 20.
      return Math.round(measure(one.feature, other?.feature)[0]!.value * 1e4) / 10;
    });
    // Only after the search, which needs the pins as the previous build left them.
    this.#pins = renewPins(model, this.#pins);
    return told;
  }
}

function clickOn(model: ShownModel, x: number, y: number, z: number): ViewPick {
  const place = new Vector3(x, y, z).divideScalar(1000);
  return new Clicker(model).clickOn(place, new Vector3(1, -0.3, 1), 0.05)!.pick;
}

test.each(Object.entries(languages))(
  'pins in %s follow the distance of equal holes, the thickness, the width and two corners',
  async (_, build) => {
    // The holes are at -45, -25 and -5 for a distance of 20, and at -45, -5 and 35 for 40. The
    // first stays, while the pinned second and third move.
    const holesEvery = (distance: number) =>
      [0, 1, 2].map((count) => ({ x: count * distance - 45, y: 17, radius: 3 }));
    const slot = { x: 0, y: 0, length: 10, radius: 2.5 };
    const pocket = { x: 0, width: 10, depth: 5, height: 2 };
    const sizes = { width: 120, depth: 60, height: 6, corner: 3 };
    const plate: Plate = { ...sizes, holes: holesEvery(20), slot, pocket };
    const model = await build(plate);
    // In turn: the rims of the second and third hole, the top and bottom edge of one side, the top
    // edges of opposite sides, and two corners of the pocket.
    const picks = [
      [clickOn(model, -25, 14, 6), clickOn(model, -5, 14, 6)],
      [clickOn(model, 60, 10, 6), clickOn(model, 60, 10, 0)],
      [clickOn(model, 60, 10, 6), clickOn(model, -60, 10, 6)],
      [clickOn(model, -5, -25, 6), clickOn(model, 5, -25, 6)],
    ];
    expect(picks[3]!.map(({ kind }) => kind)).toEqual(['corner', 'corner']);
    const pins = new Pins(picks);
    const another = { x: 45, y: -17, radius: 2 };
    // The same pins go through all rows in order. Rows without a change check the way back, also
    // after the third hole was gone.
    for (const [change, told] of [
      [{}, [20, 6, 120, 10]],
      [{ holes: holesEvery(40) }, [40, 6, 120, 10]],
      [{ height: 9 }, [20, 9, 120, 10]],
      [{ width: 130 }, [20, 6, 130, 10]],
      [{ pocket: { ...pocket, width: 14 } }, [20, 6, 120, 14]],
      [{}, [20, 6, 120, 10]],
      [{ holes: [...plate.holes, another] }, [20, 6, 120, 10]],
      [{ holes: [...holesEvery(40), another] }, [40, 6, 120, 10]],
      [{}, [20, 6, 120, 10]],
      [{ holes: plate.holes.slice(0, 2) }, [undefined, 6, 120, 10]],
      [{}, [20, 6, 120, 10]],
    ] satisfies [Partial<Plate>, unknown][]) {
      // Each change applies to the first plate, not to the row before.
      expect(pins.readIn(await build({ ...plate, ...change }))).toEqual(told);
    }
    // Earlier versions have saved no more than this.
    const saved = picks.map((pair) => pair.map((pick) => ({ ...pick, inPart: undefined })));
    expect(new Pins(saved).readIn(model)).toEqual([20, 6, 120, 10]);
    // The side has moved from 60 to 65, so the place alone finds no edge there. No number is
    // better than a wrong one.
    expect(new Pins(saved).readIn(await build({ ...plate, width: 130 }))[2]).toBeUndefined();
  },
);

// The last entry is what the pin tells at height 9. With numbered faces it follows the top, while
// the OpenSCAD box has only the place to go by, where no face is left.
test.each([
  [
    'replicad',
    (height: number) =>
      `import { makeBaseBox } from 'replicad'; export default () => makeBaseBox(40, 40, ${height});`,
    'box.ts',
    9,
  ],
  [
    'OpenSCAD',
    (height: number) => `translate([-20, -20, 0]) cube([40, 40, ${height}]);`,
    'box.scad',
    undefined,
  ],
] as const)(
  'a pinned face in %s is told where it lies, or by its number',
  async (_, sourceOf, path, higher) => {
    const model = await showModel(path, sourceOf(6));
    const pins = new Pins([[clickOn(model, 0, 0, 6), clickOn(model, 20, 0, 0)]]);
    const told = [];
    // Returning to 6 shows that a pin which found nothing is kept, not dropped.
    for (const height of [6, 9, 6])
      told.push(...pins.readIn(await showModel(path, sourceOf(height))));
    expect(told).toEqual([6, higher, 6]);
  },
);

test('a pin doesn’t go over to another part that takes the name of its own', async () => {
  const [low, high] = ['cube([10, 10, 5]);', 'translate([20, 0, 0]) cube([10, 10, 8]);'];
  const model = await showModel('cubes.scad', low + high);
  // This is an upright edge of the taller cube, hence 8.
  const pins = new Pins([[clickOn(model, 30, 0, 4)]]);
  expect(pins.readIn(model)).toEqual([8]);
  // One more low cube comes first, so the second cube is now 5 high and the tall one is third. The
  // pin must tell nothing rather than 5.
  const changed = await showModel('cubes.scad', `translate([40, 0, 0]) ${low + low + high}`);
  expect(pins.readIn(changed)).toEqual([undefined]);
});

test('a pin in a module’s solid is found, though the group around it has the same name', async () => {
  const sourceOf = (width: number) => `module plate() cube([${width}, 20, 5]); plate();`;
  const model = await showModel('plate.scad', sourceOf(40));
  // One edge runs along the depth of 20 and stays as it is, the other along the width and grows
  // from 40 to 50.
  const pins = new Pins([[clickOn(model, 40, 10, 5)], [clickOn(model, 20, 0, 5)]]);
  expect(pins.readIn(model)).toEqual([20, 40]);
  expect(pins.readIn(await showModel('plate.scad', sourceOf(50)))).toEqual([20, 50]);
});

test('pins on copies of one name in a 3MF file are found, and tell the distance between them', async () => {
  // The last three numbers of the transform move the copy, here along x only.
  const item = (x: number) => `<item objectid="1" transform="1 0 0 0 1 0 0 0 1 ${x} 0 0"/>`;
  const packageOf = (build: string) =>
    packed3mf(`<object id="1" name="clip.stl">${mesh3mf()}</object>`, build);
  const model = await showModel('clips.3mf', packageOf(item(0) + item(100)));
  const pins = new Pins([
    [clickOn(model, 125, 0, 0)],
    [clickOn(model, 50, 0, 0), clickOn(model, 150, 0, 0)],
  ]);
  expect(pins.readIn(model)).toEqual([50, 100]);
  expect(pins.readIn(await showModel('clips.3mf', packageOf(item(0) + item(80))))).toEqual([
    50, 80,
  ]);
  // With one copy left, the pair tells nothing either, though its first pick is on the copy that
  // remains.
  expect(pins.readIn(await showModel('clips.3mf', packageOf(item(0))))).toEqual([
    undefined,
    undefined,
  ]);
});

test('a pinned corner is gone while a round has taken its place', async () => {
  const sourceOf = (corners: number) => `cylinder(r = 10, h = 5, $fn = ${corners});`;
  const model = await showModel('rod.scad', sourceOf(4));
  // With four corners the solid has points at x = -10 and 10. The one with 64 has them as well,
  // but there they belong to a round rim.
  const pins = new Pins([[clickOn(model, -10, 0, 5), clickOn(model, 10, 0, 5)]]);
  expect(pins.readIn(model)).toEqual([20]);
  expect(pins.readIn(await showModel('rod.scad', sourceOf(64)))).toEqual([undefined]);
  expect(pins.readIn(model)).toEqual([20]);
});

test('a pin near the end of a rod stays while the rod gets shorter or longer, and on the rod', async () => {
  const sourceOf = (length: number) => `cylinder(r = 5, h = ${length}, $fn = 32);`;
  const clicker = new Clicker(await showModel('rod.scad', sourceOf(20)));
  // The distance between opposite flat sides in metres, a little less than the diameter of 0.01
  // that the corners have.
  const width = 0.01 * Math.cos(Math.PI / 32);
  const picks = [-1, 1].map((side) => {
    // Corners come every 11.25 degrees and one is at 90, so half a step more, or pi / 32, leads to
    // the middle of a strip.
    const angle = (side * Math.PI) / 2 + Math.PI / 32;
    const normal = new Vector3(Math.cos(angle), Math.sin(angle), 0);
    const place = normal.clone().multiplyScalar(width / 2);
    return clicker.clickOn(place.setZ(0.018), normal, 0.02)!.pick;
  });
  // Earlier versions have saved only the place by which a side is found.
  const earlier = picks.map(({ inPart, ...pick }) => {
    return { ...pick, inPart: { ...inPart!, through: inPart!.through.slice(0, 1) } };
  });
  // Both kinds of pins go through the same builds, and have to give the same width.
  let pins: readonly ViewMeasurement[] = [{ picks }, { picks: earlier, first: earlier }];
  let heights: readonly number[] = [];
  // At a length of 16, the clicked height of 18 is beyond the end of the rod.
  for (const length of [20, 16, 90, 20]) {
    const model = await showModel('rod.scad', sourceOf(length));
    const found = pins.map((pin) => findPin(model, pin));
    for (const [one, other] of found) {
      expect(measure(one!.feature, other!.feature)[0]!.value).toBeCloseTo(width, 6);
    }
    heights = found.flat().map(({ feature }) => 1000 * feature.place!.z);
    // The place must move down with the end of the rod instead of floating above it.
    expect(Math.max(...heights)).toBeLessThan(length);
    pins = renewPins(model, pins);
  }
  // These are the heights of the full pin in the last build: back at 18, so the short rod has not
  // shifted it for good.
  expect(heights.slice(0, 2)).toEqual([expect.closeTo(18), expect.closeTo(18)]);
});

test('a click on a face means that one where faces begin at the same corner', async () => {
  const model = await showModel(
    'box.kcl',
    `sketch = startSketchOn(XY)
      |> startProfile(at = [0, 0])
      |> line(end = [40, 0])
      |> line(end = [0, 20])
      |> line(end = [-40, 0])
      |> close()
    extrude(sketch, length = 5)`,
  );
  const clicks = new Clicker(model);
  // The middle of each side of the box, and where that side looks to.
  for (const [place, side] of [
    [
      [20, 10, 5],
      [0, 0, 1],
    ],
    [
      [20, 10, 0],
      [0, 0, -1],
    ],
    [
      [20, 0, 2.5],
      [0, -1, 0],
    ],
    [
      [20, 20, 2.5],
      [0, 1, 0],
    ],
    [
      [0, 10, 2.5],
      [-1, 0, 0],
    ],
    [
      [40, 10, 2.5],
      [1, 0, 0],
    ],
  ]) {
    const normal = new Vector3(...side!);
    // Looks at the side a little askew, but still from outside: the tilt takes at most 0.3 from
    // the normal's own part.
    const sight = normal.clone().add(new Vector3(0.1, 0.2, 0.3));
    const found = clicks.clickOn(new Vector3(...place!).divideScalar(1000), sight, 0.005)!;
    // The opposite side would give -1, one next to it 0, and anything but a plane gives false, so
    // only the clicked side passes.
    expect(found.feature.kind === 'plane' && found.feature.normal.dot(normal)).toBeCloseTo(1);
  }
});
