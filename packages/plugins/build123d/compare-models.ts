// npx node compare-models.ts FOLDER [PATH...]: builds the models of a folder, such as somebody's published ones, and tells where
// they aren't what plain Python makes of them.
import { readdirSync } from 'node:fs';
import { resolve } from 'node:path';
import { compareModels, findDifferences } from './src/fixtures/compare-models.ts';

const [given, ...named] = process.argv.slice(2);
if (given === undefined) throw new Error('Name the folder of the models.');
const folder = resolve(given);
const found = readdirSync(folder, { recursive: true, encoding: 'utf8' }).toSorted();
const paths = named.length > 0 ? named : found.filter((path) => path.endsWith('.py'));
for (const model of await compareModels(folder, paths)) {
  const differences = findDifferences(model);
  const verdict = 'error' in model.plain ? `plain Python: ${model.plain.error}` : 'the same';
  console.log(`${model.path}: ${differences.length > 0 ? differences.join('; ') : verdict}`);
}
