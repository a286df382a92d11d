import type { SessionTool } from './loop-tools.ts';

/**
 * Finds a call that a model wrote as text in place of making it, and returns the name of its tool. Small models do so,
 * each in the form that it has learned.
 */
export function writtenCallIn(answer: string, tools: readonly SessionTool[]): string | undefined {
  const said = answer.split('</think>').at(-1)!; // some servers leave the thoughts in the text
  return tools.find((tool) => said.includes(tool.name) && isCalledIn(said, tool))?.name;
}

/** Asks for a field of the tool, too: {"name": "shell", "thickness": 2} may well be a part of the design. */
function isCalledIn(text: string, { name, takenInput }: SessionTool): boolean {
  const { properties = {}, required = [] } = takenInput as {
    readonly properties?: object;
    readonly required?: readonly string[];
  };
  const has = (pattern: string) => new RegExp(pattern, 'm').test(text);
  const field = `(?:${Object.keys(properties).join('|') || '(?!)'})`;
  // create_file(targetFile="a.scad")
  if (has(String.raw`\b${name}\((?:[^)]{0,200}[\s,{])?${field}\s*[:=]`)) return true;
  // "name": "create_file", <function=create_file>, [TOOL_CALLS]create_file, functions.create_file
  if (!has(String.raw`(?:^|["'=<>.\]])${name}\b`)) return false;
  // "targetFile": …, <parameter=targetFile>, <targetFile>, <arg_key>targetFile</arg_key>
  return (
    has(String.raw`["']${field}\\?["']\s*:|=["']?${field}["']?>|<${field}>|>${field}</`) ||
    (required.length === 0 && has(String.raw`"(?:arguments|parameters)"\s*:\s*\{\s*\}`))
  );
}
