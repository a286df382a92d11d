import { CodedError } from '@zorlen/core';
import { z } from 'zod';

/** What a render or an export may carry besides the bare geometry. */
export const runtimeContentProperties = ['includeEdges', 'includeTopology'] as const;

export type RuntimeContentKey = (typeof runtimeContentProperties)[number];

/** The keys that a view, an export or a transcoder's edge can carry: at least one, each once. */
export type RuntimeContentDeclaration = readonly RuntimeContentKey[];

export const runtimeContentSchema = z.object({
  includeEdges: z.boolean().optional(),
  includeTopology: z.boolean().optional(),
});

/** What a caller asks for; an absent key takes the operation's default. */
export type RuntimeContentRequest = z.infer<typeof runtimeContentSchema>;

/** Exactly the keys that the route supports. */
export type RuntimeContent = Readonly<Partial<Record<RuntimeContentKey, boolean>>>;

export type ContentOperation = 'render' | 'export';

export class RuntimeContentUnsupportedError extends CodedError {
  readonly property: string;
  readonly supported: RuntimeContentDeclaration;

  constructor(property: string, supported: RuntimeContentDeclaration) {
    const alternatives =
      supported.length === 0 ? '.' : `; supported properties: ${supported.join(', ')}.`;
    super(
      'RUNTIME_CONTENT_UNSUPPORTED',
      `Content property "${property}" is not supported by this route${alternatives}`,
    );
    this.property = property;
    this.supported = supported;
  }
}

/** Completes a request for a route. An unsupported key is refused even when it asks for nothing. */
export function normalizeRuntimeContent(
  operation: ContentOperation,
  supported: RuntimeContentDeclaration,
  request: Readonly<Record<string, unknown>> = {},
): RuntimeContent {
  // This comes first, so that a key that nobody knows is refused by its name as well.
  const refused = Object.keys(request).find(
    (key) => request[key] !== undefined && !supported.some((known) => known === key),
  );
  if (refused !== undefined) throw new RuntimeContentUnsupportedError(refused, supported);
  const parsed = runtimeContentSchema.safeParse(request);
  if (!parsed.success) {
    const [property] = parsed.error.issues[0]!.path;
    throw new TypeError(`Content property "${String(property)}" must be true or false.`);
  }
  return Object.fromEntries(
    supported.map((key) => [key, parsed.data[key] ?? contentDefault(operation)]),
  );
}

/** Views are for looking and picking. Exports go to other programs, which know neither overlay. */
export function contentDefault(operation: ContentOperation): boolean {
  return operation === 'render';
}

/** Refuses the first faulty declaration of a plug-in; absent ones declare nothing. */
export function validateRuntimeContentDeclarations(
  pluginId: string,
  declarations: readonly (readonly [path: string, declaration: unknown])[],
): void {
  for (const [path, declaration] of declarations) {
    const fault = declaration === undefined ? undefined : declarationFault(declaration);
    if (fault !== undefined) {
      throw new TypeError(`Plugin "${pluginId}" content declaration "${path}" ${fault}.`);
    }
  }
}

function declarationFault(declaration: unknown): string | undefined {
  if (!Array.isArray(declaration)) return 'must be an array';
  if (declaration.length === 0) return 'must not be empty';
  const known: readonly unknown[] = runtimeContentProperties;
  for (const [index, key] of (declaration as unknown[]).entries()) {
    if (!known.includes(key)) return `contains unknown key ${String(key)}`;
    if (declaration.indexOf(key) !== index) return `contains duplicate key "${String(key)}"`;
  }
  return undefined;
}
