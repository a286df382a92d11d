/*
 * Routes the client's notifications by name, nearly all to the session's worker and
 * `binaryMaterialised` to the deliveries. The worker is looked up when a notice arrives, so the
 * table can be built before there is one. Until then the getter of `createWorkerSession` throws
 * `RUNTIME_NOT_INITIALIZED`, while acknowledging a delivery needs no worker.
 */
import type { z } from 'zod';
import type { RuntimeDocumentProtocol } from '../../contracts/document-protocol/protocol.ts';
import type { BinaryDeliveries } from './binary-delivery.ts';
import type { WorkerSession } from './worker-session.ts';

type Notices = Pick<
  RuntimeDocumentProtocol['notifies'],
  | 'open'
  | 'update'
  | 'close'
  | 'openView'
  | 'updateView'
  | 'closeView'
  | 'abort'
  | 'binaryMaterialised'
  | 'observe'
>;

/** Takes each notification of the client. None waits for the work that it starts. */
export type NoticeHandlers = {
  /**
   * The mapped type demands a handler for each picked name, so adding one to `Notices` fails to
   * compile until it is handled below.
   */
  readonly [Name in keyof Notices]: (notice: z.output<Notices[Name]>) => void;
};

export function createNoticeHandlers(
  session: Pick<WorkerSession, 'worker'>,
  deliveries: Pick<BinaryDeliveries, 'acknowledge'>,
): NoticeHandlers {
  return {
    open: (request) => session.worker.handleOpenDocument(request),
    update: (update) => session.worker.handleUpdateDocument(update),
    close: (request) => session.worker.handleCloseDocument(request),
    openView: (request) => session.worker.handleOpenView(request),
    updateView: (update) => session.worker.handleUpdateView(update),
    closeView: (request) => session.worker.handleCloseView(request),
    abort: (abort) => session.worker.handleOperationAbort(abort),
    binaryMaterialised: ({ key }) => deliveries.acknowledge(key),
    observe: ({ mode }) => session.worker.setObservation(mode),
  };
}
