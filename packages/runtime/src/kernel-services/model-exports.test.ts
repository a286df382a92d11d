/*
 * Runs each way of writing a model's exports through `nameExports` and expects the same flat
 * record of names.
 */
import { expect, test } from 'vitest';
import { nameExports, type ModelExports } from './model-exports.ts';

const main = () => 'shapes';
/**
 * Marks the loser of a clash: a named export wins over a member of the default record with the
 * same name.
 */
const other = () => 'nothing';

test.for<[source: string, exports: ModelExports, named: ModelExports]>([
  ['export const main = …', { main }, { main }],
  ['export default function', { default: main }, { default: main }],
  ['export default { main }', { default: { main } }, { main }],
  ['module.exports = { main() {…}, size: 2 }', { default: { main, size: 2 } }, { main, size: 2 }],
  [
    'module.exports = { main }; export const size',
    { default: { main }, size: 2 },
    { main, size: 2 },
  ],
  ['exports.default = …', { default: { default: main } }, { default: main }],
  [
    'export default { main: other }; export const main',
    { default: { main: other }, main },
    { main },
  ],
  ['export default 5; export const main = …', { default: 5, main }, { default: 5, main }],
])('a model has the same exports in every form: %s', ([, exports, named]) => {
  expect(nameExports(exports)).toEqual(named);
  // The record is cached by the exports object. `executeModel` relies on this, as it remembers
  // used modules by the identity of that record.
  expect(nameExports(exports)).toBe(nameExports(exports));
});
