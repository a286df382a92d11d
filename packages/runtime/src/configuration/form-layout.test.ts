/*
 * Tests how a form layout is held against a JSON Schema: which widgets and options fit which
 * property, and where the properties are looked for. Misfits throw with a code and a place, while
 * an unknown icon is only reported.
 */
import type { JsonObject } from '@zorlen/core';
import { expect, test } from 'vitest';
import { checkLayout } from './form-layout.ts';

/**
 * Properties are spread over the places where a schema can declare them. `mode` occurs only in a
 * condition, and `size` is a number in one branch and a string in another, so no single type fits
 * it.
 */
const schema: JsonObject = {
  type: 'object',
  properties: {
    name: { type: 'string' },
    speed: { $ref: '#/definitions/Speed' },
    free: {},
    steps: { type: 'array', items: { type: 'object', properties: { feed: { type: 'integer' } } } },
  },
  if: { properties: { mode: { type: 'string' } } },
  // oxlint-disable-next-line unicorn/no-thenable
  then: { properties: { size: { type: 'number' } } },
  dependencies: { name: { properties: { size: { type: 'string' } } } },
  definitions: { Speed: { type: ['number', 'null'] } },
};
/**
 * Without a widget the key is left out altogether, which is how `rows` comes to be refused on a
 * plain text field.
 */
const options = (members: JsonObject, widget?: string): JsonObject => ({
  'ui:options': members,
  ...(widget !== undefined && { 'ui:widget': widget }),
});

// A case without a message has to pass. The pairs mark the borders: 100 rows are accepted and 101
// are not.
test.for<[layout: JsonObject, message?: string]>([
  [{ speed: { 'ui:widget': 'slider' }, free: { 'ui:widget': 'toggle' }, mode: {} }],
  [{ steps: { items: { feed: { 'ui:widget': 'slider' } } } }],
  [{ name: options({ rows: 100, help: 'x', importance: 'primary' }, 'textarea') }],
  [{ steps: { items: options({ presentation: 'inline' }) } }],
  [{ name: { 'ui:widget': 'slider' } }, 'INCOMPATIBLE_UI_WIDGET at /name'],
  [{ steps: { 'ui:widget': 'select' } }, 'INCOMPATIBLE_UI_WIDGET at /steps'],
  [{ name: options({ rows: 101 }, 'textarea') }, 'INVALID_UI_ROWS at /name'],
  [{ name: options({ rows: 3 }) }, 'INVALID_UI_ROWS at /name'],
  [{ name: options({ help: 3 }) }, 'INVALID_UI_OPTION at /name'],
  [{ name: options({ importance: 'high' }) }, 'INVALID_UI_IMPORTANCE at /name'],
  [{ name: options({ presentation: 'inline' }) }, 'INVALID_UI_PRESENTATION at /name'],
  [{ size: {} }, 'INCOMPATIBLE_UI_SCHEMAS at /size'],
  [{ nome: {} }, 'UNKNOWN_UI_PROPERTY at /nome'],
])('the layout %j: %s', ([rjsf, message]) => {
  const check = () => checkLayout({ version: 1, rjsf }, schema);
  if (message === undefined) expect(check()).toEqual([]);
  else expect(check).toThrow(message);
});

test('only reports an icon that it does not know', () => {
  const layout = { speed: options({ icon: 'speed' }), name: options({ icon: 'unicorn' }) };
  expect(checkLayout({ version: 1, rjsf: layout }, schema)).toEqual([
    { code: 'UNSUPPORTED_UI_ICON', pointer: '/name/ui:options/icon', id: 'unicorn' },
  ]);
});

test('ends at 2048 schemas', () => {
  // The root and its 2048 branches make 2049 schemas. The layout is empty, so the schema alone
  // reaches the limit.
  const anyOf = Array.from({ length: 2048 }, () => ({ type: 'string' }));
  expect(() => checkLayout({ version: 1 }, { anyOf })).toThrow('UI_SCHEMA_LIMIT');
});
