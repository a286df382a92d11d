/*
 * Clicks on meshes and OpenSCAD models whose surfaces are known by formula, and compares the
 * distances told with the real ones. A test shows a model, lets a `Clicker` click at computed
 * places, on the whole model or in a cut, and hands the features found to `measure`. Two of the
 * tests also turn the picks into pins and look them up in a second build of the same mesh. Shapes
 * are given in millimetres, while places for clicks and the values of findings are in metres,
 * hence the many factors of 1000.
 */
import { createRandom } from '@zorlen/core/testing';
import { writeStlCorners } from '@zorlen/gltf';
import {
  CylinderGeometry,
  IcosahedronGeometry,
  LatheGeometry,
  Vector2,
  Vector3,
  type BufferGeometry,
} from 'three';
import { expect, test } from 'vitest';
import { findPin, renewPins } from './find-again.ts';
import { measure } from './findings.ts';
import { Clicker } from './fixtures/clicks.ts';
import { randomFrom } from './fixtures/plates.ts';
import { showModel } from './fixtures/show-model.ts';
import type { Pointed } from './pointing.ts';

const SLACK = 0.1; // millimetres: so far are the triangles from the surface that they stand for

/** A place on a lump, in millimetres, or as far outside it. */
function onLump(direction: Vector3, outside = 0): Vector3 {
  const { x, y, z } = direction;
  // For a unit vector this stays between 17 and 23. Straight up, it is 20 + 2 · sin 1 + 1, about
  // 22.7. What lies outside is added along the ray from the centre, so two places in one direction
  // are exactly that far apart.
  const reach = 20 + 2 * Math.sin(4 * x + 1) * Math.cos(3 * y) + z;
  return direction.clone().multiplyScalar(reach + outside);
}

/** Three corners for each triangle of a surface around the lump. */
function surfaceAround(outside: number): Vector3[] {
  // This geometry has no index: its positions already come as three corners for each triangle, in
  // the order that `showMesh` needs.
  const { position } = new IcosahedronGeometry(1, 24).attributes;
  return Array.from({ length: position!.count }, (_, index) =>
    onLump(new Vector3().fromBufferAttribute(position!, index), outside),
  );
}

function showMesh(corners: readonly Vector3[]) {
  return showModel('mesh.stl', writeStlCorners(corners.flatMap((corner) => corner.toArray())));
}

/** In millimetres. */
function distanceBetween([one, other]: readonly (Pointed | undefined)[]): number {
  // Just the first finding counts. If it is an angle or a length, the result is NaN, which fails
  // any comparison with a number, so a wrong kind of finding can't pass unnoticed.
  const [finding] = measure(one!.feature, other!.feature);
  return finding?.kind === 'distance' ? 1000 * finding.value : NaN;
}

test('two clicks on a scan tell what lies between them, and so does their pin', async () => {
  const model = await showMesh(surfaceAround(0));
  const again = await showMesh(surfaceAround(0));
  const clicker = new Clicker(model);
  const random = randomFrom(createRandom(1));
  for (let count = 0; count < 40; count += 1) {
    const directions = [0, 1].map(() =>
      new Vector3(random(-1, 1), random(-1, 1), random(0.1, 1)).normalize(),
    );
    const clicks = directions.map((direction) =>
      clicker.clickOn(onLump(direction).divideScalar(1000), direction, 0.05),
    );
    const [one, other] = directions.map((direction) => onLump(direction));
    const told = distanceBetween(clicks);
    expect(Math.abs(told - one!.distanceTo(other!))).toBeLessThan(SLACK);
    const pins = renewPins(again, [{ picks: clicks.map((click) => click!.pick) }]);
    // Renewing pins that already fit the build must change nothing, or they would drift from one
    // build to the next.
    expect(renewPins(again, pins)).toEqual(pins);
    expect(distanceBetween(findPin(again, pins[0]!))).toBeCloseTo(told, 6);
  }
});

/** A ball as OpenSCAD writes it: its rings begin beside the poles, and numbers have six digits. */
function ballWith(segments: number): Vector3[] {
  const rings = segments / 2;
  // With 64 segments there are 32 rings, the first at 2.8° from the pole. It has a radius of 20 ·
  // sin 2.8°, about 0.98 mm.
  const profile = Array.from({ length: rings }, (_, ring) => {
    const angle = ((ring + 0.5) * Math.PI) / rings;
    return new Vector2(20 * Math.sin(angle), -20 * Math.cos(angle));
  });
  // The poles are as high as the rings next to them, which closes the ball with a flat cap at
  // either end.
  const poles = [profile[0]!, profile.at(-1)!].map(({ y }) => new Vector2(0, y));
  const ball = new LatheGeometry([poles[0]!, ...profile, poles[1]!], segments);
  // The lathe turns around y, so this brings the poles to z. Rounding moves corners a little, so
  // that those of one facet needn't lie exactly in one plane.
  return cornersOf(ball.rotateX(Math.PI / 2)).map(
    (corner) => new Vector3(...corner.toArray().map((length) => Number(length.toPrecision(6)))),
  );
}

function cornersOf({ attributes, index }: BufferGeometry): Vector3[] {
  return Array.from(index!.array, (vertex) =>
    new Vector3().fromBufferAttribute(attributes['position']!, vertex),
  );
}

test('distances on a ball of facets, whole or cut open, lie between the clicks, and stay so in a pin', async () => {
  const ball = ballWith(64);
  const model = await showMesh(ball);
  const again = await showMesh(ball);
  const whole = new Clicker(model);
  const opened = new Clicker(model, { axis: 'x', offset: 0 });
  const random = randomFrom(createRandom(1));
  // x stays positive because the cut at x = 0 is looked at from the negative side, and the same
  // places have to serve for the ball that is cut open.
  const anywhere = () => new Vector3(random(0.1, 1), random(-1, 1), random(-1, 1));
  // At most 0.03 to either side is 20 · 0.042, about 0.85 mm from the axis, which is still within
  // the cap of 0.98 mm.
  const onTop = () => new Vector3(random(0.01, 0.03), random(0.01, 0.03), 1); // it is flat there
  const clickOnBall = (clicker: Clicker, towards = anywhere()) => {
    const direction = towards.normalize();
    const place = direction.clone().multiplyScalar(0.02);
    return { place, found: clicker.clickOn(place, direction, 0.05)! };
  };
  const clickInCut = () => {
    // At most 14.2 mm from the centre, so well inside the ball and on the face that the cut has
    // opened.
    const place = new Vector3(0, random(-10, 10), random(-10, 10)).divideScalar(1000);
    return { place, found: opened.clickOn(place, new Vector3(-1, 0.1, 0.2), 0.05)! };
  };
  let count = 0;
  for (let pair = 0; pair < 100; pair += 1) {
    for (const clicks of [
      [clickOnBall(whole), clickOnBall(whole)],
      [clickOnBall(whole), clickOnBall(whole, onTop())],
      [clickInCut(), clickOnBall(opened)],
    ]) {
      const [one, other] = clicks.map(({ found }) => found);
      if (clicks.every(({ found }) => found.feature.kind === 'plane')) continue; // they tell an angle
      const told = distanceBetween([one, other]);
      const real = 1000 * clicks[0]!.place.distanceTo(clicks[1]!.place);
      // The middle of a facet lies up to 20 · (1 − cos² 2.8°), about 0.048 mm, below the ball.
      // Even two such errors stay under `SLACK`.
      expect(Math.abs(told - real)).toBeLessThan(SLACK);
      count += 1;
      if (one!.pick.part === '') continue; // what a cut has opened can't be pinned
      const pins = renewPins(again, [{ picks: [one!.pick, other!.pick] }]);
      expect(distanceBetween(findPin(again, pins[0]!))).toBeCloseTo(told, 6);
    }
  }
  // Up to 300 pairs could count. This makes sure that the skipped pairs of planes don't leave the
  // test with next to nothing.
  expect(count).toBeGreaterThan(100);
});

test('in a cut through a scan in its tray, clicks tell the gap, the wall and what lies between hatched faces', async () => {
  // Reversing the corners turns the triangles over, so that the tray's inner surface faces the
  // lump. The tray begins 1.5 mm outside the lump and its wall is 2 mm thick.
  const tray = [...surfaceAround(1.5).toReversed(), ...surfaceAround(3.5)];
  const model = await showMesh([...surfaceAround(0), ...tray]);
  const clicker = new Clicker(model, { axis: 'x', offset: 0 });
  for (let degrees = 0; degrees < 360; degrees += 15) {
    const angle = (degrees * Math.PI) / 180;
    const direction = new Vector3(0, Math.cos(angle), Math.sin(angle));
    const clickOn = (outside: number) =>
      clicker.clickOn(
        onLump(direction, outside).divideScalar(1000),
        new Vector3(-1, 0.1, 0.2),
        0.05,
      );
    // In this order: the gap, the wall, and a place 5 mm deep in the lump with one in the middle
    // of the wall, which are 7.5 mm apart.
    for (const [from, to] of [
      [0, 1.5],
      [1.5, 3.5],
      [-5, 2.5],
    ] as const) {
      const told = distanceBetween([clickOn(from), clickOn(to)]);
      expect(Math.abs(told - (to - from)), `${from} to ${to} at ${degrees}°`).toBeLessThan(SLACK);
    }
  }
});

test('in a cut through a bent sheet, clicks tell how thick it is, but along one side what lies between them', async () => {
  // The rotation takes the polygon's x to y and its y to z, and the extrusion runs along x from
  // -30 to 30. So the sheet is flat up to y = 40, between the heights 0 and 2, and bends upwards
  // after that.
  const sheet = `rotate([90, 0, 90]) linear_extrude(60, center = true)
    polygon([[0, 0], [40, 0], [80, 12], [79, 14], [40, 2], [0, 2]]);`;
  const clicker = new Clicker(await showModel('sheet.scad', sheet), { axis: 'x', offset: 0 });
  const random = randomFrom(createRandom(1));
  for (let count = 0; count < 40; count += 1) {
    const clickOnLine = (height: number) => {
      const place = new Vector3(0, random(2, 38), height);
      const towards = new Vector3(-1, 0.1, 0.2);
      return { place, found: clicker.clickOn(place.clone().divideScalar(1000), towards, 0.05) };
    };
    const side = new Vector3(random(2, 28), random(2, 38), 2);
    const onSide = clicker.clickOn(side.clone().divideScalar(1000), new Vector3(0.1, 0.1, 1), 0.05);
    const [lower, upper] = [clickOnLine(0), clickOnLine(2)];
    // The lower line and the upper side are parallel, so their distance is the thickness wherever
    // the clicks are. The upper line lies in that side itself, where the thickness would be 0, so
    // there the distance between the two places is expected.
    expect(distanceBetween([lower.found, onSide])).toBeCloseTo(2, 3);
    expect(distanceBetween([onSide, upper.found])).toBeCloseTo(upper.place.distanceTo(side), 3);
  }
});

test('in a cut, clicks on a wall that bends farther up and on the floor beside it tell the height', async () => {
  const bracket = `translate([0, -20, 0]) rotate([90, 0, 90]) linear_extrude(60, center = true)
    polygon([[0, 0], [40, 0], [80, 12], [79, 14], [40, 2], [2, 2], [2, 20], [-2, 35], [-4, 35], [0, 20]]);`;
  const clicker = new Clicker(await showModel('bracket.scad', bracket), { axis: 'x', offset: 0 });
  const floor = clicker.clickOn(new Vector3(0.012, 0.005, 0.002), new Vector3(0.1, 0.1, 1), 0.05);
  // The floor is at z = 2 and the wall bends at z = 20, so these clicks stay on its straight
  // piece. The floor was clicked 23 mm beside the wall, which must not count.
  for (let height = 3; height < 18; height += 0.4) {
    const place = new Vector3(0, -18, 2 + height).divideScalar(1000);
    const wall = clicker.clickOn(place, new Vector3(-1, 0.2, 0.1), 0.05);
    expect(distanceBetween([wall, floor])).toBeCloseTo(height, 3);
  }
});

test('a strip of a rod stays a side, from which its opposite one has a distance', async () => {
  // A strip is about 0.21 mm wide. Turning the upper corners by 8e-4 shifts them by 0.008 mm,
  // which twists it slightly.
  const rod = new CylinderGeometry(10, 10, 10, 300).rotateX(Math.PI / 2);
  // In files, the two triangles of a strip hardly lie in one plane.
  const corners = cornersOf(rod).map((corner) =>
    corner.applyAxisAngle(new Vector3(0, 0, 1), corner.z > 0 ? 8e-4 : 0),
  );
  const clicker = new Clicker(await showMesh(corners));
  // One click is 3 mm above the middle and the other 3 mm below. From place to place that would be
  // √(20² + 6²), about 20.9 mm, so a result of 20 shows that the sides were measured.
  const clicks = [-1, 1].map((side) =>
    clicker.clickOn(new Vector3(side * 0.01, 0, side * 0.003), new Vector3(side, 0, 0), 0.05),
  );
  expect(distanceBetween(clicks)).toBeCloseTo(20, 2);
});

test('a curve has a place to measure from in a cut, but not on the model, where its pin would be gone', async () => {
  const model = await showModel('oval.scad', 'scale([1, 2, 1]) cylinder(r = 20, h = 5, $fn = 96);');
  const clickBothSides = (clicker: Clicker, height: number, from: number) =>
    [-20, 20].map((x) =>
      clicker.clickOn(new Vector3(x, 0, height).divideScalar(1000), new Vector3(x, 1, from), 0.05),
    );
  // The rim on top is clicked from above, the cut from below. Either way the two places are at the
  // ends of the oval's short axis, 40 mm apart.
  const onModel = clickBothSides(new Clicker(model), 5, 200);
  const inCut = clickBothSides(new Clicker(model, { axis: 'z', offset: 2 }), 2, -200);
  for (const [curve] of [onModel, inCut]) {
    expect(measure(curve!.feature)).toMatchObject([{ kind: 'length', isAbout: true }]);
  }
  expect(distanceBetween(onModel)).toBeNaN();
  expect(distanceBetween(inCut)).toBeCloseTo(40, 1);
});
