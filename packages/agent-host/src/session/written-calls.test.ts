/*
 * Tries `writtenCallIn` on texts from both sides: notations in which a model may write a call, and
 * prose or designs that merely mention a tool or a field. The patterns are built from the
 * contract's own tools. A text counts when a tool's name stands where a call would have it,
 * together with a field of that tool or with empty arguments.
 */
import { getProviderFacingToolInputSchemas } from '@zorlen/chat/contract';
import { expect, test } from 'vitest';
import { writtenCallIn } from './written-calls.ts';

const tools = getProviderFacingToolInputSchemas({ testingEnabled: true }).map(
  ({ toolName: name, schema: inputSchema, ...tool }) => {
    // Only the name and the schema are renamed. `takenInput`, from which the fields are read, has
    // to come through the spread.
    return { name, inputSchema, ...tool, isUsable: true };
  },
);
const input = '{"targetFile": "a.scad", "content": "cube(5);\\n"}';

// Nothing is parsed as JSON, so single quotes, escaped quotes and a call cut off in the middle
// count too. One known field is enough.
test.each([
  `{"name": "create_file", "arguments": ${input}}`,
  `I create it:\n\`\`\`json\n{\n  "name": "create_file",\n  "parameters": ${input}\n}\n\`\`\``,
  `{"arguments": ${input}, "name": "create_file"}`,
  `{"type": "function", "function": {"name": "create_file", "arguments": ${JSON.stringify(input)}}}`,
  `{"function": "create_file", "args": ${input}}`,
  `{"tool": "create_file", "input": {"path": "a.scad", "content": "cube(5);"}}`,
  `{'name': 'create_file', 'arguments': {'targetFile': 'a.scad'}}`,
  `<tool_call>\n{"name": "create_file", "arguments": {"targetFile": "a.scad", "content": "cube(`,
  '<function=create_file><parameter=targetFile>a.scad</parameter></function>',
  `<function=create_file>${input}</function>`,
  '<invoke name="create_file">\n<parameter name="targetFile">a.scad</parameter>\n</invoke>',
  '<create_file>\n<targetFile>a.scad</targetFile>\n</create_file>',
  '<tool_call>create_file\n<arg_key>targetFile</arg_key><arg_value>a.scad</arg_value>',
  `[TOOL_CALLS]create_file${input}`,
  `[TOOL_CALLS]create_file[ARGS]${input}`,
  `[TOOL_CALLS] [{"name": "create_file", "arguments": ${input}}]`,
  `functions.create_file:0<|tool_call_argument_begin|>${input}`,
  `create_file\n\`\`\`json\n${input}\n\`\`\``,
  '```tool_code\ncreate_file(targetFile="a.scad", content="cube(5);")\n```',
  'print(create_file({ targetFile: "a.scad" }))',
  '[create_file(path="a.scad", content="cube(5);")]',
  `<think>I need a file.</think>{"name": "create_file", "arguments": ${input}}`,
])('finds the call in %s', (text) => {
  expect(writtenCallIn(text, tools)).toBe('create_file');
});

test('finds a call of a tool that takes nothing', () => {
  // Without fields the field pattern can match nothing, so the empty `arguments` object alone
  // decides.
  const call = '{"name": "list_machines", "arguments": {}}';
  expect(writtenCallIn(call, tools)).toBe('list_machines');
});

// A space before the name, as in "with create_file", or between name and bracket, as in "shell (2
// mm)", speaks against a call. `shell(box, …)` has the form of one, but its arguments are no
// fields of the tool. The last text names its tool only before `</think>`, which is cut away.
test.each([
  'I created a.scad with create_file. Its content: a cube.',
  'The file has the fields "targetFile": none.',
  '{"name": "shell", "parameters": {"thickness": 2}}',
  'KCL hollows a body by `shell(box, faces = [END], thickness = 2)`.',
  'I hollowed the shell (2 mm). One reason: it weighs less.',
  'The history (from: May, to: June) tells of it.',
  'Run it yourself:\n\n    shell\n\n{"name": "x", "thickness": 2}',
  '<think>I could call create_file(targetFile="a.scad").</think>Which size shall it have?',
])('takes %s for no call', (text) => {
  expect(writtenCallIn(text, tools)).toBeUndefined();
});
