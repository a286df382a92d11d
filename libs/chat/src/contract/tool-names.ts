/** The names by which models call the tools. */
export const toolNames = {
  readFile: 'read_file',
  createFile: 'create_file',
  editFile: 'edit_file',
  deleteFile: 'delete_file',
  listDirectory: 'list_directory',
  globSearch: 'glob_search',
  grep: 'grep',
  evaluateModel: 'evaluate_model',
  testModel: 'test_model',
  screenshot: 'screenshot',
  exportModel: 'export_model',
  getParameters: 'get_parameters',
  applyParameterOperation: 'apply_parameter_operation',
  arrangeWorkbench: 'arrange_workbench',
  history: 'history',
  useSkill: 'use_skill',
  installPackages: 'install_packages',
  askQuestions: 'ask_questions',
  updateTodos: 'update_todos',
  shell: 'shell',
  webSearch: 'web_search',
  webBrowser: 'web_browser',
  prepareKernel: 'prepare_kernel',
} as const;

/**
 * Built from the values, so 'read_file' belongs to it and 'readFile' doesn't. Without `as const`
 * on the lists it would widen to string.
 */
export type ToolName = (typeof toolNames)[keyof typeof toolNames] | MachineToolName;

/** The tools that watch and drive machines. */
export const machineToolNames = [
  'list_machines',
  'get_machine',
  'machine_action',
  'stop_machine',
  'get_print_profiles',
  'request_job',
  'check_job',
  'capture_machine_still',
] as const;

/**
 * Derived from the list, so a name added there reaches both this type and the check below.
 */
export type MachineToolName = (typeof machineToolNames)[number];

export function isMachineTool(name: string): name is MachineToolName {
  // The cast is needed because `includes` on a list of literals takes only those literals, and
  // `name` may be any string. The match is exact, letter case included.
  return (machineToolNames as readonly string[]).includes(name);
}
