export { ParameterAdmissionError } from './admission-error.ts';
export { resolveParameterBinding, resolveParameterBindingPointer } from './binding-lookup.ts';
export { admitParameterDeclaration } from './declaration.ts';
export { rootResource } from './dialect.ts';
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
export { compileParameterManifest, type ManifestInput } from './manifest.ts';
export {
  parameterFields,
  typesOf,
  type ParameterField,
  type SchemaPlace,
} from './parameter-fields.ts';
export { isNumericType } from './semantic-binding.ts';
export { admitParameterValues } from './parameter-values.ts';
export { resolveParameterInputValues } from './values/input-values.ts';
