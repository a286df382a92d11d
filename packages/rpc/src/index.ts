export type {
  CallOptions,
  ChannelClient,
  ChannelClientOptions,
  ListenOptions,
} from './channel-client.ts';
export type { ChannelCloseInfo } from './channel-close.ts';
export type { ChannelPort, TransferList } from './channel-port.ts';
export type {
  CallContext,
  ChannelImplementation,
  ChannelServer,
  ChannelServerOptions,
  DispatchContext,
  TransferEnvelope,
} from './channel-server.ts';
export type {
  ArgumentsOf,
  CallName,
  ListenName,
  NotifyName,
  ProtocolSchemas,
} from './protocol-schemas.ts';
export type { StreamFlowControl } from './stream-flow-control.ts';
export type { ProgressFrame, ResponseFrame, WireError, WireMessage } from './wire-frames.ts';
