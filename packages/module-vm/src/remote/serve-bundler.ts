import { sha256Hex } from '@zorlen/core';
import { createChannelServer, type ChannelPort, type ChannelServer } from '@zorlen/rpc';
import type { RegisteredModule, SourceBundle } from '@zorlen/runtime';
import type { FileStat } from '@zorlen/types';
import { PackageArtifactCache } from '../packages/package-artifact-cache.ts';
import { bundleSources } from '../source-bundler.ts';
import type { VmFileSystem } from '../vm-file-system.ts';
import { remoteBundlerProtocol, type SentBundle } from './protocol.ts';

type RemoteCall = (typeof remoteBundlerProtocol.calls.bundle.args)['_output'];
type ModuleNotice = (typeof remoteBundlerProtocol.notifies.module)['_output'];

/** The project's files, of which a bundle may read hundreds. Written are only downloaded packages. */
export interface BundlerFiles extends Pick<VmFileSystem, 'writeFile'> {
  exists(path: string): boolean;
  stat(path: string): Pick<FileStat, 'type' | 'size'>;
  readFile(path: string): Uint8Array;
}

/** Bundles models of the files for a kernel host at the other end of the port. */
export function serveBundler(port: ChannelPort, files: BundlerFiles): ChannelServer {
  const artifacts = new PackageArtifactCache(filesystemOf(files));
  const modules = new Map<string, RegisteredModule>();
  const server = createChannelServer({
    port,
    sessionKey: 'bundler',
    hello: {},
    protocolSchemas: remoteBundlerProtocol,
    impl: {
      async call(_context, _name, request, signal) {
        const hashes = new Map<string, string>();
        const filesystem = filesystemOf(files, hashes);
        const input = { ...(request as RemoteCall), modules };
        const bundle = await bundleSources(input, { filesystem, artifacts }, signal);
        return bytesOf({ ...bundle, hashes: Object.fromEntries(hashes) });
      },
      notify(_context, _name, args) {
        const { name, module } = args as ModuleNotice;
        modules.set(name, module);
      },
    },
  });
  server.onClose(() => artifacts.dispose());
  return server;
}

/** What is read twice counts as it was at first: if it has changed since, the bundle is a mixture. */
function filesystemOf(
  { exists, stat, readFile: readBytes, writeFile }: BundlerFiles,
  hashes?: Map<string, string>,
): VmFileSystem {
  async function readFile(path: string): Promise<Uint8Array>;
  async function readFile(path: string, encoding: 'utf8'): Promise<string>;
  async function readFile(path: string, encoding?: 'utf8'): Promise<Uint8Array | string> {
    const bytes = readBytes(path);
    hashes?.getOrInsertComputed(path, () => sha256Hex(bytes));
    return encoding ? new TextDecoder().decode(bytes) : bytes;
  }
  return {
    exists: async (path) => exists(path),
    stat: async (path) => stat(path),
    readFile,
    writeFile,
  };
}

function bytesOf(bundle: SourceBundle): SentBundle {
  if (!bundle.success) return bundle;
  const encoder = new TextEncoder();
  const { code, sourceMap = '' } = bundle;
  return { ...bundle, code: encoder.encode(code), sourceMap: encoder.encode(sourceMap) };
}
