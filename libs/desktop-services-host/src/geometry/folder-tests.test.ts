import type { MainMessagePort } from '@zorlen/rpc';
import { expect, onTestFinished, test } from 'vitest';
import { createFolderTests } from './folder-tests.ts';

test('a run can be stopped while the configuration never ends', async () => {
  const controller = new AbortController();
  const tests = createFolderTests({
    folder: '/project',
    filesFor: () => ({
      readdir: async () => [{ name: 'metrova.config.ts', type: 'file' }] as never,
      stat: async () => ({ isDirectory: false }) as never,
    }),
    async requestGeometryPort() {
      const { port1, port2 } = new MessageChannel();
      onTestFinished(() => port2.close());
      port2.addEventListener('message', () => controller.abort(new Error('Stopped.')));
      port2.start();
      return port1 as unknown as MainMessagePort;
    },
    runtimeClientFor: () => Promise.reject(new Error('No model is needed.')),
  });
  const { signal } = controller;
  await expect(tests.runTests({}, { signal } as never)).rejects.toThrow('closed');
});
