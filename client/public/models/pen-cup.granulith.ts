import {
  box,
  cylinder,
  gyroid,
  smoothUnion,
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
  const tube = (from: number, to: number) =>
    subtract(
      cylinder([0, 0, from], [0, 0, to], radius),
      cylinder(
        [0, 0, from - 1],
        [0, 0, to + 1],
        radius - wallThickness,
      ),
    );
  const floor = cylinder(
    [0, 0, 0],
    [0, 0, wallThickness],
    radius,
  );
  const rim = tube(height - 4, height);

  // The lattice reaches 1 mm into floor and rim.
  const wall = tube(wallThickness - 1, height - 3);
  const space = box(
    [-radius - 5, -radius - 5, -5],
    [radius + 5, radius + 5, height + 5],
  );
  const walls = gyroid({ period: cellSize, wall: 2.5 });
  // Cutting both away as one blend rounds the edges.
  // They would have teeth where they run out thinly.
  const lattice = subtract(
    wall,
    smoothUnion(
      1.5,
      subtract(space, wall),
      subtract(space, walls),
    ),
  );
  return {
    name: 'Pen cup',
    shape: union(lattice, floor, rim),
  };
}
