import { useEffect, useRef } from 'preact/hooks';
import { nameOfModel } from './models.ts';
import type { ChatState } from './state.ts';

/** Where the person writes, chooses who answers, and stops what goes on. */
export function Composer({ state }: { readonly state: ChatState }) {
  const field = useRef<HTMLTextAreaElement>(null);
  const { value: chat } = state.chat;
  const { value: draft } = state.draft;
  const { value: chosen } = state.models.chosen;
  const runName = chat?.run.value.name;
  const isWorking = runName === 'working' || runName === 'stopping';
  useEffect(() => field.current!.focus({ preventScroll: true }), [chat]);
  const send = () => void state.send();
  return (
    <form
      class="composer"
      onSubmit={(event) => {
        event.preventDefault();
        send();
      }}
    >
      <textarea
        ref={field}
        rows={1}
        aria-label="Message"
        placeholder={isWorking ? 'Tell the agent while it works' : 'What should change?'}
        value={draft}
        onInput={({ currentTarget }) => (state.draft.value = currentTarget.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
          event.preventDefault();
          send();
        }}
      />
      <div class="choices">
        {chosen && (
          <select
            aria-label="Model"
            title="Who answers"
            value={nameOfModel(chosen)}
            onChange={({ currentTarget }) => state.models.choose(currentTarget.value)}
          >
            {state.models.list.value!.models.map((model) => (
              <option key={nameOfModel(model)}>{nameOfModel(model)}</option>
            ))}
          </select>
        )}
        <span class="rest" />
        {isWorking && (
          <button type="button" disabled={runName === 'stopping'} onClick={() => void state.stop()}>
            Stop
          </button>
        )}
        <button type="submit" class="main" disabled={!draft.trim() || !chosen}>
          Send
        </button>
      </div>
    </form>
  );
}
