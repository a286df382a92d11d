// The client of kernel hosts, for pages and for other processes. It loads no `node:` module.
//
//   const client = utilityRuntimeClient({ port: await requestRuntimePort(bridge, context) });
//   const document = client.open({ source: { path: 'parts/gear.ts' } });
//   document.view().on('rendered', show);

export { OperationAbortedError, OperationTimeoutError } from '../contracts/operation-errors.ts';
export type { RouteRequest } from './capability-routes.ts';
export { createRuntimeClient, type RuntimeClientOptions } from './create-runtime-client.ts';
export { ArtifactContentInvalidError } from './documents/rendering.ts';
export type {
  DocumentChange,
  DocumentEvents,
  DocumentStatus,
  EvaluationOutcome,
  ExportOptions,
  RuntimeDocument,
} from './documents/runtime-document.ts';
export type {
  RenderingOutcome,
  RuntimeDocumentView,
  ViewChange,
  ViewEvents,
  ViewRequest,
  ViewStatus,
} from './documents/runtime-document-view.ts';
export type { LateOperationRecord, OperationBegin } from './operations/operation-observer.ts';
export type { OperationOutcome } from './operations/operation-outcome.ts';
export type { ClientOperationRecord } from './operations/operation-record.ts';
export { readResourceLimit, type ReachedLimit } from './resource-limit.ts';
export type {
  DescribeInput,
  OpenInput,
  RuntimeClient,
  RuntimeClientEvents,
  SnapshotInput,
  TranscodeInput,
} from './runtime-client.ts';
export type { RuntimeSource } from './runtime-source.ts';
export { hostExitMessage, RuntimeTerminatedError } from './runtime-terminated-error.ts';
export {
  synthTransportCallable,
  type TransportDefinition,
} from './transports/deferred-transport.ts';
export {
  requestRuntimePort,
  takeRuntimeHostExit,
  takeRuntimeHostRelease,
  type RuntimeBridge,
} from './transports/relayed-port.ts';
export type { RuntimeCloseRecord, RuntimeTransport } from './transports/runtime-transport.ts';
export { utilityMainTransport } from './transports/utility-main-transport.ts';
export {
  createUtilityRuntimeClient,
  utilityRuntimeClient,
} from './transports/utility-runtime-client.ts';
