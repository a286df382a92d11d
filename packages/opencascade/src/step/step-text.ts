export {
  type BodyLook,
  type FaceLook,
  type FrameLook,
  type PartLook,
  readBodyLooks,
} from './body-looks.ts';
export { findHiddenItems, type StepColor, StepColors } from './presentation.ts';
export {
  namesOfRepresentations,
  plainRelationsOf,
  representationItems,
  shapeDefinitionsOf,
} from './representations.ts';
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
export { type Units, UnitTable } from './units.ts';
export { usableNameOf } from './usable-names.ts';
