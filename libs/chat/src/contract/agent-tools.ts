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

/**
 * The tools that models are offered. Providers charge little for a beginning that they have seen, so the order
 * stays as it is, and new tools join at the end.
 */
export const agentTools: readonly AgentTool[] = [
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
