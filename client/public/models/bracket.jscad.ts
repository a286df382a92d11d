/*
 * Offers the parameters of a bracket, then builds it and its screws from the chosen values. Holes
 * and screws take their places from the same function while the plates still lie flat, and go
 * through the same turns afterwards, so they stay in line. The ribs are made in their final
 * position.
 */
import {
  booleans,
  colors,
  extrusions,
  hulls,
  primitives,
  transforms,
} from '@jscad/modeling';

const { circle, cylinder, polygon, rectangle } =
  primitives;
const { rotate, rotateX, rotateZ, translate } =
  transforms;
const { extrudeLinear } = extrusions;
const { subtract, union } = booleans;

const slider = (name, initial, min, max) => {
  return { type: 'slider', name, initial, min, max };
};

export const getParameterDefinitions = () => [
  slider('width', 60, 30, 120),
  slider('height', 45, 30, 100),
  slider('depth', 45, 30, 100),
  slider('thickness', 5, 2, 10),
  slider('holeDiameter', 6, 3, 14),
  {
    name: 'ribs',
    type: 'int',
    initial: 2,
    min: 0,
    max: 3,
  },
  { name: 'screws', type: 'checkbox', checked: true },
];

/** A shelf bracket and its screws, in millimetres. */
export function main(parameters) {
  const {
    width,
    height,
    depth,
    thickness,
    holeDiameter,
    ribs,
    screws,
  } = parameters;
  // 60 mm of width puts the screws 24 mm apart. A head is 1.7 hole diameters wide, so a distance
  // of at least two keeps neighbours from touching.
  const apart = width * 0.4;
  if (apart < holeDiameter * 2) {
    throw new Error('These screws need a wider bracket.');
  }

  // Both plates are made lying down, and meet at y = 0.
  const places = (length) =>
    [-apart / 2, apart / 2].map((x) => [
      x,
      (length + thickness) / 2,
    ]);
  const plate = (length) => {
    const holes = places(length).map((center) =>
      circle({ radius: holeDiameter / 2, center }),
    );
    return extrudeLinear(
      { height: thickness },
      subtract(outline(width, length), holes),
    );
  };
  const bracket = union(
    toWall(plate(height)),
    toBase(plate(depth)),
    ribsBetween(
      ribs,
      width,
      height * 0.8,
      depth * 0.8,
      thickness,
    ),
  );

  // With a thickness of 5 the shaft is 17 long, so 12 mm stand out behind the plate.
  const screw = screwFor(holeDiameter, thickness + 12);
  const screwsIn = (length) =>
    places(length).map(([x, y]) =>
      translate([x, y, thickness], screw),
    );
  const fixings = [
    ...screwsIn(height).map(toWall),
    ...screwsIn(depth).map(toBase),
  ];
  return [
    part('Bracket', [0.93, 0.55, 0.25], bracket),
    ...fixings
      .filter(() => screws)
      .map((shape, index) =>
        part(
          `Screw ${index + 1}`,
          [0.6, 0.64, 0.68],
          shape,
        ),
      ),
  ];
}

/**
 * Stands a plate up: its length now runs along z, and its upper face looks towards -y, where the
 * base lies.
 */
function toWall(shape) {
  return rotateX(Math.PI / 2, shape);
}

function toBase(shape) {
  return rotateZ(Math.PI, shape);
}

/**
 * The strip at y = 0 keeps the edge where the plates meet square, while the circles round the far
 * corners.
 */
function outline(width, length) {
  const radius = 6;
  const x = width / 2 - radius;
  const corners = [-x, x].map((x) =>
    circle({ radius, center: [x, length - radius] }),
  );
  return hulls.hull(
    rectangle({ size: [width, 1], center: [0, 0.5] }),
    corners,
  );
}

function ribsBetween(
  count,
  width,
  height,
  depth,
  thickness,
) {
  // Ribs begin in the middle of the plates' thickness, so that the union has an overlap to join.
  const inside = thickness / 2;
  const strength = thickness * 0.8;
  const triangle = polygon({
    points: [
      [inside, inside],
      [depth, inside],
      [inside, height],
    ],
  });
  const rib = rotate(
    [Math.PI / 2, 0, -Math.PI / 2],
    extrudeLinear({ height: strength }, triangle),
  );
  return Array.from({ length: count }, (_, index) => {
    // A single rib would divide 0 by 0, so it is put in the middle. Two ribs on 60 mm, each 4
    // thick, have their centres at -28 and 28, flush with the sides. A count of 0 gives an empty
    // list.
    const fromMiddle =
      count === 1 ? 0 : index / (count - 1) - 0.5;
    return translate(
      [
        strength / 2 + fromMiddle * (width - strength),
        0,
        0,
      ],
      rib,
    );
  });
}

/**
 * The head stands on z = 0 and the shaft hangs below it. The socket goes through the whole head,
 * and the slightly wider shaft closes its bottom.
 */
function screwFor(diameter, length) {
  const socket = circle({
    radius: diameter * 0.45,
    segments: 6,
  });
  const head = subtract(
    circle({ radius: diameter * 0.85 }),
    socket,
  );
  const shaft = cylinder({
    radius: diameter * 0.46,
    height: length,
    center: [0, 0, -length / 2],
  });
  return union(
    extrudeLinear({ height: diameter * 0.6 }, head),
    shaft,
  );
}

function part(name, color, shape) {
  return Object.assign(colors.colorize(color, shape), {
    name,
  });
}
