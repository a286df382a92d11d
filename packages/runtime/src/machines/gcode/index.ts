// What the drivers of routers and mills know of G-code in common.

export { arcPoints } from './arc-points.ts';
export { arcExtremes, axesOfPlane, distanceOf, readArc, sweepOf, type ArcInput } from './arcs.ts';
export { bitInTheWay, raiseBit, sidewaysFrom } from './bit-in-the-way.ts';
export { decimal } from './decimal.ts';
export {
  faultOfLine,
  gcodeLineOf,
  gcodeWords,
  hasAxes,
  motionOf,
  movesAxes,
  readGcodeLine,
  type GcodeFault,
  type GcodeLine,
  type GcodeModes,
  type GcodeWord,
} from './gcode-line.ts';
export { overlookedZero, ownZero } from './overlooked-zero.ts';
export {
  isWorkOffset,
  linearAxes,
  MILLIMETRES_PER_INCH,
  origin,
  positionOf,
  tidyPosition,
  workOffsets,
  type LinearAxis,
  type Position,
  type Travel,
  type WorkOffset,
} from './positions.ts';
export { cleanGcodeLine, programLines, type NumberedLine } from './program-lines.ts';
export {
  axesOutsideTravel,
  ToolPath,
  travelRemedy,
  type Extent,
  type Extents,
  type ToolPathStart,
} from './tool-path.ts';
export { wayWithin } from './way-within.ts';
