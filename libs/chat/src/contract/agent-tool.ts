import type { z } from 'zod';
import type { ToolName } from './tool-names.ts';

/** A tool as the model gets to know it. */
export interface AgentTool<Input extends z.ZodType = z.ZodType> {
  readonly name: ToolName;
  readonly description: string;
  readonly input: Input;
  /**
   * "sequential" tools change something, or tell of the files as a whole: they run alone, after all calls before them
   * in the answer. The others may run side by side, but no earlier than a "sequential" call that stands before them.
   */
  readonly execution: 'sequential' | 'parallel';
}

export function defineTool<Input extends z.ZodType>(tool: AgentTool<Input>): AgentTool<Input> {
  return tool;
}
