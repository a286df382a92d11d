// Run by `compare-with-openscad.ts`: prints the measures of a model as OpenSCAD renders it, and what it echoes.
import { globSync, readFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { loadOpenScad } from './openscad.ts';

const [model = '', folder = ''] = process.argv.slice(2);
const beside = globSync('{,*/}*.*', { cwd: dirname(model) }); // libraries have folders of their own there
const render = await loadOpenScad(folder);
const files = new Map(beside.map((path) => [path, readFileSync(join(dirname(model), path))]));
console.log(JSON.stringify(await render(basename(model), files)));
