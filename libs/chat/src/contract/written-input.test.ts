/*
 * Checks how inputs that models wrote loosely are read against the schemas of the real tools. Each
 * row gives a tool, the written input and the reading expected of it, and one test body serves
 * them all. Where both are the same, the input has to come through unchanged, either because it is
 * acceptable or because it can't be understood.
 */
import type { JsonValue } from '@zorlen/core';
import { expect, test } from 'vitest';
import type { ToolName } from './agent-tools.ts';
import { getProviderFacingToolInputSchemas } from './provider-schemas.ts';
import { readWrittenInput } from './written-input.ts';

/**
 * Only one tool is chosen, so the first schema in the result is the one to read with.
 */
const read = (name: ToolName, input: JsonValue) => {
  const [tool] = getProviderFacingToolInputSchemas({ toolChoice: [name], testingEnabled: true });
  return readWrittenInput(tool!.takenInput, input);
};

const targetFile = 'a';

// The process that reads these also saves what people type. It must neither be busy for minutes nor stumble.
const openQuotes = `[${String.raw`\"`.repeat(1_000_000)}`;
/**
 * The brackets are balanced, so the syntax is valid and only the depth keeps this from being read
 * as a list.
 */
const nestedLists = '['.repeat(20_000) + ']'.repeat(20_000);
/**
 * Stands between two quotes in its test, so an expression that matches a quoted text as a whole
 * would have to take in ten million characters at once.
 */
const longWord = 'a'.repeat(10_000_000);

// A value is dropped when the schema refuses it and it says nothing: offset 0 goes, while offset
// -1 is refused too but says something, so it stays for the tool to reject. An empty `newString`
// is acceptable and remains, but an empty `expectedDigest` isn't and goes. Text is opened up only
// where a list or record is wanted: '[1]' stays a command, while '["/tmp"]' becomes a list for
// `write`.
test.each<[string, ToolName, JsonValue, JsonValue]>([
  [
    'null where a text has to be is no text',
    'edit_file',
    { targetFile, oldString: 'b', newString: null },
    { targetFile, oldString: 'b' },
  ],
  [
    'null in a list is no item',
    'shell',
    { command: 'ls', reason: 'r', write: [null, '/tmp'] },
    { command: 'ls', reason: 'r', write: ['/tmp'] },
  ],
  [
    'null among alternatives is no number',
    'arrange_workbench',
    { views: [{ id: 'v', camera: { kind: 'look', direction: [null, 0, 1] } }] },
    { views: [{ id: 'v', camera: { kind: 'look', direction: [0, 1] } }] },
  ],
  [
    'null in a single question is no question',
    'ask_questions',
    { questions: { question: null } },
    { questions: [{}] },
  ],
  [
    'null is a free value',
    'apply_parameter_operation',
    { targetFile, operation: 'set', edits: [{ pointer: '/a', value: null, unit: null }] },
    { targetFile, operation: 'set', edits: [{ pointer: '/a', value: null }] },
  ],
  [
    'lists come as their text',
    'shell',
    { command: '[1]', reason: 'r', write: '["/tmp"]' },
    { command: '[1]', reason: 'r', write: ['/tmp'] },
  ],
  [
    'lists come as their text in Python',
    'ask_questions',
    { questions: `[{'question': 'Isn\\'t it "5"?', 'options': None}]` },
    { questions: [{ question: `Isn't it "5"?` }] },
  ],
  [
    'a long text in Python is read whole',
    'test_model',
    { files: `['${longWord}']` },
    { files: [longWord] },
  ],
  [
    'a text whose quotes never close is one item',
    'test_model',
    { files: openQuotes },
    { files: [openQuotes] },
  ],
  [
    'a text of lists within lists without an end is one item',
    'test_model',
    { files: nestedLists },
    { files: [nestedLists] },
  ],
  [
    'a text that was cut off is no record',
    'export_model',
    { targetFile, to: 'stl', options: '{"tessellation": ' },
    { targetFile, to: 'stl', options: '{"tessellation": ' },
  ],
  [
    'a text that only begins like a list is one item',
    'test_model',
    { include: '[ab]*.metrova.ts' },
    { include: ['[ab]*.metrova.ts'] },
  ],
  [
    'records come as their text, with nulls in them',
    'ask_questions',
    { questions: '[{"question": "How wide?", "options": null}]' },
    { questions: [{ question: 'How wide?' }] },
  ],
  [
    'fields without a value are filled in',
    'edit_file',
    { targetFile, oldString: 'b', newString: '', replaceAll: false, expectedDigest: '' },
    { targetFile, oldString: 'b', newString: '', replaceAll: false },
  ],
  ['lines are counted from 1', 'read_file', { targetFile, offset: 0, limit: 0 }, { targetFile }],
  [
    'records are filled in with nothing',
    'screenshot',
    { targetFile, section: { plane: '', offset: 0 }, options: {}, view: '' },
    { targetFile, options: {} },
  ],
  [
    'a name that is left empty is no name',
    'arrange_workbench',
    { views: [{ id: 'v', title: '', kernelView: '', hiddenParts: [] }] },
    { views: [{ id: 'v', hiddenParts: [] }] },
  ],
  [
    'a wrong value stays, and is refused',
    'read_file',
    { targetFile, offset: -1 },
    { targetFile, offset: -1 },
  ],
])('%s', (_, name, written, meant) => {
  // The comparison goes by content, so a reading may be the input itself or a new object.
  expect(read(name, written)).toEqual(meant);
});
