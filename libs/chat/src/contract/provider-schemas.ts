import { isPlainRecord, type JsonObject, type PlainRecord } from '@zorlen/core';
import { z } from 'zod';
import type { AgentTool } from './agent-tool.ts';
import { agentTools, toolNames, type ToolName } from './agent-tools.ts';

export interface ProviderFacingTool extends Pick<AgentTool, 'description' | 'execution'> {
  readonly toolName: ToolName;
  readonly toolPartType: `tool-${ToolName}`;
  /** JSON Schema, as providers take it. */
  readonly schema: JsonObject;
  /** JSON Schema of all that the tool itself takes. Calls are held against it. */
  readonly takenInput: JsonObject;
}

export interface ProviderFacingOptions {
  /** A list names the only tools to offer. */
  readonly toolChoice?: string | readonly string[] | undefined;
  readonly testingEnabled?: boolean;
  /** Whether the model in use can work with a tool. */
  readonly modelSupport?: (toolName: ToolName) => boolean;
}

/** The tools to offer to a model, in the same order each time. */
export function getProviderFacingToolInputSchemas({
  toolChoice,
  testingEnabled = false,
  modelSupport = () => true,
}: ProviderFacingOptions = {}): ProviderFacingTool[] {
  const offered = agentTools.filter(
    ({ name }) =>
      (testingEnabled || name !== toolNames.testModel) &&
      modelSupport(name) &&
      (!Array.isArray(toolChoice) || toolChoice.includes(name)),
  );
  return offered.map(providerFacing);
}

function providerFacing(tool: AgentTool<ToolName>): ProviderFacingTool {
  const { name, description, execution } = tool;
  return {
    toolName: name,
    toolPartType: `tool-${name}`,
    description,
    execution,
    ...schemas.getOrInsertComputed(tool, (known) => ({
      schema: inputSchemaOf(known),
      takenInput: takenInputOf(known),
    })),
  };
}

const schemas = new WeakMap<AgentTool, Pick<ProviderFacingTool, 'schema' | 'takenInput'>>();

function takenInputOf({ input }: AgentTool): JsonObject {
  const { $schema: _, ...schema } = z.toJSONSchema(input, { io: 'input' });
  return schema as JsonObject;
}

function inputSchemaOf({ input }: AgentTool): JsonObject {
  const { $schema: _, ...schema } = z.toJSONSchema(input, {
    io: 'input',
    target: 'draft-7',
    override: ({ jsonSchema }) => simplify(jsonSchema as PlainRecord),
  });
  normalizeTupleItems(schema);
  tellTypesApart(schema);
  return schema as JsonObject;
}

const LONGEST_TEXT = 1000; // some servers make a grammar of the schema, and refuse to repeat a letter more often

const plainValue = [
  { type: 'string' },
  { type: 'number' },
  { type: 'boolean' },
  { type: 'object' },
];
const list = (items: readonly object[]) => ({ type: 'array', items: { anyOf: items } });
const anyValue = [...plainValue, list([...plainValue, list(plainValue)])]; // points come as lists in a list

/** Leaves out what some provider refuses. The tools check their input themselves. */
function simplify(schema: PlainRecord): void {
  delete schema.readOnly; // that is said of TypeScript's types
  delete schema.pattern;
  if (Number(schema.maxLength) > LONGEST_TEXT) delete schema.maxLength;
  const { const: only, oneOf } = schema;
  if (only !== undefined) {
    delete schema.const;
    schema.enum = [only];
  }
  if (oneOf) {
    delete schema.oneOf; // these choices exclude each other anyway
    schema.anyOf = oneOf;
  }
  if (Object.keys(schema).every((key) => key === 'description')) schema.anyOf = anyValue;
}

/** Some providers refuse tuples. Those whose items are all alike can be told without one. */
export function normalizeTupleItems(schema: unknown): void {
  if (Array.isArray(schema)) return schema.forEach(normalizeTupleItems);
  if (!isPlainRecord(schema)) return;
  const { items } = schema;
  if (Array.isArray(items)) {
    const isUniform = new Set(items.map((item) => JSON.stringify(item))).size === 1;
    if (!isUniform || (schema.additionalItems ?? false) !== false) {
      throw new Error('Provider tool schema has a tuple that cannot use one items schema');
    }
    delete schema.additionalItems;
    Object.assign(schema, { items: items[0], minItems: items.length, maxItems: items.length });
  }
  Object.values(schema).forEach(normalizeTupleItems);
}

/** Some providers take only one type in each place, and nothing beside a list of alternatives. */
function tellTypesApart(schema: unknown): void {
  if (Array.isArray(schema)) return schema.forEach(tellTypesApart);
  if (!isPlainRecord(schema)) return;
  const { type, description } = schema;
  if (Array.isArray(type)) {
    delete schema.type;
    schema.anyOf = type.map((one: unknown) => ({ type: one }));
  }
  if (Array.isArray(schema.anyOf) && description !== undefined) {
    delete schema.description;
    schema.anyOf = schema.anyOf.map((one: object) => ({ description, ...one }));
  }
  Object.values(schema).forEach(tellTypesApart);
}
