import { readFileSync } from 'node:fs';
import { createExportFile } from '@zorlen/runtime/kernel-services';
import { gzipSync } from 'fflate';
import { expect, test } from 'vitest';
import type { MorphexConverter } from './converter/converter.ts';
import { digests } from './converter/digests.ts';
import { startEngineHost } from './fixtures/engine-host.ts';
import { readSolidVolumes } from './fixtures/solid-volumes.ts';
import { prepareMorphex } from './prepare.ts';
import { transcodeShapes } from './transcode.ts';

const services = { signal: new AbortController().signal };
const readFixture = (path: string) => new Uint8Array(readFileSync(new URL(path, import.meta.url)));
const plate = readFixture('../../brep/src/fixtures/plate.brep');
/**
 * Without further arguments this asks for the plate as STEP.
 */
const request = (name: string, bytes = plate, [from, to] = ['brep', 'step']) => ({
  from,
  to,
  files: [createExportFile(from, name, bytes)],
});

const ballOf = (radius: number) => (4 / 3) * Math.PI * radius ** 3;
// IGES files have faces only: of a box around a hollow ball, and of a smaller ball in there that lacks an eighth.
const boxAndBall = [30 ** 3 - ballOf(10), (ballOf(5) * 7) / 8];
const lostNames = ['The BREP file lacks the names of its parts.'];

test.for<[from: string, to: string, path: string, volumes: number[], losses: string[]]>([
  ['iges', 'step', 'fixtures/ball-in-box.igs', boxAndBall, []],
  ['iges', 'brep', 'fixtures/ball-in-box.igs', boxAndBall, []],
  ['step', 'brep', '../../brep/src/fixtures/parts.step', [1000, 30], lostNames],
])('%s becomes %s with all solids of %s', async ([from, to, path, volumes, losses]) => {
  const asked = request('model', readFixture(path), [from, to]);
  // An empty environment names no host, so the engines come from the files of the application.
  const converted = await transcodeShapes(asked, services, prepareMorphex({}));
  if (!converted.success) throw new Error(converted.issues[0]?.message);
  expect(converted.issues.map(({ message }) => message)).toEqual(losses);
  const found = await readSolidVolumes(converted.data[0]!);
  // The order of the solids counts, and each volume may be off by less than 0.0005.
  expect(found).toEqual(volumes.map((volume) => expect.closeTo(volume, 3)));
  const strict = { ...asked, options: { strict: true } };
  // The same request must fail in strict mode, with "would lack" since no file is made.
  if (losses.length > 0) {
    expect(await transcodeShapes(strict, services, prepareMorphex({}))).toMatchObject({
      issues: [{ message: 'The BREP file would lack the names of its parts.' }],
    });
  }
});

test('a BREP file becomes a STEP file by an engine from its host', async () => {
  const engine = readFileSync(new URL(import.meta.resolve('replicad-opencascadejs/wasm')));
  const path = `/blobs/sha256/${digests['opencascade']!.gzip.sha256}`;
  // The time is set to 0 because gzip stores it in its header; another value would change the
  // bytes and so miss the known digest.
  const host = await startEngineHost({ [path]: gzipSync(engine, { mtime: 0 }) });
  const context = prepareMorphex({ QIV_MORPHEX_ENGINES: host, QIV_MORPHEX_LAYOUT: 'digest' });
  const converted = await transcodeShapes(request('a.plate.brep'), services, context);
  expect(converted).toMatchObject({
    success: true,
    data: [{ name: 'a.plate.step', mimeType: 'model/step' }],
    issues: [],
  });
  const [file] = converted.success ? converted.data : [];
  // A cylindrical surface in the text shows that the hole's exact form was kept, not a mesh of it.
  // The pattern [^] also matches line breaks.
  expect(new TextDecoder().decode(file!.bytes)).toMatch(/^ISO-10303-21;[^]*CYLINDRICAL_SURFACE/);

  // The context is used again, and with it the compiled engine, so this failure is about the 99
  // bytes of the file alone.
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

test('a host of engines that is none fails each conversion', async () => {
  // The missing last slash is found here already, but doesn't throw: the context carries the
  // issue, and each conversion answers with it.
  const unusable = prepareMorphex({ QIV_MORPHEX_ENGINES: 'http://host/engines' });
  const message = expect.stringContaining('must be an http(s) directory URL');
  expect(await transcodeShapes(request('a.brep'), services, unusable)).toMatchObject({
    issues: [{ message, code: 'KERNEL_NOT_PREPARED' }],
  });
  // This address has the right form, so preparing succeeds and the failure comes only when the
  // engine is fetched.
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
  // Only the last extension is replaced. In "part." no character follows the dot, so nothing is
  // cut off and two dots remain.
  for (const [name, expected] of [
    ['part.brep', 'part.step'],
    ['a.b.c', 'a.b.step'],
    ['part', 'part.step'],
    ['part.', 'part..step'],
  ] as const) {
    const { files, ...others } = request(name);
    // Two files go in, but one comes out: only the first is converted.
    const twoFiles = { ...others, files: [...files, ...files], options: { strict: true } };
    expect(await transcodeShapes(twoFiles, services, { morphex })).toMatchObject({
      data: [{ name: expected }],
      issues: [
        { message: 'The STEP file lacks its step colours.', severity: 'warning' },
        { message: 'The STEP file lacks true.' },
      ],
    });
  }
  expect(await transcodeShapes({ ...request(''), files: [] }, services, { morphex })).toMatchObject(
    {
      issues: [{ message: 'No input files provided for transcoding', code: 'RUNTIME' }],
    },
  );
});
