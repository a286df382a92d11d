/*
 * What others read drawings with who make something else of them than this library's curves. It loads no kernel.
 */
export { colorWithNumber } from './colors.ts';
export { _decode as decodeDrawing } from './decode.ts';
export {
  _Entity as Entity,
  _blocks as blocksIn,
  _entities as entitiesIn,
  _pairs as pairsIn,
  _unescapedName as unescapedName,
  type Block,
} from './structure.ts';
export { _curvesOf as curvesOf, type BareCurve } from './entity-curves.ts';
export { _deBoor as pointOnSpline, pointOfConic as pointOnConic } from './curve-record.ts';
export { _gridOf as gridOf, _insertMatrices as insertMatrices } from './insert-matrices.ts';
export type { CurveThrough } from './spline-curves.ts';
export { mapPoint } from '../../values/matrices.ts';
