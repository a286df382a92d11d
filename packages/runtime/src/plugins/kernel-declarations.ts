import type { z } from 'zod';

const declarationKeys = {
  view: ['title', 'mimeType', 'optionsSchema', 'content', 'instances'],
  export: ['title', 'mimeType', 'extension', 'optionsSchema', 'content'],
};

/** Refuses the first fault in what a kernel states of a view or an export. */
export function assertDeclaration(
  kernelId: string,
  { kind, id }: { readonly kind: 'view' | 'export'; readonly id: string },
  declaration: Readonly<Record<string, unknown>>,
): void {
  const refuse = (fault: string): never => {
    throw new TypeError(`Kernel "${kernelId}" ${kind} "${id}" ${fault}.`);
  };
  const { title, mimeType, extension, optionsSchema, instances } = declaration;

  const unknownKey = Object.keys(declaration).find((key) => !declarationKeys[kind].includes(key));
  if (unknownKey !== undefined) refuse(`has unknown key "${unknownKey}"`);
  if (id === '' || !isNonEmptyText(title) || !isNonEmptyText(mimeType)) {
    refuse('requires a nonempty id, title and mimeType');
  }
  if (kind === 'export' && !isNonEmptyText(extension)) refuse('requires an extension');
  if (optionsSchema !== undefined && !isSchema(optionsSchema)) {
    refuse('optionsSchema must be a Zod schema');
  }
  if ('instances' in declaration && instances !== true) {
    refuse('instances must be true when declared');
  }
}

function isNonEmptyText(value: unknown): boolean {
  return typeof value === 'string' && value !== '';
}

/** Recognises a schema by its inner record, so that one from another copy of the library counts too. */
function isSchema(value: unknown): value is z.core.$ZodType {
  return typeof value === 'object' && value !== null && '_zod' in value;
}

/** The option keys that a schema takes as input, in their order, or nothing when it takes any key. */
export function inputOptionKeys(schema: z.core.$ZodType): string[] | undefined {
  const def = definitionOf(schema);
  switch (def.type) {
    case 'pipe':
      return inputOptionKeys(def.in);
    case 'optional':
    case 'nullable':
    case 'default':
    case 'prefault':
      return inputOptionKeys(def.innerType);
    case 'union':
      return keysOfAll(def.options);
    case 'intersection':
      return keysOfAll([def.left, def.right]);
    case 'record':
      return namedKeys(def.keyType);
    case 'object':
      return isClosed(def.catchall) ? Object.keys(def.shape) : undefined;
    default:
      return undefined;
  }
}

function keysOfAll(schemas: readonly z.core.$ZodType[]): string[] | undefined {
  const keys = schemas.map(inputOptionKeys);
  return keys.every((some) => some !== undefined) ? keys.flat() : undefined;
}

function namedKeys(keyType: z.core.$ZodType): string[] | undefined {
  const def = definitionOf(keyType);
  if (def.type === 'enum') return Object.values(def.entries).map(String);
  if (def.type === 'literal') return def.values.map(String);
  return undefined;
}

function isClosed(catchall: z.core.$ZodType | undefined): boolean {
  return catchall === undefined || definitionOf(catchall).type === 'never';
}

/** What the schema library keeps of how a schema was declared. */
export function definitionOf(schema: z.core.$ZodType): z.core.$ZodTypes['_zod']['def'] {
  return (schema as unknown as { def: z.core.$ZodTypes['_zod']['def'] }).def;
}
