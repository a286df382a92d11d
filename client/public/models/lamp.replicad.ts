/*
 * Builds a lamp standing upright, and describes apart from that how its parts turn. The two
 * exports are tied by the part names, which the links repeat in their shapes, and by the joint
 * heights, which both reckon from the foot and the arm length: 24, 144 and 264 with the defaults.
 * Change either in both places.
 */
import {
  drawCircle,
  drawRoundedRectangle,
} from 'replicad';

export const defaultParams = {
  armLength: 120,
  armWidth: 14,
  shadeDiameter: 60,
};

/** A desk lamp with three joints, in millimetres. */
export default ({
  armLength,
  armWidth,
  shadeDiameter,
}) => [
  {
    name: 'Foot',
    color: '#4a5560',
    shape: makeFoot(armWidth),
  },
  {
    name: 'Lower arm',
    color: '#e08a3c',
    shape: makeArm(armLength, armWidth, FOOT_HEIGHT),
  },
  {
    name: 'Upper arm',
    color: '#e08a3c',
    shape: makeArm(
      armLength,
      armWidth,
      FOOT_HEIGHT + armLength,
    ).translate(0, armWidth / 2, 0),
  },
  {
    name: 'Shade',
    color: '#4a5560',
    shape: makeShade(shadeDiameter).translate(
      0,
      armWidth / 4,
      FOOT_HEIGHT + 2 * armLength,
    ),
  },
];

/** How the parts hang on each other, and a movement. */
export const mechanism = ({ armLength }) => {
  const hinge = (
    parent,
    child,
    height,
    lower,
    upper,
  ) => ({
    type: 'revolute',
    parent,
    child,
    origin: [0, 0, height],
    axis: [0, 1, 0],
    limits: { lower, upper },
  });
  // The far end of the movement. Each angle has to stay within the limits of its joint below.
  const reach = { shoulder: 35, elbow: 80, neck: 60 };
  return {
    schemaVersion: 1,
    units: { length: 'mm', angle: 'deg' },
    root: 'foot',
    links: {
      foot: { shapes: ['Foot'] },
      lower: { shapes: ['Lower arm'] },
      upper: { shapes: ['Upper arm'] },
      shade: { shapes: ['Shade'] },
    },
    joints: {
      shoulder: hinge(
        'foot',
        'lower',
        FOOT_HEIGHT,
        -60,
        60,
      ),
      elbow: hinge(
        'lower',
        'upper',
        FOOT_HEIGHT + armLength,
        -150,
        150,
      ),
      neck: hinge(
        'upper',
        'shade',
        FOOT_HEIGHT + 2 * armLength,
        -100,
        100,
      ),
    },
    animations: [
      {
        id: 'bow',
        name: 'a bow',
        duration: 2,
        loop: 'pingPong',
        keyframes: [
          {
            time: 0,
            coordinates: {
              shoulder: 0,
              elbow: 0,
              neck: 0,
            },
          },
          { time: 2, coordinates: reach },
        ],
      },
    ],
  };
};

/**
 * Stands below the functions that read it, which works because they run only after the module has
 * loaded. A call at the top level above this line would throw.
 */
const FOOT_HEIGHT = 24;

function makeFoot(armWidth) {
  const plate = drawCircle(45).sketchOnPlane().extrude(8);
  const post = drawRoundedRectangle(
    armWidth,
    armWidth * 2,
    3,
  )
    .sketchOnPlane()
    .extrude(FOOT_HEIGHT);
  // Fusing comes first, so that the fillet at height 8 rounds the rim of the plate and also the
  // seam around the post.
  return plate
    .fuse(post)
    .fillet(2, (edges) => edges.inPlane('XY', 8));
}

/**
 * The bar is longer than the arm by its width, so its round ends are centred on the joints: 120
 * and 14 give -7 to 127. It is half as thick as wide, and the upper arm is shifted by that to lie
 * beside the lower one.
 */
function makeArm(length, width, height) {
  const bar = drawRoundedRectangle(
    width,
    length + width,
    width / 2 - 0.1,
  )
    .translate(0, length / 2)
    .sketchOnPlane('XZ')
    .extrude(width / 2);
  return bar.translate(0, 0, height);
}

function makeShade(diameter) {
  const outside = drawCircle(diameter / 2)
    .sketchOnPlane()
    .extrude(diameter * 0.7);
  return outside
    .fillet(diameter * 0.2, (edges) =>
      edges.inPlane('XY', diameter * 0.7),
    )
    .shell(1.5, (faces) => faces.inPlane('XY', 0));
}
