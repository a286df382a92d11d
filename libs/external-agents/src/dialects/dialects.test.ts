/*
 * Checks the dialects of Codex, Grok and Claude through openDialect, as a session would use them.
 * Calls of served tools and Claude's usage limit are read from single messages. Grok's dialect
 * keeps state, so its tests open one instance and the order of notices, choices and configurations
 * within them matters.
 */
import type { SessionConfigOption } from '@agentclientprotocol/sdk';
import { expect, test } from 'vitest';
import { normalizedQivMcpCall } from '../projection/qiv-mcp-call.ts';
import { openDialect } from './open-dialect.ts';

const dialectOf = (id: string) => openDialect({ id, displayName: id });

test('recognises calls of Qiv’s own tools in the words of each agent', () => {
  const given = { targetFile: 'plate.ts' };
  const calls = {
    codex: {
      rawInput: { server: 'qiv', tool: 'evaluate_model', arguments: given },
      _meta: { is_mcp_tool_call: true },
    },
    grok: {
      rawInput: { tool_name: 'qiv__evaluate_model', tool_input: given },
      _meta: { 'x.ai/tool': { name: 'use_tool', namespace: 'grok_build' } },
    },
    claude: {
      rawInput: given,
      _meta: { claudeCode: { toolName: 'mcp__qiv__evaluate_model' } },
    },
  };
  for (const [id, call] of Object.entries(calls)) {
    const found = { toolName: 'evaluate_model', arguments: given };
    expect(normalizedQivMcpCall(call, 'qiv', dialectOf(id)), id).toEqual(found);
    // The same call must not be taken for one of a server with another name.
    expect(normalizedQivMcpCall(call, 'other', dialectOf(id)), id).toBeUndefined();
  }
  // Claude begins a call before it has written what the tool is given.
  const early = { ...calls.claude, rawInput: {} };
  // The empty input must not pass for real arguments. toEqual overlooks keys that are undefined,
  // so the arguments may be absent or undefined here.
  expect(normalizedQivMcpCall(early, 'qiv', dialectOf('claude'))).toEqual({
    toolName: 'evaluate_model',
  });
});

test('knows from Claude when its usage limit ends', () => {
  const told = { status: 'rejected', resetsAt: 1_900_000_000, rateLimitType: 'five_hour' };
  const limit = dialectOf('claude').limitIn!({ '_claude/rateLimit': told });
  expect(limit).toEqual({ resetsAt: 1_900_000_000, window: 'five_hour' });
});

test('shows what Grok was told, also after it has offered its options anew', async () => {
  const grok = dialectOf('grok');
  // 1.0.52 is the lowest version for which the controls are shown.
  grok.greeted!({ protocolVersion: 1, _meta: { grokShell: true, agentVersion: '1.0.52' } });
  grok.notice!('_x.ai/settings', { autoPermissionModeAvailable: true });
  const shown = () => {
    const offered: SessionConfigOption[] = [];
    return grok.options!(offered).map(({ currentValue }) => currentValue);
  };
  // The values come in the order of the controls: permissions first, then planning.
  expect(shown()).toEqual(['ask', false]);

  const modes: string[] = [];
  const configure = (planning: boolean) =>
    grok.configureMode!(
      { 'qiv.grok.planning': planning },
      { modeId: undefined, set: async (modeId) => void modes.push(modeId) },
    );
  await configure(false);
  await configure(true);
  grok.choose!('qiv.grok.permissions', 'auto');
  expect(shown()).toEqual(['auto', true]);
  await configure(false);
  expect(shown()).toEqual(['auto', false]);
  // Three configurations make two changes of mode: the first asks for no planning where none was
  // on, so nothing is set. The session's modeId stays undefined throughout, so the dialect itself
  // must remember that it had turned planning on.
  expect(modes).toEqual(['plan', 'default']);
});

test('shows the model that was chosen, though Grok told of another one before', () => {
  const grok = dialectOf('grok');
  const availableModels = [{ modelId: 'small' }, { modelId: 'large' }];
  const shown = (currentValue: string) => {
    const model = { type: 'select', id: 'm', name: 'Model', category: 'model' } as const;
    const [option] = grok.options!([{ ...model, currentValue, options: [] }]);
    return option;
  };
  grok.notice!('_x.ai/models', { availableModels, currentModelId: 'small' });
  expect(shown('')).toMatchObject({ currentValue: 'small', options: [{}, { value: 'large' }] });
  expect(shown('large')).toMatchObject({ currentValue: 'large', options: [{}, {}] });
  grok.notice!('_x.ai/models', { availableModels, currentModelId: 'small' });
  // The report is the same as the first, but it came after the choice of "large", so it wins. What
  // counts is which was told last, not whether the report differs.
  expect(shown('large')).toMatchObject({ currentValue: 'small' });
});
