// Run by `compare-with-openscad.ts`: prints the measures of a model and what it echoes.
import { globSync, readFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { OpenScadEngine } from '../src/index.ts';
import { measureWithEngine } from './measure-with-engine.ts';

const [model = ''] = process.argv.slice(2);
const folder = dirname(model);
// Libraries have folders of their own there.
const beside = globSync('{,*/}*.*', { cwd: folder });
const sources = beside.filter((path) => path.endsWith('.scad'));
const others = beside.filter((path) => !path.endsWith('.scad'));
const { told, ...measures } = await measureWithEngine(
  new OpenScadEngine(),
  readFileSync(model, 'utf8'),
  {
    entryPath: basename(model),
    files: new Map(sources.map((path) => [path, readFileSync(join(folder, path), 'utf8')])),
    binaryFiles: new Map(others.map((path) => [path, readFileSync(join(folder, path))])),
  },
);
for (const message of told) console.log(message);
console.log(JSON.stringify(measures));
