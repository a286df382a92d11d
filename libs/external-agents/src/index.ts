export type { AcpAdapter } from './discovery/adapters.ts';
export {
  createAcpExternalAgentPort,
  type ExternalAgentPort,
  type ExternalAgentPortOptions,
  type HostMcp,
} from './port.ts';
