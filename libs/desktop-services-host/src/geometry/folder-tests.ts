import { posix } from 'node:path';
import { toRpcError, type RpcSuccess, type TestsClient } from '@zorlen/chat';
import { CodedError, onAbort } from '@zorlen/core';
import type { ToolFileSystem } from '@zorlen/filesystem';
import {
  findMetrovaConfig,
  metrovaConfigSchema,
  type DiscoveryFileSystem,
  type MetrovaConfigReading,
} from '@zorlen/metrova';
import {
  createMetrovaConfigSession,
  engineFacts,
  runMetrovaTests,
  type TestProgress,
} from '@zorlen/metrova-runs';
import { withRuntime } from '@zorlen/model-clients';
import type { MainMessagePort } from '@zorlen/rpc';
import type { RuntimeClient } from '@zorlen/runtime/client';
import { createGeometryRunnerClient } from './geometry-runner-client.ts';
import { createGeometrySuiteRunner } from './geometry-suite-runner.ts';

export interface FolderTestsOptions {
  readonly folder: string;
  readonly filesFor: (signal: AbortSignal) => Pick<ToolFileSystem, 'readdir' | 'stat'>;
  /** Each run has a port of its own. */
  readonly requestGeometryPort: (folder: string) => Promise<MainMessagePort>;
  readonly runtimeClientFor: (folder: string) => Promise<RuntimeClient>;
}

/** Runs the geometric tests of one folder, in the process where models and tests may do no harm. */
export function createFolderTests(options: FolderTestsOptions): TestsClient {
  const { folder, filesFor, requestGeometryPort, runtimeClientFor } = options;
  const applyConfig = createMetrovaConfigSession();
  const connect = () => requestGeometryPort(folder);

  return {
    async runTests(args, { signal, onProgress }) {
      const runner = createGeometrySuiteRunner(connect);
      const forgetSignal = onAbort(signal, () => runner.abort('test_model request cancelled'));
      let started = 0;
      const tell = (progress: TestProgress) => {
        if (progress.type === 'run-start') {
          const { length } = progress.files;
          const message = `Running ${length} Metrova ${length === 1 ? 'file' : 'files'}`;
          onProgress?.({ progress: 0, message });
        }
        if (progress.type !== 'test-start') return;
        started += 1;
        const message = `${progress.test.requirement} (${progress.file})`;
        onProgress?.({ progress: started, message });
      };
      try {
        const discovery = discoveryIn(filesFor(signal));
        const output = await runMetrovaTests({
          args,
          config: applyConfig(await readConfig(discovery, connect, signal)),
          discovery,
          projectPath: '',
          runner,
          onProgress: tell,
          kernelEvidence: (path) =>
            withRuntime({ runtime: () => runtimeClientFor(folder) }, signal, (client) =>
              kernelOf(client, path),
            ),
        });
        signal.throwIfAborted();
        return { success: true, ...output, engine: engineFacts().engine } as unknown as RpcSuccess;
      } catch (error) {
        if (signal.aborted) throw error;
        return toRpcError(error);
      } finally {
        forgetSignal();
        await runner.close();
      }
    },
  };
}

function discoveryIn(files: Pick<ToolFileSystem, 'readdir' | 'stat'>): DiscoveryFileSystem {
  const known = new Map<string, { readonly kind: 'directory' | 'file' }>(); // folders tell it all at once
  const kindOf = (isDirectory: boolean) => ({ kind: isDirectory ? 'directory' : 'file' }) as const;
  return {
    async readdir(path) {
      const folder = path === '.' ? '' : path;
      const entries = await files.readdir(folder, { contentFacts: false });
      for (const { name, type } of entries) {
        known.set(posix.join(folder, name), kindOf(type === 'dir'));
      }
      return entries.map(({ name }) => name);
    },
    stat: async (path) => known.get(path) ?? kindOf((await files.stat(path)).isDirectory),
  };
}

/** The configuration is a program like the tests, and runs where they run. */
async function readConfig(
  discovery: DiscoveryFileSystem,
  connect: () => Promise<MainMessagePort>,
  signal: AbortSignal,
): Promise<MetrovaConfigReading> {
  const configPath = await findMetrovaConfig(discovery, '');
  if (configPath === undefined) return { status: 'absent' };
  const client = createGeometryRunnerClient(await connect());
  const forgetSignal = onAbort(signal, () => void client.close());
  try {
    return metrovaConfigSchema.parse(await client.readConfig(configPath));
  } catch (error) {
    if (!(error instanceof CodedError)) throw error;
    const message = `It could not be read. ${error.message}`;
    return { status: 'not-applied', configPath, reason: 'invalid', message };
  } finally {
    forgetSignal();
    await client.close();
  }
}

async function kernelOf(client: RuntimeClient, path: string) {
  const described = await client.describe({ source: { path } });
  if (!described.success) return undefined;
  const { kernelId } = described;
  const directBrepStep = (client.capabilities?.routes ?? []).some(
    (route) =>
      route.kernelId === kernelId &&
      route.targetFormat === 'step' &&
      route.transcoderId === undefined &&
      route.fidelity === 'brep',
  );
  return { kernelId, directBrepStep };
}
