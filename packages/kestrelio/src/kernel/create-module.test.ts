/*
 * Starts the kernel from a located file name, a compiled module and raw bytes, and checks that a
 * failed start rejects.
 */
import assert from 'node:assert/strict';
import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { createKernelModule } from '@zorlen/nurbs-kernel';
import { test } from 'vitest';
import { _createModule } from './create-module.ts';

test('the kernel starts from what the host has compiled', async () => {
  // Throwing from locateFile ends the start as soon as the name is known, so nothing is loaded
  // here.
  let wanted = '';
  await assert.rejects(
    _createModule(createKernelModule, {
      locateFile: (name) => {
        wanted = name;
        throw new Error('only the name is asked for');
      },
    }),
  );
  const file = fileURLToPath(import.meta.resolve('replicad-opencascadejs/wasm'));
  assert.ok(file.endsWith(wanted));
  const wasmModule = await WebAssembly.compile(await readFile(file));
  const module = await _createModule(createKernelModule, { wasmModule });
  const create = module['create_box'] as (...values: unknown[]) => number;
  assert.ok(create([0, 0, 0], 1, 1, 1) > 0);
});

test('a start from a damaged file fails instead of waiting for ever', async () => {
  // Compiling these bytes fails, and that rejection wins the race against the factory's promise,
  // which would stay pending.
  const wasmBinary = new Uint8Array([0, 97, 115, 109, 1]);
  await assert.rejects(_createModule(createKernelModule, { wasmBinary }), {
    message: /^the kernel could not be instantiated \(.+\)$/,
  });
});
