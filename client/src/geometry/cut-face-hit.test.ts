import {
  BoxGeometry,
  EdgesGeometry,
  Group,
  LineSegments,
  Mesh,
  MeshBasicMaterial,
  PerspectiveCamera,
  Plane,
  Raycaster,
  Vector3,
} from 'three';
import { mergeGeometries } from 'three/addons/utils/BufferGeometryUtils.js';
import { expect, test } from 'vitest';
import { hitCutFace } from './cut-face-hit.ts';
import { hitTest, type HitTestOptions } from './hit-test.ts';

test.each([
  ['the wall', 9, 5],
  ['the hollow', 0, undefined],
  ['beside it', 11, undefined],
])('where a cut has opened a hollow box, the pointer meets %s', (_, x, distance) => {
  const outside = new BoxGeometry(20, 20, 20);
  const inside = new BoxGeometry(16, 16, 16).scale(-1, 1, 1); // mirrored, so that it faces inwards
  const material = new MeshBasicMaterial(); // closed solids draw their outer sides only
  const box = new Mesh(mergeGeometries([outside, inside]), material);
  const ofTwoColors = new Group();
  ofTwoColors.userData = { name: 'Box' };
  const surfaces = [inside, outside].map((geometry) => new Mesh(geometry, material));
  ofTwoColors.add(...surfaces);
  const raycaster = new Raycaster(new Vector3(x, -5, 0), new Vector3(0, 1, 0));
  const half = new Plane(new Vector3(0, 1, 0), 0); // takes away what lies before it
  for (const shown of [[box], surfaces]) {
    expect(hitCutFace(raycaster, shown, [[half]], 1e-4)?.distance).toBe(distance);
  }
});

test.each([
  ['lacks a side', (triangles: number[][]) => triangles.slice(0, -2)],
  [
    'has a side the wrong way round',
    (triangles: number[][]) =>
      triangles.map((corners, at) => (at < 10 ? corners : corners.toReversed())),
  ],
])('a cut opens the material of a box that %s', (_, spoil) => {
  const box = new BoxGeometry(20, 20, 20).rotateX(Math.PI / 2); // its last side faces away
  const corners = [...box.index!.array];
  box.setIndex(
    spoil(Array.from({ length: 12 }, (_, at) => corners.slice(at * 3, at * 3 + 3))).flat(),
  );
  const half = new Plane(new Vector3(0, 1, 0), 0);
  const distanceAt = (x: number) => {
    const raycaster = new Raycaster(new Vector3(x, -5, 1), new Vector3(0, 1, 0));
    return hitCutFace(raycaster, [new Mesh(box)], [[half]], 1e-4)?.distance;
  };
  expect([distanceAt(3), distanceAt(11)]).toEqual([5, undefined]);
});

test('a cut opens the material of a box whose corners are a hair apart', () => {
  const box = new BoxGeometry(20, 20, 20).toNonIndexed();
  const places = box.attributes['position']!;
  for (let at = 0; at < places.count; at += 2) places.setX(at, places.getX(at) + 0.0005);
  const half = new Plane(new Vector3(0, 1, 0), 0);
  const raycaster = new Raycaster(new Vector3(3, -5, 1), new Vector3(0, 1, 0));
  expect(hitCutFace(raycaster, [new Mesh(box)], [[half]], 1e-4)?.distance).toBe(5);
});

test.each([-5e-5, 0, 5e-5])(
  'where a cut takes a part away from another one, the pointer meets only that one (%d)',
  (rounding) => {
    const model = new Group();
    const gone = new Mesh(new BoxGeometry(24, 20, 24).translate(0, -10, 0));
    const left = new Mesh(new BoxGeometry(20, 20, 20).translate(0, 10, 0));
    model.add(gone, new LineSegments(new EdgesGeometry(gone.geometry)), left);
    const meet = (x: number) => {
      const camera = new PerspectiveCamera();
      camera.position.set(x, -50, 2);
      camera.lookAt(x, 0, 2);
      camera.updateMatrixWorld();
      return hitTest({ offsetX: 50, offsetY: 50 }, {
        canvas: { clientWidth: 100, clientHeight: 100 },
        orbit: { camera, pose: { verticalSpan: 40 } },
        model,
        cuts: [[new Plane(new Vector3(0, 1, 0), rounding)]],
        depth: 1e-4,
        sectionLines: [],
      } as unknown as HitTestOptions);
    };
    const { hits, cutFace } = meet(3);
    expect(hits).toEqual([]);
    expect(cutFace?.object).toBe(left);
    expect(cutFace?.distance).toBeCloseTo(50);
    expect(meet(12)).toEqual({ hits: [], cutFace: undefined });
  },
);
