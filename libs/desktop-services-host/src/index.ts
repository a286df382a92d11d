export { openProjectAgent } from './agent/open-project-agent.ts';
export { outsideAgents } from './agent/outside-agents.ts';
export { ownAgent } from './agent/own-agent.ts';
export { openToolEndpoint } from './tools/open-tool-endpoint.ts';
export { createPermissionHost } from './tools/permissions/permission-host.ts';
export { createPermissionStore } from './tools/permissions/permission-store.ts';
export { agentSessionKey, type EntryReport, type ParameterCall } from './agent-channel.ts';
export type {
  AgentConfiguration,
  AgentHost,
  AgentProject,
  HostServices,
  MachinesPart,
  PermissionsPart,
  RunCheckout,
  ServicesHostParts,
  TerminalsPart,
  UseFileSystem,
} from './parts.ts';
export { createMachinesPart, type DesktopMachines } from './machines/machines-part.ts';
export { openRevisions } from './project-host/open-revisions.ts';
export { ProjectCheckouts } from './project-host/project-checkouts.ts';
export { createShellCheckouts } from './project-host/shell-checkouts.ts';
export { openShell, type HostShell, type OpenShellOptions } from './shell/open-shell.ts';
export { createServicesHost, type ServicesHostOptions } from './services-host.ts';
export { startServicesHost, type ServicesParentPort } from './start-services-host.ts';
