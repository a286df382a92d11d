import { sha256Hex } from '@zorlen/core';
import { createChannelServer, type ChannelPort, type ChannelServer } from '@zorlen/rpc';
import type { RegisteredModule, SourceBundle } from '@zorlen/runtime';
import type { FileStat } from '@zorlen/types';
import { PackageArtifactCache } from '../packages/package-artifact-cache.ts';
import { bundleSources } from '../source-bundler.ts';
import type { AdmitsOrigin } from '../sources/foreign-code.ts';
import type { VmFileSystem } from '../vm-file-system.ts';
import { remoteBundlerProtocol, type SentBundle } from './protocol.ts';

type RemoteCall = (typeof remoteBundlerProtocol.calls.bundle.args)['_output'];
type ModuleNotice = (typeof remoteBundlerProtocol.notifies.module)['_output'];

/** The project's files, of which a bundle may read hundreds. Written are only downloaded packages. */
export interface BundlerFiles extends Pick<VmFileSystem, 'writeFile'> {
  /** Answers nothing where nothing is. */
  stat(path: string): FoundFile | undefined;
  readFile(path: string): Uint8Array;
}

type FoundFile = Pick<FileStat, 'type' | 'size'>;

/** Bundles models of the files for a kernel host at the other end of the port. */
export function serveBundler(
  port: ChannelPort,
  files: BundlerFiles,
  admitsOrigin?: AdmitsOrigin,
): ChannelServer {
  const artifacts = new PackageArtifactCache(new BuildFiles(files));
  const modules = new Map<string, RegisteredModule>();

  const bundle = async (request: RemoteCall, signal: AbortSignal): Promise<SentBundle> => {
    const filesystem = new BuildFiles(files);
    const sources = { filesystem, artifacts, admitsOrigin };
    const bundled = await bundleSources({ ...request, modules }, sources, signal);
    // Another file may have taken the place of one that was found.
    if (filesystem.hasLostFile) return bundle(request, signal);
    return bytesOf({ ...bundled, hashes: Object.fromEntries(filesystem.hashes) });
  };

  const server = createChannelServer({
    port,
    sessionKey: 'bundler',
    hello: {},
    protocolSchemas: remoteBundlerProtocol,
    impl: {
      call: (_context, _name, request, signal) => bundle(request as RemoteCall, signal),
      notify(_context, _name, args) {
        const { name, module } = args as ModuleNotice;
        modules.set(name, module);
      },
    },
  });
  server.onClose(() => artifacts.dispose());
  return server;
}

/** The files as one bundle sees them, which looks for the same ones again and again. */
class BuildFiles implements VmFileSystem {
  readonly #files: BundlerFiles;
  readonly #stats = new Map<string, FoundFile | undefined>();
  /** The first hash of each file: if the file has changed when it is read again, the bundle is a mixture. */
  readonly hashes = new Map<string, string>();
  hasLostFile = false;

  constructor(files: BundlerFiles) {
    this.#files = files;
  }

  async exists(path: string): Promise<boolean> {
    return this.#look(path) !== undefined;
  }

  async stat(path: string): Promise<FoundFile> {
    const found = this.#look(path);
    if (found) return found;
    throw new Error(`ENOENT: no such file or directory: ${path}`);
  }

  readFile(path: string): Promise<Uint8Array>;
  readFile(path: string, encoding: 'utf8'): Promise<string>;
  async readFile(path: string, encoding?: 'utf8'): Promise<Uint8Array | string> {
    const bytes = this.#read(path);
    this.hashes.getOrInsertComputed(path, () => sha256Hex(bytes));
    return encoding ? new TextDecoder().decode(bytes) : bytes;
  }

  writeFile(path: string, data: string | Uint8Array): Promise<void> {
    return this.#files.writeFile(path, data);
  }

  #look(path: string): FoundFile | undefined {
    return this.#stats.getOrInsertComputed(path, () => this.#files.stat(path));
  }

  #read(path: string): Uint8Array {
    try {
      return this.#files.readFile(path);
    } catch (error) {
      this.hasLostFile ||= this.#stats.get(path) !== undefined && !this.#files.stat(path);
      throw error;
    }
  }
}

function bytesOf(bundle: SourceBundle): SentBundle {
  if (!bundle.success) return bundle;
  const encoder = new TextEncoder();
  const { code, sourceMap = '' } = bundle;
  return { ...bundle, code: encoder.encode(code), sourceMap: encoder.encode(sourceMap) };
}
