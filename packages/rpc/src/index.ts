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
} from './bridge-call.ts';
export { serializeBridgeError, type BridgeError } from './bridge-error.ts';
export {
  createChannelClient,
  type CallOptions,
  type ChannelClient,
  type ChannelClientOptions,
  type ListenOptions,
} from './channel-client.ts';
export { ChannelClosedError, type ChannelCloseInfo } from './channel-close.ts';
export {
  wrapMessagePort,
  wrapMessagePortMain,
  type ChannelPort,
  type MainMessagePort,
  type TransferList,
} from './channel-port.ts';
export {
  byeFlushTimeout,
  createChannelServer,
  defaultKeepaliveInterval,
  type CallContext,
  type ChannelImplementation,
  type ChannelServer,
  type ChannelServerOptions,
  type DispatchContext,
  type TransferEnvelope,
} from './channel-server.ts';
export type {
  ArgumentsOf,
  CallName,
  ListenName,
  NotifyName,
  ProtocolSchemas,
} from './protocol-schemas.ts';
export { createPushQueue, type PushQueue } from './push-queue.ts';
export { relayBridgePorts, type RelayedMessage, type RelayTarget } from './relay-ports.ts';
export type { StreamFlowControl } from './stream-flow-control.ts';
export { extractTransferables } from './transferables.ts';
export type { ProgressFrame, ResponseFrame, WireError, WireMessage } from './wire-frames.ts';
export { WireValidationError } from './wire-validation.ts';
