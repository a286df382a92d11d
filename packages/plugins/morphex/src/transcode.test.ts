import { readFileSync } from 'node:fs';
import { createExportFile } from '@zorlen/runtime/kernel-services';
import { gzipSync } from 'fflate';
import { expect, test } from 'vitest';
import type { MorphexConverter } from './converter/converter.ts';
import { digests } from './converter/digests.ts';
import { startEngineHost } from './fixtures/engine-host.ts';
import { prepareMorphex } from './prepare.ts';
import { transcodeShapes } from './transcode.ts';

const services = { signal: new AbortController().signal };
const plate = new Uint8Array(
  readFileSync(new URL('../../brep/src/fixtures/plate.brep', import.meta.url)),
);
const request = (name: string, bytes = plate) => ({
  from: 'brep',
  to: 'step',
  files: [createExportFile('brep', name, bytes)],
});

test('a BREP file becomes a STEP file by an engine from its host', async () => {
  const engine = readFileSync(new URL(import.meta.resolve('replicad-opencascadejs/wasm')));
  const path = `/blobs/sha256/${digests['opencascade']!.gzip.sha256}`;
  const host = await startEngineHost({ [path]: gzipSync(engine, { mtime: 0 }) });
  const context = prepareMorphex({ QIV_MORPHEX_ENGINES: host, QIV_MORPHEX_LAYOUT: 'digest' });
  const converted = await transcodeShapes(request('a.plate.brep'), services, context);
  expect(converted).toMatchObject({
    success: true,
    data: [{ name: 'a.plate.step', mimeType: 'model/step' }],
    issues: [],
  });
  const [file] = converted.success ? converted.data : [];
  expect(new TextDecoder().decode(file!.bytes)).toMatch(/^ISO-10303-21;[^]*CYLINDRICAL_SURFACE/);

  const damaged = await transcodeShapes(
    request('bad.brep', plate.subarray(0, 99)),
    services,
    context,
  );
  expect(damaged).toMatchObject({
    success: false,
    issues: [
      { message: 'The file is damaged, or no BREP file.', code: 'TRANSCODER_EXECUTION_FAILED' },
    ],
  });
});

test('without engines each conversion tells what to set up', async () => {
  for (const [environment, message] of [
    [{}, 'QIV_MORPHEX_ENGINES'],
    [{ QIV_MORPHEX_ENGINES: 'http://host/engines' }, 'must be an http(s) directory URL'],
  ] as const) {
    const answer = await transcodeShapes(request('a.brep'), services, prepareMorphex(environment));
    expect(answer).toMatchObject({
      success: false,
      issues: [{ message: expect.stringContaining(message), code: 'KERNEL_NOT_PREPARED' }],
    });
  }
  const nobody = prepareMorphex({ QIV_MORPHEX_ENGINES: 'http://127.0.0.1:1/' });
  expect(await transcodeShapes(request('a.brep'), services, nobody)).toMatchObject({
    issues: [{ code: 'KERNEL_BINDING_FAILED', details: { engineFailure: 'unreachable' } }],
  });
});

test('files are named after the first one, and losses are warnings', async () => {
  const morphex: MorphexConverter = {
    convert: async ({ bytes }, { to, strict }) => ({
      files: [{ bytes }],
      losses: [`its ${to} colours`, `${strict}`],
    }),
  };
  for (const [name, expected] of [
    ['part.brep', 'part.step'],
    ['a.b.c', 'a.b.step'],
    ['part', 'part.step'],
    ['part.', 'part..step'],
  ] as const) {
    const { files, ...others } = request(name);
    const twoFiles = { ...others, files: [...files, ...files], options: { strict: true } };
    expect(await transcodeShapes(twoFiles, services, { morphex })).toMatchObject({
      data: [{ name: expected }],
      issues: [
        { message: 'STEP files have no room for its step colours.', severity: 'warning' },
        { message: 'STEP files have no room for true.' },
      ],
    });
  }
  expect(await transcodeShapes({ ...request(''), files: [] }, services, { morphex })).toMatchObject(
    {
      issues: [{ message: 'No input files provided for transcoding', code: 'RUNTIME' }],
    },
  );
});
