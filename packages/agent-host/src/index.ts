export { AgentLauncher, type AgentLauncherOptions } from './channel/launcher.ts';
export {
  serveAgentChannel,
  type AgentChannelOptions,
  type ProjectRevisions,
} from './channel/serve.ts';
export { fundedCalls } from './gateway/billing.ts';
export type { ModelGatewayTransport } from './gateway/model-request.ts';
export type { TurnEngines } from './host/prepare-runs.ts';
export type { OpenImageConverter } from './host/store-uploads.ts';
export type { ObservedTurn } from './log/observe-turns.ts';
export { createNodeAttachmentReader, type ChatAttachments } from './store/attachments.ts';
export { chatFolderOf } from './store/chat-folder.ts';
export { createNodeChatStore, type ChatStore } from './store/chat-store.ts';
export { normalizeImageAttachment } from './host/image-admission.ts';
export { materializeAttachments } from './session/materialize.ts';
export { createAgentEngine, type AgentEngineOptions } from './session/agent-engine.ts';
