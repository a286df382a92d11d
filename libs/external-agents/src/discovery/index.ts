// What agents there are on this computer. Loading it loads nothing of what runs them.
export type { AcpAdapter, AcpDiscovery, AcpRefusal } from '../agents/adapters.ts';
export {
  discoverAcpAgents,
  externalAgentDescriptors,
  type DiscoverOptions,
  type ExternalAgentDescriptor,
  type RefusedAgent,
  type StartableAgent,
} from './discover.ts';
export { acpAgentProfiles, type AcpAgentProfile, type AgentModel } from '../agents/profiles.ts';
