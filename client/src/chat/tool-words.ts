// How people are told of what the agent's tools do.

import type { ToolName } from '@zorlen/chat/contract';
import { getOwn, isPlainRecord, type JsonValue } from '@zorlen/core';

export interface CallWords {
  /** The verb while the tool runs. */
  readonly doing: string;
  readonly done: string;
  /** For a call that the person was asked about, and that is made again. */
  readonly asked: string;
  /** For a call that came to nothing. */
  readonly failed: string;
  /** The file, address or words that the tool works on. */
  readonly object: string;
}

type WordsOfTool = readonly [doing: string, done: string, infinitive: string, field: string];

const words: Readonly<Record<ToolName, WordsOfTool>> = {
  read_file: ['Reading', 'Read', 'read', 'targetFile'],
  create_file: ['Writing', 'Wrote', 'write', 'targetFile'],
  edit_file: ['Editing', 'Edited', 'edit', 'targetFile'],
  delete_file: ['Deleting', 'Deleted', 'delete', 'targetFile'],
  list_directory: ['Listing', 'Listed', 'list', 'path'],
  glob_search: ['Looking for', 'Looked for', 'look for', 'pattern'],
  grep: ['Searching for', 'Searched for', 'search for', 'pattern'],
  evaluate_model: ['Building', 'Built', 'build', 'targetFile'],
  screenshot: ['Looking at', 'Looked at', 'look at', 'targetFile'],
  export_model: ['Exporting', 'Exported', 'export', 'targetFile'],
  get_parameters: [
    'Reading the values of',
    'Read the values of',
    'read the values of',
    'targetFile',
  ],
  apply_parameter_operation: [
    'Changing a value of',
    'Changed a value of',
    'change a value of',
    'targetFile',
  ],
  arrange_workbench: ['Arranging the window', 'Arranged the window', 'arrange the window', ''],
  ask_questions: ['Asking you', 'Asked you', 'ask you', 'questions'],
  shell: ['Running', 'Ran', 'run', 'command'],
  use_skill: ['Reading the skill', 'Read the skill', 'read the skill', 'skillName'],
  test_model: ['Testing', 'Tested', 'test', ''],
  install_packages: ['Installing packages', 'Installed packages', 'install packages', ''],
  prepare_kernel: ['Preparing', 'Prepared', 'prepare', 'kernel'],
  web_search: ['Searching the web for', 'Searched the web for', 'search the web for', 'query'],
  web_browser: ['Reading pages of the web', 'Read pages of the web', 'read pages of the web', ''],
  history: ['Reading the history', 'Read the history', 'read the history', ''],
  update_todos: ['Planning', 'Planned the steps', 'plan the steps', ''],
  list_machines: ['Looking for machines', 'Looked for machines', 'look for machines', ''],
  get_machine: [
    'Looking at the machine',
    'Looked at the machine',
    'look at the machine',
    'machineId',
  ],
  machine_action: ['Using a machine:', 'Used a machine:', 'use a machine:', 'action'],
  stop_machine: ['Stopping the machine', 'Stopped the machine', 'stop the machine', 'machineId'],
  get_print_profiles: ['Reading how it prints', 'Read how it prints', 'read how it prints', ''],
  request_job: [
    'Preparing a job for the machine',
    'Prepared a job for the machine',
    'prepare a job for the machine',
    '',
  ],
  check_job: [
    'Trying a job for the machine',
    'Tried a job for the machine',
    'try a job for the machine',
    '',
  ],
  capture_machine_still: [
    'Looking through the camera of',
    'Looked through the camera of',
    'look through the camera of',
    'machineId',
  ],
};

/** Tools of other agents are told in those agents' words. */
export function wordsOfCall(toolName: string, input: JsonValue, title?: string): CallWords {
  const told = getOwn<WordsOfTool>(words, toolName);
  if (!told) {
    if (title) return { doing: '', done: '', asked: '', failed: 'Failed:', object: title };
    const object = toolName.replaceAll('_', ' ');
    const asked = 'Asked to call';
    return { doing: 'Calling', done: 'Called', asked, failed: 'Couldn’t call', object };
  }
  const [doing, done, infinitive, field] = told;
  const value = isPlainRecord(input) ? input[field] : undefined;
  const object = typeof value === 'string' ? value : questionsIn(value);
  return {
    doing,
    done,
    asked: `Asked to ${infinitive}`,
    failed: `Couldn’t ${infinitive}`,
    object: object || (field === 'path' ? 'the project' : ''),
  };
}

function questionsIn(value: JsonValue | undefined): string {
  const questions = Array.isArray(value) ? value.filter(isPlainRecord) : [];
  return questions.flatMap(({ question }) => question ?? []).join(' ');
}

const MAX_CHARACTERS = 20_000; // of one text; longer ones nobody reads here

/** What a tool was given or answered, for those who want to know exactly. */
export function textOfValue(value: JsonValue): string {
  const text = typeof value === 'string' ? value : (contentOf(value) ?? asLines(value));
  const more = text.length - MAX_CHARACTERS;
  return more > 0 ? `${text.slice(0, MAX_CHARACTERS)}\n… ${more} more characters` : text;
}

/** The text of a file that was read, without what surrounds it. */
function contentOf(value: JsonValue): string | undefined {
  return isPlainRecord(value) && typeof value.content === 'string' ? value.content : undefined;
}

/** JSON, less what only machines read, with the line breaks of its texts. */
function asLines(value: JsonValue): string {
  const isNoise = (key: string) => ['success', 'revision', 'sourceRevision'].includes(key);
  const json = JSON.stringify(value, (key, member) => (isNoise(key) ? undefined : member), 2);
  return json.replaceAll('\\n', '\n').replaceAll('\\"', '"');
}
