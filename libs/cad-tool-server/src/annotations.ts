import type { ToolAnnotations } from '@modelcontextprotocol/sdk/types.js';
import type { AgentTool } from '@zorlen/chat/contract';

/** What outside agents are told of a tool, so that they know when to ask their person. */
export function annotationsOf({ effect, isRepeatable = false }: AgentTool): ToolAnnotations {
  const isReading = effect === 'none';
  return {
    readOnlyHint: isReading,
    // What a machine has made or spoiled stays so. Files and settings come back from the history.
    destructiveHint: effect === 'machine' && !isRepeatable,
    idempotentHint: isReading || isRepeatable,
    openWorldHint: !isReading && effect !== 'artifacts',
  };
}
