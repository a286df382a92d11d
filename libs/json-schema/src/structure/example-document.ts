/** A sound document for tests, with `members` added to it or in place of its own. */
export function exampleDocument(members: Record<string, unknown> = {}): Record<string, unknown> {
  return {
    $schema: 'https://json-structure.org/meta/extended/v0/#',
    $id: 'urn:example:bracket',
    $uses: ['JSONSchemaUnits'],
    name: 'Bracket',
    ...members,
  };
}

/** A document whose values are records with a `value` of the given schema. */
export function documentWithValue(
  schema: unknown,
  definitions: Record<string, unknown> = {},
): Record<string, unknown> {
  return exampleDocument({ type: 'object', properties: { value: schema }, definitions });
}
