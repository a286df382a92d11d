/*
 * Describes the tool that shows the steps of the agent's work. Each call carries the whole list,
 * so a step that is left out is gone.
 */
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';

const todoStates = ['open', 'doing', 'done'] as const;

/**
 * An empty list is valid and clears the steps.
 */
export const updateTodosInputSchema = z.object({
  todos: z
    .array(
      z.object({
        text: z.string().min(1).describe('A step in a few words, such as "Round the corners".'),
        state: z.enum(todoStates),
      }),
    )
    .max(50)
    .describe('The whole list, in order. It takes the place of the one before it.'),
});

export type Todo = z.infer<typeof updateTodosInputSchema>['todos'][number];

export const updateTodosTool = defineTool({
  name: 'update_todos',
  description:
    'Show the person the steps of your work and how far you are. Use it for work of three steps or more, and ' +
    'update it as soon as a step is done.',
  input: updateTodosInputSchema,
  execution: 'parallel',
  effect: 'none',
  oldResults: 'kept',
  isForOutsideAgents: false,
  procedure: 'updateTodos',
});
