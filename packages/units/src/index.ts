export { align, type Alignment } from './alignment.ts';
export { cadLengthUnits, type CadLengthUnit } from './cad-length-units.ts';
export { validateUnit } from './carried-units.ts';
export { convert, type ConversionRequest } from './conversion.ts';
export {
  formatStoredQuantity,
  parseInput,
  type ParsedInput,
  type QuantityInput,
} from './input-text.ts';
export { derivedKind, getKindRule, knownCompatibleKind, quantityKinds } from './kinds.ts';
export { checkOperation, type Calculation, type Comparison } from './operations.ts';
export { derived, scalar, withValue, type Scalar } from './outcomes.ts';
export {
  createQuantity,
  quantityReferences,
  validateQuantity,
  type QuantityRequest,
} from './quantity.ts';
export { toldUnit, unitInName, unitSpelled, type ToldUnit } from './told-unit.ts';
export { admitUnit, unitProfile } from './units.ts';
