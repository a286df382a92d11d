import { isAbsolute, relative, resolve, sep } from 'node:path';
import { codeOf, Topic } from '@zorlen/core';
import { NodeFsAuthorityHost } from '../authority/host.ts';
import { FileSystemError } from '../errors.ts';
import { qivPathPolicy } from '../policy.ts';
import { projectIdentityPath } from '@zorlen/project';
import type { PathPolicy } from '@zorlen/types';
import { composeView, type ConsumerView } from '../view/compose-view.ts';
import { NodeFsChannel } from './channel.ts';
import { NodeFsProviderClient } from './client.ts';
import { observeChange, type PersonsChangeObserver } from './persons-changes.ts';
import { toNodeFsPort, type NodeFsPort } from './port.ts';
import { serveNodeFsProvider, type NodeFsServer, type NodeFsServerOptions } from './server.ts';

export interface InternalAuthorityOptions {
  /** Where the locks of the writers are kept, outside of every root. */
  readonly directory: string;
  /** Tells the roots that are served without being admitted one by one. */
  readonly isTrustedRoot?: (root: string) => boolean;
}

interface Admission {
  readonly root: string;
  readonly largeObjectStore?: string;
}

export interface PendingFiles {
  readonly root: string;
  readonly paths: readonly string[];
}

/** Makes this process the one that writes project folders. Everybody else gets a client from here. */
export class InternalAuthority {
  /** Tells of files that somebody wants to read whose bytes are still to come. */
  readonly pending = new Topic<PendingFiles>({ name: 'pending files' });
  readonly #host: NodeFsAuthorityHost;
  readonly #isTrustedRoot: (root: string) => boolean;
  readonly #admissions = new Set<Admission>();
  readonly #observers = new Map<string, PersonsChangeObserver>();
  readonly #server: NodeFsServer;
  readonly #channel: NodeFsChannel;

  constructor({ directory, isTrustedRoot = () => false }: InternalAuthorityOptions) {
    this.#host = new NodeFsAuthorityHost(directory);
    this.#isTrustedRoot = isTrustedRoot;
    const { port1, port2 } = new MessageChannel();
    this.#server = this.serve(toNodeFsPort(port1));
    this.#channel = new NodeFsChannel(toNodeFsPort(port2));
  }

  /**
   * Has a folder served until the answer is called. Batch writes may name the objects of its large-object
   * store.
   */
  admit(root: string, options: Omit<Admission, 'root'> = {}): () => void {
    const admission = { ...options, root: resolve(root) };
    this.#admissions.add(admission);
    return () => void this.#admissions.delete(admission);
  }

  isInternalRoot(root: string): boolean {
    return this.#admissionsOf(root).length > 0 || this.#isTrustedRoot(root);
  }

  open(root: string): NodeFsProviderClient {
    if (!this.isInternalRoot(root)) {
      const message = `The desktop services host refused an unadmitted filesystem root: ${root}`;
      throw new FileSystemError('EACCES', message);
    }
    const largeObjectSources = this.#largeObjectStoreOf(root) !== undefined;
    return new NodeFsProviderClient(this.#channel, resolve(root), { largeObjectSources });
  }

  /** What a kernel host sees of a root. */
  executorViewFor(root: string): ConsumerView {
    const base = this.open(root);
    return composeView({ base, consumer: 'executor', policy: executorPolicy, masked: true });
  }

  /** Tells what the person changes in a folder, by pages or by work in their name, until the answer is called. */
  observePerson(root: string, observer: PersonsChangeObserver): () => void {
    const path = resolve(root);
    this.#observers.set(path, observer);
    return () => {
      if (this.#observers.get(path) === observer) this.#observers.delete(path);
    };
  }

  /** Has the work of this process on the files count as the person's. */
  inPersonsName<Result>(
    root: string,
    paths: readonly string[],
    work: () => Promise<Result>,
  ): Promise<Result> {
    const observer = this.#observers.get(resolve(root));
    return observer ? observeChange(observer, this.open(root), { paths }, work) : work();
  }

  /** The person has saved files from outside of this process. Those in a folder that is observed are told. */
  noteSaved(paths: readonly string[]): void {
    for (const [root, { isNeeded, changed }] of this.#observers) {
      const inside = paths.flatMap((path) => {
        const rooted = relative(root, path).split(sep).join('/');
        return rooted.startsWith('../') || isAbsolute(rooted) ? [] : rooted;
      });
      if (inside.length === 0 || !isNeeded()) continue;
      changed(inside.map((path) => ({ path, before: undefined, after: undefined })));
    }
  }

  /** Serves the same roots to a page. All that it changes counts as the person's. */
  servePage(
    port: NodeFsPort,
    options: Pick<NodeFsServerOptions, 'importSource'> = {},
  ): NodeFsServer {
    return this.serve(port, {
      ...options,
      observerOf: (root) => this.#observers.get(resolve(root)),
    });
  }

  /** Serves the same roots over a port of another process. Whoever brought the port closes the server. */
  serve(
    port: NodeFsPort,
    options: Pick<NodeFsServerOptions, 'importSource' | 'observerOf'> = {},
  ): NodeFsServer {
    return serveNodeFsProvider(port, {
      ...options,
      allowRoot: (root) => this.isInternalRoot(root),
      authority: this.#host,
      policy: qivPathPolicy,
      onPending: (root, paths) => this.pending.emit({ root, paths }),
      largeObjectStore: (root) => {
        const store = this.#largeObjectStoreOf(root);
        if (store !== undefined) return store;
        throw new FileSystemError('ENOTSUP', 'ENOTSUP: this root has no large-object store.');
      },
    });
  }

  /** Holds a whole root for an operation of this process. Nobody else writes there meanwhile. */
  run: NodeFsServer['run'] = (claim, operation) => this.#server.run(claim, operation);

  /** Ends every client. From inside a claim it is refused, and everything goes on. */
  async close(): Promise<void> {
    try {
      await this.#server.close();
    } catch (error) {
      if (codeOf(error) !== 'AUTHORITY_CLOSE_IN_CLAIM') this.#channel.close();
      throw error;
    }
    this.#channel.close();
  }

  #largeObjectStoreOf(root: string): string | undefined {
    return this.#admissionsOf(root).findLast(({ largeObjectStore }) => largeObjectStore)
      ?.largeObjectStore;
  }

  #admissionsOf(root: string): Admission[] {
    const path = resolve(root);
    return Array.from(this.#admissions).filter((admission) => admission.root === path);
  }
}

/** By its id, a project finds its chats and its machines. Agents may change it when they are told to, but no model. */
const executorPolicy: PathPolicy = {
  classify(path) {
    const row = qivPathPolicy.classify(path);
    return path.toLowerCase() === projectIdentityPath ? { ...row, agentAccess: 'read-only' } : row;
  },
};
