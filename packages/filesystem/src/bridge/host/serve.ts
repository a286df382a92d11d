/*
 * Serves file system handlers over a channel port. A call passes from the channel to `perform`,
 * which joins uploads with the writes that wait for them, and then to `operate`, which checks the
 * name against the protocol and applies the handler. Watches go through `follow`, which turns the
 * handler's callbacks into a stream of frames. The state of the file system is found out before
 * the channel opens, since its greeting carries it.
 */
import { codeOf } from '@zorlen/core';
import {
  answerBridgeCall,
  bridgeStreams,
  bridgeWatchReadyFrame,
  createChannelServer,
  createPushQueue,
  type ChannelPort,
} from '@zorlen/rpc';
import { FileSystemError } from '../../errors.ts';
import { keepApplicationState } from '../../wire/application-state.ts';
import type { FileSystemBridgeHandlers, LongCall } from '../calls.ts';
import { joinLongCall } from '../long-calls.ts';
import { Uploads, type UploadPart } from '../../wire/uploads.ts';
import {
  fileSystemBridgeProtocol,
  fileSystemBridgeVersion,
  type FileSystemBridgeHello,
} from '../protocol.ts';
import type { BridgeWatchRequest } from '../watch-frames.ts';
import { withHostContentCalls } from './content-calls.ts';
import { withChangeSetWatch, type BridgeWatchOperations } from './watch-forms.ts';

/**
 * Lets the process at the other end of the port work with the handlers' files until it is disposed. Each whole
 * operation goes through `run`, which may refuse it and sees its end.
 */
export function serveRuntimeFileSystem(
  handlers: FileSystemBridgeHandlers,
  port: ChannelPort,
  { run = (operation) => operation() }: { readonly run?: RunOperation } = {},
): { dispose(): void } {
  const served: Served = withChangeSetWatch(withHostContentCalls(handlers));
  // Shared by all calls of this port, since a streamed write and the parts of its upload arrive as
  // separate calls.
  const uploads = new Uploads();
  const perform = ({ name, args, longCall }: Call): Promise<unknown> => {
    // The part belongs to a write that runs already.
    if (name === 'sendUpload') return uploads.take(...(args as [string, UploadPart]));
    if (name !== 'writeFileStream') return run(() => operate(served, name, args, longCall));
    const [path, upload] = args as [string, string];
    // The caller sends the name of an upload as the second argument; the handler gets the source
    // made of its parts in that place.
    return uploads.receive(upload, longCall.signal, (source) =>
      run(() => operate(served, name, [path, source], longCall)),
    );
  };
  const open = async () =>
    createChannelServer({
      port,
      sessionKey: 'runtime-filesystem',
      hello: await helloOf(served),
      protocolSchemas: fileSystemBridgeProtocol,
      impl: {
        async call({ progress }, name, args, signal) {
          const answer = await answerBridgeCall(() =>
            perform({ name, args: args as unknown[], longCall: { signal, onProgress: progress } }),
          );
          // A file may be large, and nobody needs its bytes here any more.
          const file = answer.status === 'done' && answer.value;
          // Transferring moves the buffer without a copy and leaves it detached on this side, so a
          // handler must not give out bytes that it goes on using.
          return { value: answer, transferables: file instanceof Uint8Array ? [file.buffer] : [] };
        },
        listen(_context, name, args) {
          if (name !== bridgeStreams.watch) throw notOffered(name);
          // Here `run` sees the start of a watch, not its whole life: the operation ends once the
          // frames can be followed.
          return run(() => follow(served, args as WatchArguments));
        },
      },
    });
  const server = open();
  return {
    // The channel opens asynchronously, so a disposal that comes early waits for it and then
    // closes it.
    dispose: () => void server.then((opened) => opened.dispose('The file system is closed.')),
  };
}

type RunOperation = <Result>(operation: () => Promise<Result>) => Promise<Result>;

interface Call {
  readonly name: string;
  readonly args: readonly unknown[];
  readonly longCall: Required<LongCall>;
}

interface WatchArguments {
  readonly request: BridgeWatchRequest;
}

type Served = Omit<FileSystemBridgeHandlers, 'watch'> & Partial<BridgeWatchOperations>;

/**
 * Tells one of three states: "unrooted" without capabilities or `stat`, "unavailable" with a code
 * when the root can't be looked at, and otherwise "ready" with what is offered.
 */
async function helloOf(served: Served): Promise<FileSystemBridgeHello> {
  const protocolVersion = fileSystemBridgeVersion;
  const { capabilities } = served;
  if (!capabilities || !served.stat) return { protocolVersion, state: 'unrooted' };
  try {
    await served.stat('');
  } catch (error) {
    return { protocolVersion, state: 'unavailable', error: { code: codeOf(error) ?? 'EIO' } };
  }
  const watchable = served.watch !== undefined;
  const hashable = served.hashFiles !== undefined;
  return { protocolVersion, state: 'ready', capabilities, watchable, hashable };
}

async function operate(
  served: Served,
  method: string,
  args: readonly unknown[],
  longCall: Required<LongCall>,
): Promise<unknown> {
  // Handlers have more members than the protocol lets others call.
  const isOffered = Object.hasOwn(fileSystemBridgeProtocol.calls, method);
  // Only the protocol's own keys count, so an inherited name such as "toString" is refused like an
  // unknown one.
  const operation: unknown = isOffered ? Reflect.get(served, method) : undefined;
  if (typeof operation !== 'function') throw notOffered(method);
  try {
    // Called on `served`, so that an operation that uses `this` finds the other operations there.
    return await Reflect.apply(operation, served, joinLongCall(method, args, longCall));
  } catch (error) {
    throw keepApplicationState(error);
  }
}

async function follow(
  served: Served,
  { request }: WatchArguments,
): Promise<AsyncIterable<unknown>> {
  if (!served.watch) throw notOffered('watch');
  // The queue exists before the watch starts, so that frames that come during the start have
  // somewhere to go.
  const frames = createPushQueue<unknown>(() => void end());
  const endWatch = await served.watch(request, (frame) => frames.push(frame));
  // Pushed once the handler's watch has started, so that whoever reads this frame knows that
  // changes are being followed from here on.
  frames.push(bridgeWatchReadyFrame);
  return frames.iterable;

  async function end(): Promise<void> {
    try {
      await endWatch();
    } catch (error) {
      // Nobody awaits this end, so a failure is logged here; thrown on, it would be an unhandled
      // rejection.
      console.error('[filesystem-bridge] A watch did not end well.', error);
    }
  }
}

/** Callers know by the code that they have to do without. */
function notOffered(method: string): FileSystemError {
  // A missing "writeFileChecked" gives CHECKED_WRITE_UNSUPPORTED, while a missing "watch" gives
  // ENOTSUP.
  const isCheckedChange = method === 'writeFileChecked' || method === 'deleteFileChecked';
  const code = isCheckedChange ? 'CHECKED_WRITE_UNSUPPORTED' : 'ENOTSUP';
  return new FileSystemError(code, `This file system offers no "${method}".`);
}
