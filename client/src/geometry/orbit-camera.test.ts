/*
 * Checks where the camera goes when the model, the form of the picture or the person's own view
 * changes. Each test gives an orbit the bounds of simple boxes, then compares camera positions and
 * distances or counts the corners that land in the picture. Nothing is rendered, so a bare event
 * target serves as the canvas. An aspect is set before the first model is followed, as the fit
 * depends on it.
 */
import { Box3, BoxGeometry, Mesh, Vector3, type Object3D } from 'three';
import { expect, test } from 'vitest';
import { OrbitCamera } from './orbit-camera.ts';

test('a model is seen whole, however it and the picture change', () => {
  const orbit = createOrbit();
  const plate = boxOf([80, 50, 4]);
  orbit.follow(boundsOf(plate));
  expect(shareInPicture(orbit, plate)).toBe(1);
  orbit.setAspect(0.4);
  expect(shareInPicture(orbit, plate)).toBe(1);

  const beam = boxOf([5000, 5, 5]);
  orbit.follow(boundsOf(beam));
  expect(shareInPicture(orbit, beam)).toBe(1);
  // Tiny after the beam and 900 away from its middle, so both the distance and the target have to
  // change.
  const screw = boxOf([3, 3, 12], [900, 0, 0]);
  orbit.follow(boundsOf(screw));
  expect(shareInPicture(orbit, screw)).toBe(1);
});

// In the first case both boxes share the corner at the origin, in the second they only touch at x
// = 210, and in the third the middle moves from the origin to a box that starts there.
test.each([
  ['much larger model', boxOf([60, 40, 4], [30, 20, 2]), boxOf([420, 280, 50], [210, 140, 25])],
  ['other half', boxOf([210, 280, 50], [105, 140, 25]), boxOf([210, 280, 50], [315, 140, 25])],
  ['model that begins at the origin', boxOf([60, 40, 4]), boxOf([90, 60, 26], [45, 30, 13])],
])('a %s comes into the middle of the picture', (_, before, after) => {
  const orbit = createOrbit();
  orbit.follow(boundsOf(before));
  orbit.follow(boundsOf(after));
  const middle = boundsOf(after).getCenter(new Vector3());
  expect(orbit.pose.target.distanceTo(middle)).toBeLessThan(1e-6);
});

test('who looks at a detail goes on seeing it while the model changes', () => {
  const orbit = createOrbit();
  orbit.follow(boundsOf(boxOf([80, 50, 4])));
  // The plate's middle is the origin, so this brings the camera to a fifth of its distance from
  // it, as zooming in would.
  orbit.camera.position.multiplyScalar(0.2);
  const before = orbit.camera.position.clone();
  orbit.follow(boundsOf(boxOf([120, 50, 4])));
  // Equal to the last digit: the camera must stay put, not be worked out anew.
  expect(orbit.camera.position).toEqual(before);
});

test.each([[150], [230]])('a model that was %i mm long for a while is seen as before', (length) => {
  const orbit = createOrbit();
  const [short, long] = [boundsOf(boxOf([80, 20, 30])), boundsOf(boxOf([length, 20, 30]))];
  orbit.follow(short);
  const { distance } = orbit;
  orbit.follow(long);
  // The second value is the share of the height that is free. Changes of the picture's form must
  // not count as the person's own view.
  orbit.setAspect(1.5, 0.7); // a message takes some of the room
  orbit.setAspect(1.5);
  // Shows that the camera did move back for the long model; otherwise the return below would prove
  // nothing.
  expect(orbit.distance).toBeGreaterThan(distance * 1.5);
  orbit.follow(short);
  expect(orbit.distance).toBeCloseTo(distance);

  orbit.follow(long);
  // From here on the view is the person's, so the shorter model must not bring the earlier
  // distance back.
  orbit.pose = { ...orbit.pose, verticalSpan: orbit.pose.verticalSpan * 1.1 }; // the person's own
  const own = orbit.distance;
  orbit.follow(short);
  expect(orbit.distance).toBeCloseTo(own);
});

test('a model that grew from its corner for a while is seen as before', () => {
  const orbit = createOrbit();
  // One corner stays at the origin, so growing from 80 to 110 also moves the middle, from x = 40
  // to x = 55.
  const beam = (length: number) => boundsOf(boxOf([length, 20, 30], [length / 2, 10, 15]));
  orbit.follow(beam(80));
  const { distance } = orbit;
  orbit.follow(beam(110));
  orbit.follow(beam(80));
  expect(orbit.distance).toBeCloseTo(distance);
});

test('who has put a small picture of the model aside finds it there after the next build', () => {
  const orbit = createOrbit();
  const plate = boxOf([80, 50, 4]);
  orbit.follow(boundsOf(plate));
  const { pose } = orbit;
  const verticalSpan = pose.verticalSpan * 6;
  // The plate ends at x = 40, so a target at 150 lies well beside it, and six times the span makes
  // it small.
  orbit.pose = { ...pose, target: new Vector3(150, 0, 0), verticalSpan };
  const before = orbit.camera.position.clone();
  orbit.follow(boundsOf(boxOf([82, 50, 4])));
  expect(orbit.camera.position.distanceTo(before)).toBeLessThan(1e-6);
});

test('who comes back to a model sees as much of it as before, though the picture has another form', () => {
  const orbit = createOrbit();
  const plate = boxOf([80, 50, 4]);
  orbit.setAspect(0.7);
  orbit.follow(boundsOf(plate));
  const { distance } = orbit;
  // Has to be read before the orbit leaves the model, and is set only after the model is followed
  // again.
  const { sight } = orbit;
  orbit.leave();
  orbit.setAspect(0.5);
  orbit.follow(boundsOf(plate));
  orbit.sight = sight;
  // At 0.5 the picture is narrower than the 0.7 it was left with, so the old distance alone could
  // cut off the plate's sides.
  expect(shareInPicture(orbit, plate)).toBe(1);
  orbit.setAspect(0.7);
  // Setting the sight in a narrower picture must not lose the distance that belongs to the wider
  // one.
  expect(orbit.distance).toBeCloseTo(distance, 9);
});

test('who comes back to a model sees it as before, also after a part was moved and put back', () => {
  const orbit = createOrbit();
  const chest = boundsOf(boxOf([80, 50, 40]));
  orbit.follow(chest);
  const { distance } = orbit;
  // This box reaches down to y = -125, where the chest ends at -25, like a drawer pulled out by
  // 100.
  orbit.include(boundsOf(boxOf([80, 150, 40], [0, -50, 0])));
  orbit.include(chest);
  const { sight } = orbit;
  orbit.leave();
  orbit.follow(chest);
  orbit.sight = sight;
  expect(orbit.distance).toBeCloseTo(distance, 9);
});

test('keys look at a detail and at the whole model again, but leave the zoom of the page to the browser', () => {
  const canvas = createCanvas();
  const orbit = createOrbit(canvas);
  const plate = boxOf([80, 50, 4]);
  orbit.follow(boundsOf(plate));
  // Tells whether the orbit took the key for itself. The event has to be cancelable, or
  // preventDefault would leave no trace.
  const press = (key: string, ctrlKey = false) => {
    const event = Object.assign(new Event('keydown', { cancelable: true }), { key, ctrlKey });
    canvas.dispatchEvent(event);
    return event.defaultPrevented;
  };
  expect(press('+', true)).toBe(false);
  expect(shareInPicture(orbit, plate)).toBe(1);
  // Ten steps, as the first few may leave all corners in the picture.
  for (let count = 0; count < 10; count += 1) expect(press('+')).toBe(true);
  expect(shareInPicture(orbit, plate)).toBeLessThan(1);
  press('Home');
  expect(shareInPicture(orbit, plate)).toBe(1);
});

test('a model without shapes leaves room for the next one', () => {
  const orbit = createOrbit();
  // A mesh without points gives an empty box, whose limits are infinite; none of that may stay in
  // the camera's numbers.
  orbit.follow(boundsOf(new Mesh()));
  const plate = boxOf([80, 50, 4]);
  orbit.follow(boundsOf(plate));
  expect(shareInPicture(orbit, plate)).toBe(1);
});

function createCanvas(): EventTarget {
  return Object.assign(new EventTarget(), {
    style: {},
    ownerDocument: new EventTarget(),
    // Gives a new target at each call, so events sent to the canvas don't reach listeners added
    // there.
    getRootNode: () => new EventTarget(),
  });
}

function createOrbit(canvas = createCanvas()): OrbitCamera {
  const orbit = new OrbitCamera(canvas as unknown as HTMLCanvasElement, () => undefined);
  orbit.setAspect(1.5);
  return orbit;
}

function boxOf(size: [number, number, number], place: [number, number, number] = [0, 0, 0]): Mesh {
  // Moves the points themselves and not the mesh, so that they can be read as places in the world
  // without its matrix.
  return new Mesh(new BoxGeometry(...size).translate(...place));
}

function boundsOf(model: Object3D): Box3 {
  return new Box3().setFromObject(model);
}

/** How many of the corners can be seen, from 0 to 1. */
function shareInPicture({ camera }: OrbitCamera, model: Object3D): number {
  // No renderer does this here, and projecting would use the matrices of an earlier camera
  // position.
  camera.updateMatrixWorld();
  const { position } = (model as Mesh).geometry.attributes;
  const corners = Array.from({ length: position!.count }, (_, index) =>
    new Vector3().fromBufferAttribute(position!, index).project(camera),
  );
  // A depth outside of -1 to 1 lies before the near plane or behind the far one, so it counts as
  // unseen too.
  const seen = corners.filter(({ x, y, z }) => [x, y, z].every((value) => Math.abs(value) <= 1));
  return seen.length / corners.length;
}
