export { annotationsOf } from './annotations.ts';
export { rpcFailure } from './answers.ts';
export { cadToolNames, cadToolOf, qivMcpSchemas, type CadToolName } from './cad-tools.ts';
export { McpHttpSessions } from './http-sessions.ts';
export { identityInstruction, serverVersion, type LaunchFacts } from './identity.ts';
export {
  createQivMcpAdapter,
  createServer,
  registerTools,
  type CadToolServerOptions,
  type HostTool,
} from './server.ts';
export type {
  Confirm,
  Dispatch,
  DispatchOptions,
  HostToolCall,
  ToolAnswer,
  ToolRefusal,
} from './tool-call.ts';
export { registerQivMcpViewer } from './viewer/register-viewer.ts';
export type { Presentation, ShownModel, ViewerSupport } from './viewer/viewer.ts';
