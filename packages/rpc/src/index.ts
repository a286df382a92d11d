export {
  answerBridgeCall,
  bridgeAnswerSchema,
  bridgeStreams,
  bridgeWatchReadyFrame,
  createBridgeCall,
  isBridgeWatchReadyFrame,
  type BridgeBroadcast,
  type BridgeCall,
  type BridgeCallOptions,
} from './bridge/bridge-call.ts';
export { serializeBridgeError, type BridgeError } from './bridge/bridge-error.ts';
export { ChannelClosedError, type ChannelCloseInfo } from './channel-close.ts';
export {
  createChannelClient,
  type CallOptions,
  type ChannelClient,
  type ChannelClientOptions,
  type ListenOptions,
} from './client/channel-client.ts';
export { watchLiveness, type Liveness } from './client/liveness.ts';
export {
  wrapMessagePort,
  wrapMessagePortMain,
  type ChannelPort,
  type MainMessagePort,
  type ParentPortMessage,
  type TransferList,
} from './ports/channel-port.ts';
export { relayBridgePorts, type RelayedMessage, type RelayTarget } from './ports/relay-ports.ts';
export { createPushQueue, type PushQueue } from './push-queue.ts';
export {
  byeFlushTimeout,
  createChannelServer,
  defaultKeepaliveInterval,
  type CallContext,
  type ChannelImplementation,
  type ChannelServer,
  type ChannelServerOptions,
  type DispatchContext,
} from './server/channel-server.ts';
export type {
  ArgumentsOf,
  CallName,
  ListenName,
  NotifyName,
  ProtocolSchemas,
} from './wire/protocol-schemas.ts';
export type { StreamFlowControl } from './wire/stream-flow-control.ts';
export type { TransferEnvelope } from './wire/transfer-envelope.ts';
export { extractTransferables } from './wire/transferables.ts';
export type { ProgressFrame, ResponseFrame, WireError, WireMessage } from './wire/wire-frames.ts';
export { validateWireFrame, WireValidationError } from './wire/wire-validation.ts';
