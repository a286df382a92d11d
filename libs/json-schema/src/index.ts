export { getCommonTypeFromArrayOfTypes, jsonSchemaFromJson } from './json-schema-from-json.ts';
export { typesOf } from './structure/definitions.ts';
export type { StructureFinding } from './structure/findings.ts';
export { expandImports, type ExpandedSchema, type SchemaResources } from './structure/imports.ts';
export { prepareInstanceCheck, type InstanceCheck } from './structure/instance/instance-check.ts';
export { roleOfMember, type SchemaRole } from './structure/keywords.ts';
export { checkSchema } from './structure/schema/schema-check.ts';
export { numericTypes } from './structure/types.ts';
