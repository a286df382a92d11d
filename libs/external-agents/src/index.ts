export type { AcpAdapter } from './agents/adapters.ts';
export {
  createAcpExternalAgentPort,
  type ExternalAgentPort,
  type ExternalAgentPortOptions,
  type HostMcp,
} from './port.ts';
export { noteMadeInstructions } from './project-settings/made-instructions.ts';
export { acpLoginLaunch } from './requests/login.ts';
