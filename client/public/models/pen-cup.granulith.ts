import {
  cylinder,
  gyroid,
  intersect,
  subtract,
  union,
} from 'granulith';

// A cup for pens, whose wall is a lattice.
// Smaller voxels look smoother, and take longer.
export const defaultParams = {
  height: 90,
  diameter: 70,
  wallThickness: 4,
  cellSize: 16,
  voxelSize: 0.4,
};

export default function main({
  height,
  diameter,
  wallThickness,
  cellSize,
}: typeof defaultParams) {
  const radius = diameter / 2;
  const outside = cylinder(
    [0, 0, 0],
    [0, 0, height],
    radius,
  );
  const inside = cylinder(
    [0, 0, wallThickness],
    [0, 0, height + 1],
    radius - wallThickness,
  );
  const cup = subtract(outside, inside);

  const lattice = intersect(
    cup,
    gyroid({ period: cellSize, wall: 2 }),
  );
  const floor = cylinder(
    [0, 0, 0],
    [0, 0, wallThickness],
    radius,
  );
  const rim = intersect(
    cup,
    cylinder(
      [0, 0, height - 4],
      [0, 0, height + 1],
      radius + 1,
    ),
  );
  return {
    name: 'Pen cup',
    shape: union(lattice, floor, rim),
  };
}
