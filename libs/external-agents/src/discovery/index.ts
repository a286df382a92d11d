// What agents there are on this computer. Loading it loads nothing of what runs them.
export type { AcpAdapter, AcpDiscovery, AcpRefusal } from '../agents/adapters.ts';
export { discoverAcpAgents, externalAgentDescriptors, type DiscoverOptions } from './discover.ts';
export { acpAgentProfiles, type AcpAgentProfile } from '../agents/profiles.ts';
