/*
 * Checks how single parameters become schema properties, and how `parseCustomizer` nests them in
 * groups. The table calls `customizerProperty` directly; the last test passes JSON text through
 * the whole parser.
 */
import { expect, test } from 'vitest';
import { customizerProperty, parseCustomizer, type CustomizerParameter } from './customizer.ts';

/**
 * The label differs from the value, so a title in the results shows whether it came from the label
 * or from the value itself.
 */
const choice = (value: number | string) => ({ value, label: `<${value}>` });

// A lone option of 10 is an upper limit beside the value 4, but a real choice beside the value 10.
// The vector has no `length`, so its two elements set the count.
test.for<[parameter: Partial<CustomizerParameter>, property: object]>([
  [
    { value: 4, control: { kind: 'dropdown', options: [choice(10)] } },
    { type: 'number', minimum: 0, maximum: 10 },
  ],
  [
    { value: 10, control: { kind: 'dropdown', options: [choice(10)] } },
    { type: 'number', oneOf: [{ const: 10, title: '<10>' }] },
  ],
  [
    { type: 'string', value: 'a', control: { kind: 'dropdown', options: [choice('a')] } },
    { type: 'string', oneOf: [{ const: 'a', title: '<a>' }] },
  ],
  [
    { type: 'vector', value: [1, 2], control: { kind: 'vector' } },
    { type: 'array', items: { type: 'number' }, minItems: 2, maxItems: 2 },
  ],
  [{ type: 'bool', value: true }, { type: 'boolean' }],
  [
    { type: 'string', value: 'a', control: { kind: 'text', maxLength: 5 } },
    { type: 'string', maxLength: 5 },
  ],
  [
    { description: 'Wide', control: { kind: 'slider', min: 1, max: 9, step: 0.5 } },
    { description: 'Wide', type: 'number', minimum: 1, maximum: 9, multipleOf: 0.5 },
  ],
  // What the source sets counts more than the limits in its comments.
  [
    { value: 30, control: { kind: 'slider', min: 1, max: 20 } },
    { type: 'number', minimum: 1, maximum: 30 },
  ],
  [
    { value: -4, control: { kind: 'dropdown', options: [choice(10)] } },
    { type: 'number', minimum: -4, maximum: 10 },
  ],
  [
    { value: 3, control: { kind: 'dropdown', options: [choice(1), choice(2)] } },
    {
      type: 'number',
      oneOf: [
        { const: 1, title: '<1>' },
        { const: 2, title: '<2>' },
        { const: 3, title: '3' },
      ],
    },
  ],
  [
    { type: 'string', value: 'abc', control: { kind: 'text', maxLength: 2 } },
    { type: 'string', maxLength: 3 },
  ],
])('%j becomes a property of a schema', ([parameter, property]) => {
  // Each row states just what differs from this plain number. Title and default are split off and
  // checked apart, so that the rows list the rest of the property alone; 3 is the default where a
  // row sets no value.
  const whole = { name: 'a', type: 'number', value: 3, control: { kind: 'number' } } as const;
  const { title, default: initial, ...rest } = customizerProperty({ ...whole, ...parameter });
  expect([title, initial, rest]).toEqual(['a', parameter.value ?? 3, property]);
});

// "Lid" is first a number with the value 1. When `gap` names it as its group, both the property
// and the default have to be replaced, or the defaults would no longer fit the schema.
test('a group takes the place of a parameter that has its name', () => {
  const params = [
    { name: 'Lid', type: 'number', value: 1, control: { kind: 'number' } },
    { name: 'gap', type: 'number', value: 2, group: 'Lid', control: { kind: 'number' } },
  ];
  const parsed = parseCustomizer('', () => JSON.stringify({ params }));
  expect(parsed.defaultParameters).toEqual({ Lid: { gap: 2 } });
  expect(parsed.jsonSchema).toMatchObject({
    properties: { Lid: { type: 'object', title: 'Lid', properties: { gap: { default: 2 } } } },
  });
  // A parameter without its fields is refused, and the message tells which one is lacking.
  expect(() => parseCustomizer('', () => '{"params": [{}]}')).toThrow('name');
});
