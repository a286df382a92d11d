// Prints what a schema of 500 fields costs to check and to prepare, and what a check of its values costs
// with and without the preparation, also when patterns are among the fields.
import { checkSchema, prepareInstanceCheck } from '../index.ts';
import { exampleDocument } from './fixtures/example-document.ts';

const FIELDS = 500;

for (const [name, field, value] of [
  ['numbers', { type: 'double', minimum: 0, maximum: 100, multipleOf: 0.5 }, 12.5],
  ['nullable references', { type: [{ $ref: '#/definitions/Size' }, 'null'] }, 5],
  ['texts with a pattern', { type: 'string', pattern: '^[a-z]+(-[a-z]+)*$' }, 'hex-head'],
  [
    'texts with a pattern that needs a guard',
    { type: 'string', pattern: '^(?:a*)*$' },
    'a'.repeat(40),
  ],
] as const) {
  const names = Array.from({ length: FIELDS }, (_, index) => `field${index}`);
  const document = exampleDocument({
    type: 'object',
    properties: Object.fromEntries(names.map((key) => [key, field])),
    definitions: { Size: { type: 'int32', minimum: 1 } },
  });
  const values = Object.fromEntries(names.map((key) => [key, value]));
  const check = prepareInstanceCheck(document);
  console.log(`${FIELDS} ${name}`);
  report('check of the schema', 50, () => checkSchema(document));
  report('preparation and one check', 50, () => prepareInstanceCheck(document)(values));
  report('check with the preparation', 1000, () => check(values));
}

function report(what: string, rounds: number, run: () => unknown): void {
  for (let round = 0; round < rounds / 10; round += 1) run(); // lets the engine settle
  const start = performance.now();
  for (let round = 0; round < rounds; round += 1) run();
  const milliseconds = (performance.now() - start) / rounds;
  console.log(`  ${what.padEnd(28)} ${milliseconds.toFixed(3)} ms`);
}
