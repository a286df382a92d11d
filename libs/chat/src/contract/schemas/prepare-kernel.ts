/*
 * Describes the tool that downloads or repairs the programs of a kernel; its `kernel` is the name
 * taken from an issue of evaluate_model.
 */
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';

export const prepareKernelTool = defineTool({
  name: 'prepare_kernel',
  description:
    'Download the programs of a kernel, or repair them, when the issues of a model ask for it. This may take ' +
    'minutes. Evaluate the model again afterwards.',
  input: z.object({ kernel: z.string().min(1).describe('The name that the issue tells.') }),
  execution: 'sequential',
  effect: 'kernels',
  isRepeatable: true,
  oldResults: 'kept',
  isForOutsideAgents: true,
  needs: 'kernels',
});
