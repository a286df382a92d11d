export { findColors, findHiddenItems, type StepColor } from './presentation.ts';
export {
  decodeStep,
  Enum,
  integerOf,
  itemAt,
  itemsOf,
  parseStep,
  realOf,
  Ref,
  type StepText,
  Typed,
  type Value,
} from './structure.ts';
