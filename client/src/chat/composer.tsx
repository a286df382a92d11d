/*
 * Draws the form in which a message is written, given files and sent, together with the choices
 * that apply to it. Draft, files, problem and choices live in the shared ChatState, not in the
 * component: handlers write to it, and the next render reads them back. Sending goes through
 * state.send() from both the Enter key and the form's submit, while files that are dropped, pasted
 * or picked all pass through one helper. The state of the chat's run decides the placeholder and
 * whether Stop is shown.
 */
import { useEffect, useRef } from 'preact/hooks';
import type { Workspace } from '../workspace/workspace.ts';
import { AgentSettings } from './agent-settings.tsx';
import { acceptedFiles, GivenFiles, giveFiles, isPicture } from './attachments.tsx';
import { BranchChoice } from './branch-choice.tsx';
import { BranchFiles } from './branch-files.tsx';
import { CommandChoice } from './command-choice.tsx';
import { nameOfModel } from './models.ts';
import type { AgentOption } from './outside-agents.ts';
import type { ChatState } from './state.ts';

/** Tells agents from models among the choices. */
const agentPrefix = 'agent:';
/** Chooses nobody, but opens the form for it. */
const setUpChoice = 'set-up:';

interface ComposerProps {
  readonly state: ChatState;
  readonly workspace: Workspace;
}

/** Where the person writes, chooses who answers, and stops what goes on. */
export function Composer({ state, workspace }: ComposerProps) {
  const { history } = workspace;
  const field = useRef<HTMLTextAreaElement>(null);
  const chooser = useRef<HTMLInputElement>(null);
  const { value: chat } = state.chat;
  const { value: draft } = state.draft;
  const { value: files } = state.files;
  const { value: model } = state.models.chosen;
  const { value: agent } = state.agents.chosen;
  const models = state.models.list.value?.models ?? [];
  const agents = state.agents.list.value ?? [];
  // The session may belong to another agent than the chosen one, so its options go to
  // AgentSettings only when its agentId matches.
  const session = chat?.session.value;
  const runName = chat?.run.value.name;
  // A run that is stopping still counts as work, so the Stop button stays in view, disabled, until
  // the run has another state.
  const isWorking = runName === 'working' || runName === 'stopping';
  // Runs again when another chat is opened. The focus moves only if the person is at work in the
  // chat, so that it isn't pulled away from elsewhere.
  useEffect(() => {
    if (workspace.isAtWorkIn('chat')) field.current!.focus({ preventScroll: true });
  }, [chat, workspace]);
  const isLooking = state.agents.looking !== undefined;
  // While an agent is being looked for, the name is empty, which selects the “Looking for the
  // agent …” option, whose value is empty too.
  const modelName = model && !isLooking ? nameOfModel(model) : '';
  // A chosen agent goes before a chosen model. The result has to equal the value of one of the
  // options below, or the select can't show it.
  const answererName = agent ? agentPrefix + agent.id : modelName;
  const send = () => void state.send();
  // Tells whether there were files to take. Drop and paste cancel the browser's own handling only
  // then, so pasted text still lands in the field.
  const give = (given: FileList | undefined) => {
    if (!given?.length) return false;
    // A new array, as a signal tells its readers of a change only when it gets another value.
    state.files.value = [...files, ...giveFiles(given)];
    return true;
  };
  return (
    <form
      class="composer"
      onFocusIn={() => history.lookForBranches()}
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load a page.
        event.preventDefault();
        send();
      }}
      onDragOver={(event) => {
        // A browser allows a drop only where dragover is cancelled. Dragged text is left to the
        // browser, which can put it into the field.
        if (event.dataTransfer?.types.includes('Files')) event.preventDefault();
      }}
      onDrop={(event) => {
        if (give(event.dataTransfer?.files)) event.preventDefault();
      }}
    >
      <GivenFiles
        files={files}
        onRemove={(id) => {
          state.files.value = files.filter((one) => one.id !== id);
          state.problem.value = undefined;
        }}
      />
      {files.some(isPicture) && model?.input && !model.input.includes('image') && !agent && (
        <p class="unseen" role="status">
          {model.modelId} doesn’t get pictures, as “Sees pictures” is off for it.{' '}
          <button type="button" onClick={() => (state.models.isSettingUp.value = true)}>
            Change …
          </button>
        </p>
      )}
      {state.mustWait.value && draft.trim() !== '' && (
        <p class="unseen" role="status">
          This agent hears you only between its turns. Send this once it is done.
        </p>
      )}
      <textarea
        ref={field}
        data-takes-focus
        rows={1}
        aria-label="Message"
        placeholder={
          !isWorking
            ? 'What should change?'
            : state.mustWait.value
              ? 'You can send once the agent is done'
              : chat?.isAsking.value
                ? 'Answer the agent'
                : 'Tell the agent while it works'
        }
        value={draft}
        onInput={({ currentTarget }) => {
          state.draft.value = currentTarget.value;
          state.problem.value = undefined;
        }}
        onPaste={(event) => {
          if (give(event.clipboardData?.files)) event.preventDefault();
        }}
        onKeyDown={(event) => {
          // Shift+Enter starts a new line. During composition, as with Japanese input, Enter
          // accepts the suggested word and must not send.
          if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
          event.preventDefault();
          send();
        }}
      />
      {agent && !('refusal' in agent) && (
        <div class="choices settings">
          <AgentSettings
            agent={agent}
            agents={state.agents}
            options={
              session?.agentId === agent.id
                ? (session.configOptions as unknown as readonly AgentOption[])
                : undefined
            }
          />
        </div>
      )}
      <div class="choices">
        {(model || agents.length > 0) && (
          <select
            aria-label="Who answers"
            title="Who answers"
            value={answererName}
            onChange={({ currentTarget }) => {
              const { value } = currentTarget;
              if (value === setUpChoice) {
                // Puts the former answerer back into the select. Nothing about the choice has
                // changed in the state, so a new render can't be relied on to do it, and the
                // set-up entry would stay selected.
                currentTarget.value = answererName;
                state.models.isSettingUp.value = true;
                return;
              }
              const isAgent = value.startsWith(agentPrefix);
              // For an agent with the id “x”, the value “agent:x” loses its first six characters
              // and gives “x”. A model's name gives undefined, which unsets the agent; otherwise
              // the agent would still go before the model chosen next. Choosing an agent leaves
              // the model as it was.
              state.agents.choose(isAgent ? value.slice(agentPrefix.length) : undefined);
              if (!isAgent) state.models.choose(value);
            }}
          >
            {isLooking && <option value="">Looking for the agent …</option>}
            {models.length === 0 && !isLooking && <option value="">Choose who answers</option>}
            {models.map((one) => (
              <option key={nameOfModel(one)}>{nameOfModel(one)}</option>
            ))}
            {agents.length > 0 && (
              <optgroup label="Agents on this computer">
                {agents.map((one) => (
                  <option key={one.id} value={agentPrefix + one.id}>
                    {one.displayName}
                    {'refusal' in one && ' (not ready)'}
                  </option>
                ))}
              </optgroup>
            )}
            <option value={setUpChoice}>Provider …</option>
          </select>
        )}
        <BranchChoice state={state} history={history} isWorking={isWorking} />
        <input
          ref={chooser}
          type="file"
          hidden
          multiple
          accept={acceptedFiles}
          onChange={({ currentTarget }) => {
            // Has to come before the field is cleared, since clearing it takes its files away.
            give(currentTarget.files ?? undefined);
            currentTarget.value = ''; // else the same file couldn't be chosen again
          }}
        />
        <span class="buttons">
          <button
            type="button"
            title="Give the agent photos, pictures or PDFs"
            onClick={() => chooser.current!.click()}
          >
            Attach
          </button>
          {isWorking && (
            <button
              type="button"
              disabled={runName === 'stopping'}
              onClick={() => void state.stop()}
            >
              Stop
            </button>
          )}
          <button
            type="submit"
            class="main"
            disabled={
              !(draft.trim() || files.length > 0) ||
              !state.answerer.value ||
              !chat ||
              state.mustWait.value
            }
          >
            Send
          </button>
        </span>
      </div>
      <BranchFiles state={state} history={history} />
      <CommandChoice state={state} />
    </form>
  );
}
