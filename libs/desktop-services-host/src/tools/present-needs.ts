import type { ToolNeed } from '@zorlen/chat/contract';
import { nativeKernelIds } from '@zorlen/desktop-runtime/offered-kernels';
import type { AgentProject } from '../parts.ts';

export type PresentNeeds = Readonly<Partial<Record<ToolNeed, boolean>>>;

/** What there is for the tools of every agent that works in the project. */
export function presentNeeds(
  { history }: Pick<AgentProject, 'history'>,
  machines: object | undefined,
) {
  return {
    history: history !== undefined,
    machines: machines !== undefined,
    kernels: nativeKernelIds.length > 0,
  };
}
