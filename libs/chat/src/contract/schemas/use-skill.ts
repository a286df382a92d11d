/*
 * Describes the tool that reads one skill by its name.
 */
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';

/**
 * The schema asks for a non-empty name and no more; whether there is such a skill shows when the
 * call is carried out.
 */
export const useSkillInputSchema = z.object({
  skillName: z.string().min(1).describe('The name of the skill, as the list of skills has it.'),
});

export const useSkillTool = defineTool({
  name: 'use_skill',
  description:
    'Read a skill: how a kind of work is done here, with examples that work. Read the one for a modelling language ' +
    'before you write in it. The answer may name further files, which read_file opens.',
  input: useSkillInputSchema,
  execution: 'parallel',
  effect: 'none',
  oldResults: 'kept',
  isForOutsideAgents: false,
  procedure: 'useSkill',
});
