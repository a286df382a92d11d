// Prints how long a kernel host takes until it has built a project's first model, how soon it follows a file that
// was saved on the disk, and how that changes with the project's size, with that of the model, and when 20 documents of
// several hosts read through one services host.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { RuntimeClient, RuntimeDocument } from '@zorlen/runtime/client';
import { openProjectHosts } from './fixtures/project-hosts.ts';

const model = `
  const { cuboid } = require('@jscad/modeling').primitives;
  const size = require('./size.js');
  module.exports = { main: () => cuboid({ size }) };`;
const many = Array.from({ length: 10_000 }, (_, index) => [
  `parts/${index % 100}/${index}.txt`,
  String(index),
]);

const partsOfEach = 8;
const partsFrom = (first: number) =>
  Array.from({ length: partsOfEach }, (_, index) => first + index)
    .filter((part) => part < 500)
    .map((part) => `require('./${part}.js');`)
    .join('\n');
const parts = Array.from({ length: 500 }, (_, part) => [
  `${part}.js`,
  `${partsFrom((part + 1) * partsOfEach)}\nmodule.exports = { name: 'part ${part}' };`,
]);

for (const [what, others] of [
  ['a small project', []],
  ['a project of 10,000 files', many],
  ['a model of 500 files', [...parts, ['box.js', `${partsFrom(0)}\n${model}`]]],
] as const) {
  const { project, hosts, connect, close } = openProjectHosts({
    'size.js': sizeOf(1),
    'box.js': model,
    ...(Object.fromEntries(others) as Record<string, string>),
  });
  const save = (width: number) => writeFileSync(join(project, 'size.js'), sizeOf(width));
  await build(connect().client); // so that the services host runs

  const start = performance.now();
  const { client } = connect();
  const document = await build(client);
  print(`${what}: a new host builds the first model`, performance.now() - start);
  await wait(1000);
  print(`${what}: one document follows a saved file`, await timeToFollow([document], save));

  const clients = [client, connect().client, connect().client, connect().client];
  const documents = await Promise.all(
    Array.from({ length: 20 }, (_, index) => build(clients[index % clients.length]!)),
  );
  await wait(1000);
  print(`${what}: 20 documents follow it`, await timeToFollow(documents, save));
  await hosts.end();
  await close();
}

async function build(client: RuntimeClient): Promise<RuntimeDocument> {
  const document = client.open({ source: { path: 'box.js' } });
  const outcome = await document.evaluation();
  if (outcome.superseded || !outcome.evaluation.success) throw new Error('The box was not built.');
  return document;
}

/** Measures from a save on the disk until each document is built anew, and returns the median of some runs. */
async function timeToFollow(
  documents: readonly RuntimeDocument[],
  save: (width: number) => void,
): Promise<number> {
  const times: number[] = [];
  for (let round = 2; round < 9; round += 1) {
    const built = documents.map((document) => {
      const { promise, resolve } = Promise.withResolvers<void>();
      let builds = 0;
      const stopListening = document.on('evaluated', () => {
        if (++builds === 2) resolve(); // the first one was there already
      });
      return promise.finally(stopListening);
    });
    const start = performance.now();
    save(round);
    await Promise.all(built);
    times.push(performance.now() - start);
    await wait(200);
  }
  return times.toSorted((a, b) => a - b)[times.length >> 1]!;
}

function sizeOf(width: number): string {
  return `module.exports = [${width}, 2, 3];`;
}

function print(what: string, milliseconds: number): void {
  console.log(what.padEnd(68), `${milliseconds.toFixed(0).padStart(5)} ms`);
}
