/*
 * Describes the tool that runs a command in a sandbox. The command and the reason are required;
 * whatever the sandbox is to open beyond the project, be it files, folders or hosts, has to be
 * listed in the call, so that leaving a list out asks for nothing more.
 */
import { z } from 'zod';
import { defineTool } from '../agent-tool.ts';

/** The system passes no longer text to a program than about 128 KB. */
const commandBytes = 100_000;

/**
 * Shared by `read` and `write`: up to 20 entries, none of them empty.
 */
const paths = z.array(z.string().min(1).max(4096)).max(20).optional();

/**
 * Programs take their arguments as text that ends at NUL, so a command with one inside could not
 * arrive whole. The length is counted in UTF-8 bytes, not characters: 50,001 times "é" is 100,002
 * bytes and is refused, though its `length` is far below the limit.
 */
export const shellInputSchema = z.object({
  command: z
    .string()
    .min(1)
    .refine((command) => !command.includes('\0'), 'A command cannot hold the character NUL.')
    .refine(
      (command) => new TextEncoder().encode(command).length <= commandBytes,
      'The command is too long. Write it into a file of the project, and run that.',
    )
    .describe('The command, which may have several lines.'),
  cwd: z
    .string()
    .optional()
    .describe(
      'The folder to run it in, as a path from the project folder. Without it, that folder.',
    ),
  reason: z
    .string()
    .min(1)
    .max(1000)
    .describe('Why it has to run, in one plain sentence. The person reads it before they agree.'),
  read: paths.describe('Files and folders outside the project to read, as absolute paths.'),
  write: paths.describe('Folders outside the project to write, as absolute paths.'),
  domains: z
    .array(z.string().min(1).max(253))
    .max(20)
    .optional()
    .describe(
      'Names of the hosts to reach, such as "registry.npmjs.org". Without them, no network.',
    ),
});

export type ShellInput = z.infer<typeof shellInputSchema>;

export const shellTool = defineTool({
  name: 'shell',
  description:
    'Run a command in the project, in a sandbox: it sees the project and the installed tools, but no other files of ' +
    'the person and no network unless you ask for them. Git can be read, not written, and so can what other programs ' +
    'obey, such as .agents and .vscode: use create_file there. The command gets no input, and whatever it leaves ' +
    'running is ended with it. The person may have to agree first; then the run pauses, and you ' +
    'make the same call again once they have answered.',
  input: shellInputSchema,
  execution: 'sequential',
  effect: 'anything',
  oldResults: 'cleared',
  isForOutsideAgents: false,
  needs: 'shell',
});
