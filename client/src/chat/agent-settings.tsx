import type { AgentOption, OutsideAgent, OutsideAgents } from './outside-agents.ts';

interface AgentSettingsProps {
  readonly agent: OutsideAgent;
  readonly agents: OutsideAgents;
  /** The options that the agent's session in this chat offers, which may be newer than the agent's own list. */
  readonly options: readonly AgentOption[] | undefined;
}

/** The model and the other settings of an outside agent. */
export function AgentSettings({ agent, agents, options }: AgentSettingsProps) {
  const offered = options ?? ('configOptions' in agent ? agent.configOptions : undefined) ?? [];
  const chosen = agents.settingsOf(agent.id);
  return offered.map((option) => {
    const { id, name } = option;
    if (option.type === 'boolean') {
      const isOn = (chosen[id] ?? option.currentValue) === true;
      return (
        <label key={id}>
          <input
            type="checkbox"
            checked={isOn}
            onChange={({ currentTarget }) => agents.set(agent.id, id, currentTarget.checked)}
          />
          {name}
        </label>
      );
    }
    const values = option.options.flatMap((entry) => ('group' in entry ? entry.options : entry));
    const asked = values.find((one) => one.value === chosen[id])?.value;
    // Nobody gets another model than they chose, so the turn would fail: they have to see why.
    const gone = option.category === 'model' && asked === undefined ? chosen[id] : undefined;
    const value = asked ?? gone ?? option.currentValue;
    return (
      <label key={id}>
        {name}
        <select
          value={String(value)}
          onChange={({ currentTarget }) => agents.set(agent.id, id, currentTarget.value)}
        >
          {gone !== undefined && (
            <option value={String(gone)}>{gone} (not offered any more)</option>
          )}
          {values.map((one) => (
            <option key={one.value} value={one.value} title={one.description ?? undefined}>
              {one.name}
            </option>
          ))}
        </select>
      </label>
    );
  });
}

const reasons: Readonly<Record<string, string>> = {
  CLI_NOT_FOUND: 'isn’t installed on this computer.',
  CLI_TOO_OLD: 'is too old to work with Qiv.',
};

/** What the person should know of the agent before it works, or why it can't. */
export function AgentNotice({ agent }: { readonly agent: OutsideAgent }) {
  if (!('refusal' in agent)) {
    return (
      <p class="notice">
        {agent.displayName} runs with your rights: it can read and change whatever you can.
      </p>
    );
  }
  const { displayName, refusal, fixCommand } = agent;
  return (
    <section class="setup">
      <p>
        {displayName} {reasons[refusal] ?? 'can’t be started here. Qiv’s log tells why.'}
      </p>
      {fixCommand && (
        <>
          <p>Run this in a terminal, then come back:</p>
          <Command text={fixCommand} />
        </>
      )}
    </section>
  );
}

/** A line for a terminal. */
export function Command({ text }: { readonly text: string }) {
  return (
    <div class="command">
      <pre tabIndex={0}>{text}</pre>
      <button type="button" onClick={() => void navigator.clipboard.writeText(text)}>
        Copy
      </button>
    </div>
  );
}
