// What schema libraries offer under one name, so that an author may choose among them: https://standardschema.dev

export interface StandardSchema<Output = unknown> {
  readonly '~standard': {
    readonly validate: (value: unknown) => StandardResult<Output> | Promise<StandardResult<Output>>;
  };
}

export type StandardResult<Output> =
  | { readonly value: Output; readonly issues?: undefined }
  | { readonly issues: readonly StandardIssue[] };

export interface StandardIssue {
  readonly message: string;
  readonly path?: readonly (PropertyKey | { readonly key: PropertyKey })[] | undefined;
}

/** A schema that can write itself as JSON Schema: as callers fill it in, and as it comes out. */
export interface StandardJsonSchema {
  readonly '~standard': {
    readonly jsonSchema: {
      readonly input: (options: { readonly target: string }) => unknown;
      readonly output: (options: { readonly target: string }) => unknown;
    };
  };
}

export function offersJsonSchema(schema: unknown): schema is StandardJsonSchema {
  const { jsonSchema } = (schema as Partial<StandardJsonSchema> | null)?.['~standard'] ?? {};
  return typeof jsonSchema?.input === 'function' && typeof jsonSchema.output === 'function';
}
