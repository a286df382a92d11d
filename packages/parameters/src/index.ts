export {
  closeParameterActor,
  createParameterSetActor,
  type ParameterSetActor,
} from './actor/parameter-set-actor.ts';
export type { ParameterOutcome, ParameterSetReport } from './actor/context.ts';
export type { ParameterCommand } from './actor/machine.ts';
export type { ParameterFiles } from './actor/record-file.ts';
export { ParameterAdmissionError } from './admission-error.ts';
export { resolveParameterBinding } from './binding-lookup.ts';
export type { ManifestResolver } from './changes/commit.ts';
export { planParameterRecord } from './changes/record-planner.ts';
export {
  validOperation,
  type FieldEdit,
  type ParameterBase,
  type ParameterOperation,
  type ParameterRequest,
} from './changes/request.ts';
export type { ParameterSnapshot, ParameterTarget } from './changes/snapshot.ts';
export { admitParameterDeclaration } from './declaration.ts';
export {
  projectJsonSchemaToParameterDeclaration,
  type AuthoredParameters,
} from './json-schema/declaration-projection.ts';
export { resolveLocalSchema } from './json-schema/references.ts';
export {
  admitParameterManifest,
  isParameterManifestShape,
  type ManifestExpectation,
} from './manifest-admission.ts';
export { manifestOf, type ModelDescription } from './manifest-of.ts';
export { compileParameterManifest, type ManifestInput } from './manifest.ts';
export { admitFieldValues, admitParameterValues } from './parameter-values.ts';
export { findFormerPath } from './record/former-path.ts';
export { defaultParameterRecord } from './record/record-schema.ts';
export {
  parameterEntryPath,
  parameterRecordsFolder,
  requireParameterRecord,
  serializeParameterRecord,
} from './record/record.ts';
export {
  projectParameterValues,
  unusedParameterValues,
  type ParameterRow,
} from './rows/agent-rows.ts';
export { declaredSymbol } from './rows/declared-symbol.ts';
export { remarkOn, tellUnitsOfSource } from './told-units/units-of-source.ts';
export { ruleOutUnit, unitWordsOf, type UnitWords } from './told-units/unit-of-field.ts';
export { resolveEffectiveParameterBinding } from './values/effective-binding.ts';
export { projectParameterField, type ParameterFieldProjection } from './values/field-projection.ts';
export { resolveParameterInputValues, valuesInModelUnits } from './values/input-values.ts';
export {
  sortRequestedValues,
  unknownParameterError,
  withValuesAt,
  type RequestedValues,
} from './values/requested-values.ts';
export {
  fittingValues,
  savedParameterValues,
  shownParameterValues,
  withoutMisfits,
  type SavedValues,
} from './values/saved-values.ts';
