/*
 * Connects one channel to one worker session. Calls from the client go to the answers and notices
 * to the handlers, while logs, facts and events of the session go back through the same server.
 * The port is wrapped, so that what has to follow a frame, such as the facts of an operation, is
 * set off only when the frame has been posted. When the channel closes, the session is disposed
 * of.
 */
import { CodedError, getOwn } from '@zorlen/core';
import {
  createChannelServer,
  type ChannelPort,
  type ChannelServer,
  type TransferEnvelope,
  type WireMessage,
} from '@zorlen/rpc';
import {
  runtimeDocumentProtocolSchemas,
  runtimeProtocolVersion,
} from '../../contracts/document-protocol/protocol.ts';
import { createBinaryDeliveries, type BindingsFactory } from './binary-delivery.ts';
import { createCallAnswers } from './call-answers.ts';
import { createLogBatch } from './log-batch.ts';
import { createNoticeHandlers } from './notice-handlers.ts';
import { createTrailingFacts } from './trailing-facts.ts';
import { createWorkerEvents, type Notify } from './worker-notices.ts';
import { createWorkerSession, type WorkerSession, type WorkerSources } from './worker-session.ts';

export interface DispatcherOptions extends WorkerSources {
  readonly port: ChannelPort;
  readonly bindingsFactory?: BindingsFactory;
}

export interface DocumentWorkerDispatcher
  extends ChannelServer, Pick<WorkerSession, 'takeError' | 'print'> {
  /** Ends all work and lets go of everything, which also begins when the channel closes. */
  cleanup(): Promise<void>;
}

/** Serves the runtime document protocol to one client. */
export function createDocumentWorkerDispatcher({
  port,
  bindingsFactory,
  ...sources
}: DispatcherOptions): DocumentWorkerDispatcher {
  // `server` is declared further down, so nothing may notify while the parts below are being
  // created; they only keep this function for later.
  const notify: Notify = (name, args) => server.notify(name, args);
  const log = createLogBatch((entries) => notify('log', { entries }));
  const facts = createTrailingFacts((posted) => notify('operationFacts', posted));
  const deliveries = createBinaryDeliveries(bindingsFactory, port);
  const events = createWorkerEvents({ notify, log, facts, deliveries });
  const session = createWorkerSession(sources, events);
  const answers = createCallAnswers(session, { deliveries, log, port });
  const handlers = createNoticeHandlers(session, deliveries);

  const onPosted = (frame: WireMessage): void => {
    // Frames other than `rs`, and `nt` frames other than "rendered", neither permit the
    // publication nor release any facts.
    if (frame.k !== 'rs' && !(frame.k === 'nt' && frame.n === 'rendered')) return;
    session.permitComputePublication();
    if (frame.k === 'rs' && frame.o === 1) facts.answered(frame.d);
  };
  const server = createChannelServer({
    port: {
      ...port,
      postMessage(frame, transfer) {
        // Posted first: facts sent before it would overtake the answer they belong to.
        port.postMessage(frame, transfer);
        onPosted(frame as WireMessage);
      },
    },
    sessionKey: 'kernel-host',
    hello: { v: runtimeProtocolVersion },
    protocolSchemas: runtimeDocumentProtocolSchemas,
    impl: {
      async call(_context, name, request, signal) {
        const answerCall = getOwn(answers as Record<string, unknown>, name) as
          | AnswerCall
          | undefined;
        if (!answerCall) throw new CodedError('CALL_UNKNOWN', `There is no call "${name}".`);
        // The request may be undefined, as that of `dispose` is, or have no operationId.
        const { operationId = '' } = (request ?? {}) as { readonly operationId?: string };
        try {
          const answer = await answerCall(request, signal);
          facts.answering(operationId, answer.value);
          return answer;
        } catch (error) {
          // Noted without a value, as there is none; the error itself still goes on to the client.
          facts.answering(operationId);
          throw error;
        }
      },
      notify(_context, name, args) {
        const handle = getOwn(handlers as Record<string, unknown>, name) as
          | HandleNotice
          | undefined;
        // A notice has no answer, so an unknown name is dropped here, where an unknown call
        // throws.
        handle?.(args);
      },
    },
  });
  server.onClose(() => {
    session.dispose().catch(() => undefined); // nobody is left to hear of it
  });
  // Extends the server object itself, so the dispatcher and the server that `notify` uses are one.
  return Object.assign(server, {
    takeError: session.takeError,
    cleanup: session.dispose,
    print: session.print,
  });
}

type AnswerCall = (
  request: unknown,
  signal: AbortSignal,
) => Promise<TransferEnvelope<object | null>>;
type HandleNotice = (args: unknown) => void;
