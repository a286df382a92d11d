import type { z } from 'zod';
import type { AgentTool } from './agent-tool.ts';
import { applyParameterOperationTool } from './schemas/apply-parameter-operation.ts';
import { arrangeWorkbenchTool } from './schemas/arrange-workbench.ts';
import { askQuestionsTool } from './schemas/ask-questions.ts';
import { createFileTool } from './schemas/create-file.ts';
import { deleteFileTool } from './schemas/delete-file.ts';
import { editFileTool } from './schemas/edit-file.ts';
import { evaluateModelTool } from './schemas/evaluate-model.ts';
import { exportModelTool } from './schemas/export-model.ts';
import { getParametersTool } from './schemas/get-parameters.ts';
import { globSearchTool } from './schemas/glob-search.ts';
import { grepTool } from './schemas/grep.ts';
import { historyTool } from './schemas/history.ts';
import { installPackagesTool } from './schemas/install-packages.ts';
import { listDirectoryTool } from './schemas/list-directory.ts';
import {
  captureMachineStillTool,
  checkJobTool,
  getMachineTool,
  getPrintProfilesTool,
  listMachinesTool,
  machineActionTool,
  requestJobTool,
  stopMachineTool,
} from './schemas/machine-tools.ts';
import { prepareKernelTool } from './schemas/prepare-kernel.ts';
import { readFileTool } from './schemas/read-file.ts';
import { screenshotTool } from './schemas/screenshot.ts';
import { shellTool } from './schemas/shell.ts';
import { testModelTool } from './schemas/test-model.ts';
import { updateTodosTool } from './schemas/update-todos.ts';
import { useSkillTool } from './schemas/use-skill.ts';
import { webBrowserTool } from './schemas/web-browser.ts';
import { webSearchTool } from './schemas/web-search.ts';

// Providers charge little for a beginning that they have seen, so the order stays as it is, and new tools join at the
// end.
const tools = [
  readFileTool,
  createFileTool,
  editFileTool,
  deleteFileTool,
  listDirectoryTool,
  globSearchTool,
  grepTool,
  evaluateModelTool,
  screenshotTool,
  exportModelTool,
  getParametersTool,
  applyParameterOperationTool,
  arrangeWorkbenchTool,
  askQuestionsTool,
  updateTodosTool,
  historyTool,
  useSkillTool,
  installPackagesTool,
  webSearchTool,
  webBrowserTool,
  shellTool,
  testModelTool,
  listMachinesTool,
  getMachineTool,
  machineActionTool,
  stopMachineTool,
  getPrintProfilesTool,
  requestJobTool,
  checkJobTool,
  captureMachineStillTool,
  prepareKernelTool,
];

type Tool = (typeof tools)[number];
export type ToolName = Tool['name'];
export type ToolProcedure = Extract<Tool, { readonly procedure: string }>['procedure'];
/** What a procedure is called with: what its tool has checked. */
export type ProcedureInput<Name extends ToolProcedure> = InputOf<
  Extract<Tool, { readonly procedure: Name }>
>;
type InputOf<Called extends Tool> = z.output<Called['input']> &
  (Called extends { readonly takesCallId: true } ? { readonly toolCallId: string } : unknown);
/** The tools that watch and drive machines. */
export type MachineToolName = Extract<Tool, { readonly needs: 'machines' }>['name'];

/** The tools that models are offered. Whoever treats some of them in another way asks for what they state here. */
export const agentTools: readonly AgentTool<ToolName>[] = tools;

const toolsByName: ReadonlyMap<string, AgentTool<ToolName>> = new Map(
  agentTools.map((tool) => [tool.name, tool]),
);

/** Returns the tool that a call names. There is none of that name when the call is another agent's. */
export function agentToolNamed(name: string): AgentTool<ToolName> | undefined {
  return toolsByName.get(name);
}

export function isMachineTool(name: string): name is MachineToolName {
  return agentToolNamed(name)?.needs === 'machines';
}

type CamelCase<Name extends string> = Name extends `${infer Word}_${infer Rest}`
  ? `${Word}${Capitalize<CamelCase<Rest>>}`
  : Name;

/** The names by which models call the tools, such as "read_file" for `readFile`. */
export const toolNames = Object.fromEntries(
  agentTools.map(({ name }) => [camelCased(name), name]),
) as { readonly [Name in ToolName as CamelCase<Name>]: Name };

function camelCased(name: string): string {
  return name.replaceAll(/_(.)/g, (_, letter: string) => letter.toUpperCase());
}
