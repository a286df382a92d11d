/*
 * Holds the provider schemas to what the strictest providers accept. The first two tests go
 * through the real tools, so a new tool whose input can't be simplified fails here. The last one
 * gives hand-made tuples to `normalizeTupleItems`, which changes its argument in place.
 */
import { expect, test } from 'vitest';
import { getProviderFacingToolInputSchemas, normalizeTupleItems } from './provider-schemas.ts';

test('offers the tools that the choice and the model allow, with JSON Schemas', () => {
  const all = getProviderFacingToolInputSchemas();
  expect(all.map(({ toolName }) => toolName)).toContain('edit_file');
  expect(all[0]).toMatchObject({
    toolName: 'read_file',
    toolPartType: 'tool-read_file',
    schema: { type: 'object', required: ['targetFile'] },
  });
  const names = (options: object) =>
    getProviderFacingToolInputSchemas(options).map(({ toolName }) => toolName);
  // The registry decides the order, not the choice, so the beginning of a prompt stays the same.
  expect(names({ toolChoice: ['grep', 'read_file'] })).toEqual(['read_file', 'grep']);
  expect(names({ modelSupport: (name: string) => name === 'grep' })).toEqual(['grep']);
  // A choice that isn't a list filters nothing.
  expect(names({ toolChoice: 'auto' })).toHaveLength(all.length);
});

test('schemas hold nothing that providers stumble over', () => {
  const tools = getProviderFacingToolInputSchemas({ testingEnabled: true });
  const text = JSON.stringify(tools.map(({ schema }) => schema));
  for (const keyword of ['oneOf', 'readOnly', '$ref', 'propertyNames', 'prefixItems', 'const']) {
    expect(text).not.toContain(`"${keyword}":`);
  }
  // The quote after "pattern": matters: it finds the keyword, whose value is a string, and passes
  // over a property of that name, whose value is a schema.
  expect(text).not.toMatch(/"pattern":"|"type":\[|"maxLength":\d{4}(?<!1000)/);
  expect(text).toMatch(/"value":\{"anyOf":\[\{"description":"[^"]*","type":"string"\}/);
  expect(text).not.toMatch(/"description":"[^"]*","anyOf"/);
});

test('tuples become lists of one kind of item, or are refused', () => {
  const number = { type: 'number' };
  const schema = { anyOf: [{ items: [number, number, number], additionalItems: false }] };
  normalizeTupleItems(schema);
  expect(schema).toEqual({ anyOf: [{ items: number, minItems: 3, maxItems: 3 }] });
  // Refused in turn: items of different kinds, no items at all, and further items after the listed
  // ones.
  for (const tuple of [
    { items: [number, { type: 'string' }] },
    { items: [] },
    { items: [number], additionalItems: number },
  ]) {
    expect(() => normalizeTupleItems({ tuple })).toThrow(
      'Provider tool schema has a tuple that cannot use one items schema',
    );
  }
});
