import { expect, test } from 'vitest';
import {
  Box,
  Cylinder,
  Helix,
  Line,
  type Part,
  Plane,
  Polygon,
  ThreePointArc,
  Wire,
  sweep,
} from '../index.ts';

const { PI, atan, cos, sin } = Math;

/** A groove that runs out at both ends of a length, and the volume that a formula gives for a ring of it. */
function grooveOf(radius: number, pitch: number, length: number) {
  const [depth, reach, width, narrow] = [0.6 * pitch, 0.15, 0.8 * pitch, 0.12];
  const profile = Polygon(
    [-depth, -narrow / 2],
    [reach, -width / 2],
    [reach, width / 2],
    [-depth, narrow / 2],
  );
  const path = Helix(pitch, length + 3 * pitch, radius, { center: [0, 0, -1.5 * pitch] });
  const lead = atan(pitch / (2 * PI * radius));
  // The profile stands square to the path, and its points run around the axis and up.
  const sectionAt = (x: number) =>
    (narrow + ((width - narrow) * (x + depth)) / (depth + reach)) *
    (cos(lead) * (radius + x) + (sin(lead) * pitch) / (2 * PI));
  return {
    groove: sweep(profile, path, { up: [0, 0, 1], anchor: 'origin' }),
    depth,
    reach,
    /** Of the groove between two distances from the path, along the length. */
    volumeBetween: (from: number, to: number) =>
      ((((2 * PI * length) / pitch) * (to - from)) / 6) *
      (sectionAt(from) + 4 * sectionAt((from + to) / 2) + sectionAt(to)),
  };
}

const standing = { align: ['center', 'center', 'min'] } as const;

test('an M8 bolt has its thread', { timeout: 60_000 }, () => {
  const { groove, depth, volumeBetween } = grooveOf(4, 1.25, 6);
  const rod = Cylinder(4, 6, standing);
  const removed = rod.volume - rod.cut(groove).volume;
  expect(removed / volumeBetween(-depth, 0)).toBeCloseTo(1, 3);
});

test(
  'a plate tapped with M10 has its thread, also where a slot is cut with it',
  { timeout: 60_000 },
  () => {
    const { groove, reach, volumeBetween } = grooveOf(5, 1.5, 5);
    const plate = Box(20, 20, 5, standing).cut(Cylinder(4.7, 20));
    const slot = Box(2, 20, 5, standing).translate([9, 0, 0]);
    const removed = plate.volume - plate.cut(groove, slot).volume - 2 * 20 * 5;
    expect(removed / volumeBetween(-0.3, reach)).toBeCloseTo(1, 3);
  },
);

test('a plane that almost follows a curved plate divides it', () => {
  const bend = ThreePointArc([50, 5], [0, 6], [-50, 5]);
  const sides = [Line([-50, 5], [-50, -5]), Line([-50, -5], [50, -5]), Line([50, -5], [50, 5])];
  const plate = new Wire([...sides, bend]).toSketch().extrude(100);
  const tool = Polygon([-30, 50], [30, 50], [30.001, 60], [-30, 60])
    .on(new Plane([0, 0, 0], [1, 0, 0], [0, -1, 0]))
    .extrude(60)
    .translate([0, 30, 0]);
  const volumes = [plate.cut(tool), plate.intersect(tool), plate.fuse(tool)].map(
    ({ volume }: Part) => volume,
  ) as [number, number, number];
  expect(volumes[1]).toBeCloseTo(6528.076, 2); // ten times the area between the straight side and the arc
  expect(volumes[0] + volumes[1]).toBeCloseTo(plate.volume, 4);
  expect(volumes[2] + volumes[1]).toBeCloseTo(plate.volume + tool.volume, 4);
});
