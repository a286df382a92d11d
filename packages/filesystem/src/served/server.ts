import { realpath } from 'node:fs/promises';
import {
  answerBridgeCall,
  bridgeWatchReadyFrame,
  createChannelServer,
  createPushQueue,
  wrapMessagePort,
  type ChannelServer,
} from '@zorlen/rpc';
import type { PathPolicy } from '@zorlen/types';
import { NodeAuthorityWriterError } from '../authority/errors.ts';
import { resolveAuthorityRoot, type NodeFsAuthorityHost } from '../authority/host.ts';
import type { ImportGrant } from '../disk/imports/import-source.ts';
import { NodeFsProvider } from '../disk/provider.ts';
import type { ClaimWriter } from '../disk/writes/checked.ts';
import { FileSystemError, withCheckedWriteApplicationState } from '../errors.ts';
import {
  changedPaths,
  isChange,
  performChange,
  performRead,
  type NodeFsChange,
  type NodeFsRead,
  type OperationContext,
} from './operations.ts';
import { Uploads } from '../wire/uploads.ts';
import { observeChange, placesOf, type PersonsChangeObserver } from './persons-changes.ts';
import type { NodeFsPort } from './port.ts';
import { nodeFsProtocol, type NodeFsRequest, type NodeFsWatchRequest } from './protocol.ts';
import { claimRefusal, isInsideClaim, runInClaim, type RootClaimScope } from './root-claim.ts';

export interface NodeFsServerOptions {
  /** Takes an absolute path. It is asked for every request, so a root can be withdrawn at any time. */
  readonly allowRoot: (root: string) => boolean | Promise<boolean>;
  /** Without an authority there are no claims and no checked changes. */
  readonly authority?: NodeFsAuthorityHost;
  readonly policy?: PathPolicy;
  /** The folder of a root's large-object store. */
  readonly largeObjectStore?: (root: string) => string;
  /** Hears which files somebody wants to read whose bytes are still to come. */
  readonly onPending?: (root: string, paths: readonly string[]) => void;
  /** What a grant names, if it was given to the person at this connection. */
  readonly importSource?: (grant: string) => Promise<ImportGrant | undefined>;
  /** Who is to hear what is changed in a root over this port, if anybody. */
  readonly observerOf?: (root: string) => PersonsChangeObserver | undefined;
}

export interface NodeFsServer {
  /** Holds a whole root for an operation of this process. Nobody else writes there meanwhile. */
  run<Result>(
    claim: { readonly root: string; readonly signal: AbortSignal },
    operation: (scope: RootClaimScope) => Promise<Result>,
  ): Promise<Result>;
  /** Settles once no work is under way. More may come at any time. */
  idle(): Promise<void>;
  /**
   * Settles once the work that was accepted is done and everything is released. Its answers are not told any
   * more. The port stays open.
   */
  close(): Promise<void>;
}

/** Serves project folders to the clients at the other end of a port. */
export function serveNodeFsProvider(port: NodeFsPort, options: NodeFsServerOptions): NodeFsServer {
  return new ProviderServer(port, options);
}

type Caller = Pick<OperationContext, 'report' | 'signal' | 'upload'>;

class ProviderServer implements NodeFsServer {
  readonly #options: NodeFsServerOptions;
  readonly #channel: ChannelServer;
  readonly #detach: (() => Promise<void>) | undefined;
  readonly #providers = new Map<string, NodeFsProvider>();
  readonly #accepted = new Set<Promise<unknown>>();
  readonly #uploads = new Uploads();
  readonly #closing = new AbortController();
  #disposal: Promise<void> | undefined;

  constructor(port: NodeFsPort, options: NodeFsServerOptions) {
    this.#options = options;
    this.#detach = options.authority?.attach();
    this.#channel = createChannelServer({
      port: { ...wrapMessagePort(port as MessagePort), close: () => undefined }, // it is its owner's
      sessionKey: 'nodeFs',
      hello: { fileModes: process.platform !== 'win32' },
      protocolSchemas: nodeFsProtocol,
      impl: {
        call: ({ progress }, _, request, signal) =>
          this.#accept(() => this.#answer(request as NodeFsRequest, { signal, report: progress })),
        listen: (_, __, args) =>
          this.#accept(() => this.#watch((args as { request: NodeFsWatchRequest }).request)),
      },
    });
  }

  run<Result>(
    claim: { readonly root: string; readonly signal: AbortSignal },
    operation: (scope: RootClaimScope) => Promise<Result>,
  ): Promise<Result> {
    return this.#accept(() => this.#run(claim.root, claim.signal, operation));
  }

  async #run<Result>(
    root: string,
    callerSignal: AbortSignal,
    operation: (scope: RootClaimScope) => Promise<Result>,
  ): Promise<Result> {
    const { authority } = this.#options;
    if (isInsideClaim((held) => held.server === this || held.authority === authority)) {
      throw claimRefusal('AUTHORITY_CLAIM_NESTED');
    }
    if (!authority) throw claimRefusal('AUTHORITY_CLAIM_UNSUPPORTED');
    this.#assertServing();
    callerSignal.throwIfAborted();
    const signal = AbortSignal.any([this.#closing.signal, callerSignal]);
    if ((await realpath(root)) !== root) {
      throw new NodeAuthorityWriterError(
        'AUTHORITY_ROOT_NOT_CANONICAL',
        `Filesystem root claims require the canonical root spelling; '${root}' is not it.`,
      );
    }
    const files = await this.#providerFor(root);
    const holder = { server: this, authority };
    return authority.claim(
      { root, paths: [''] },
      (writer) => runInClaim(holder, { root, signal, files, writer }, operation),
      signal,
    );
  }

  async idle(): Promise<void> {
    while (this.#accepted.size > 0) await Promise.allSettled(this.#accepted);
  }

  async close(): Promise<void> {
    if (isInsideClaim(({ server }) => server === this)) {
      throw claimRefusal('AUTHORITY_CLOSE_IN_CLAIM');
    }
    this.#disposal ??= this.#dispose();
    return this.#disposal;
  }

  async #dispose(): Promise<void> {
    this.#channel.dispose('The filesystem server closes.');
    this.#closing.abort(
      new NodeAuthorityWriterError(
        'AUTHORITY_HOST_INACTIVE',
        'Node filesystem server is no longer accepting requests.',
      ),
    );
    await this.idle();

    const releases = Array.from(this.#providers.values(), (files) => files.dispose());
    this.#providers.clear();
    const released = await Promise.allSettled(releases);
    const detached = await Promise.allSettled([this.#detach?.()]);
    const failures = [...released, ...detached].flatMap((result) =>
      result.status === 'rejected' ? [result.reason as unknown] : [],
    );
    if (failures.length === 1) throw failures[0];
    if (failures.length > 1) {
      const message = 'Multiple node filesystem resources failed to dispose.';
      throw new AggregateError(failures, message);
    }
  }

  async #answer(request: NodeFsRequest, caller: Caller): Promise<unknown> {
    const answer = await answerBridgeCall(() => {
      if (!isChange(request)) return this.#read(request, caller);
      if (request.op !== 'writeFileStream') return this.#change(request, caller);
      // Its parts come right after it, and may have to wait for their turn.
      return this.#uploads.receive(request.upload, caller.signal, (upload) =>
        this.#change(request, { ...caller, upload }),
      );
    });
    const value = answer.status === 'done' && answer.value;
    return { value: answer, transferables: value instanceof Uint8Array ? [value.buffer] : [] };
  }

  async #read(request: NodeFsRead, caller: Caller): Promise<unknown> {
    const files = await this.#providerFor(request.root);
    const answer = await performRead(this.#contextOf(files, caller), request);
    if (request.op === 'pendingPaths') {
      const paths = answer as string[];
      if (paths.length > 0) this.#options.onPending?.(request.root, paths);
    }
    return answer;
  }

  /** Says of what fails before the change begins that nothing was changed. */
  async #change(request: NodeFsChange, caller: Caller): Promise<unknown> {
    let hasBegun = false;
    try {
      const admission = this.#providerFor(request.root);
      const change = async (writer: ClaimWriter): Promise<unknown> => {
        const files = await admission;
        hasBegun = true;
        const perform = () => performChange({ ...this.#contextOf(files, caller), writer }, request);
        const observer = this.#options.observerOf?.(request.root);
        return observer ? observeChange(observer, files, placesOf(request), perform) : perform();
      };
      const { authority } = this.#options;
      if (!authority) return await change(withoutClaim);
      // The paths are claimed before the root is admitted, so that changes keep the order in which they were asked for.
      const areOwn = request.op === 'changeFilesChecked';
      const claim = { root: request.root, paths: changedPaths(request), areOwn, admission };
      return await authority.claim(claim, change, this.#closing.signal);
    } catch (error) {
      throw hasBegun ? error : withCheckedWriteApplicationState(error, 'known-not-applied');
    }
  }

  async #watch({
    root,
    changeSets,
    ...request
  }: NodeFsWatchRequest): Promise<AsyncIterable<unknown>> {
    const files = await this.#providerFor(root);
    const frames = createPushQueue<unknown>(() => void end());
    const push = (event: unknown): void => frames.push(event);
    const end = await (changeSets
      ? files.watchChangeSets(request, push)
      : files.watch(request, push));
    frames.push(bridgeWatchReadyFrame);
    return frames.iterable;
  }

  /** A root may be withdrawn at any time, so every request asks for it anew. */
  async #providerFor(root: string): Promise<NodeFsProvider> {
    const { allowRoot, authority, policy, largeObjectStore } = this.#options;
    if (!(await allowRoot(root))) {
      const message = `Refusing to serve an unadmitted filesystem root: ${root}`;
      throw new FileSystemError('EACCES', message);
    }
    this.#assertServing();
    const known = this.#providers.get(root);
    if (known) return known; // its claims check the root again, reads would take twice as long for it
    if (authority) await resolveAuthorityRoot(authority, root, () => this.#assertServing());
    return this.#providers.getOrInsertComputed(
      root,
      () =>
        new NodeFsProvider(root, {
          ...(policy && { policy }),
          ...(largeObjectStore && { largeObjectStore: () => largeObjectStore(root) }),
        }),
    );
  }

  #contextOf(files: NodeFsProvider, caller: Caller): OperationContext {
    return {
      files,
      ...caller,
      uploads: this.#uploads,
      importSource: (grant) => this.#importSource(grant),
    };
  }

  async #importSource(grant: string): Promise<ImportGrant> {
    const source = await this.#options.importSource?.(grant);
    if (source) return source;
    const error = new FileSystemError('EACCES', 'EACCES: the import source was not chosen here.');
    throw withCheckedWriteApplicationState(error, 'known-not-applied');
  }

  #accept<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = work();
    this.#accepted.add(result);
    const forget = (): void => void this.#accepted.delete(result);
    result.then(forget, forget);
    return result;
  }

  #assertServing(): void {
    this.#closing.signal.throwIfAborted();
  }
}

const withoutClaim: ClaimWriter = {
  assertCurrent() {
    const message = 'Checked changes need a filesystem authority.';
    throw new FileSystemError('CHECKED_WRITE_UNSUPPORTED', message);
  },
};
