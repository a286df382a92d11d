// Runs the benchmarks one after the other, each in a process of its own:
//   npm run bench                 all of them
//   npm run bench -- rpc runtime  those whose file or folder has one of these names
import { spawnSync } from 'node:child_process';
import { globSync } from 'node:fs';
import { sep } from 'node:path';

const wanted = process.argv.slice(2);
const files = globSync('{libs,packages,src}/**/*.bench.ts', { exclude: ['**/node_modules/**'] })
  .filter((file) => wanted.length === 0 || wanted.some((name) => namesOf(file).includes(name)))
  .toSorted();

if (files.length === 0) {
  console.error(`No benchmark is called ${wanted.join(' or ')}.`);
  process.exit(1);
}
const failed = files.filter((file) => {
  console.log(`\n# ${file}`);
  return spawnSync(process.execPath, ['--expose-gc', file], { stdio: 'inherit' }).status !== 0;
});
if (failed.length > 0) {
  console.error(`\nFailed: ${failed.join(', ')}`);
  process.exit(1);
}

function namesOf(file: string): string[] {
  return file.replace(/\.bench\.ts$/, '').split(sep);
}
