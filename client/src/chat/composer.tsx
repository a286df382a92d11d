import { useEffect, useRef } from 'preact/hooks';
import { acceptedFiles, GivenFiles, giveFiles } from './attachments.tsx';
import { nameOfModel } from './models.ts';
import type { ChatState } from './state.ts';

/** Where the person writes, chooses who answers, and stops what goes on. */
export function Composer({ state }: { readonly state: ChatState }) {
  const field = useRef<HTMLTextAreaElement>(null);
  const chooser = useRef<HTMLInputElement>(null);
  const { value: chat } = state.chat;
  const { value: draft } = state.draft;
  const { value: files } = state.files;
  const { value: chosen } = state.models.chosen;
  const runName = chat?.run.value.name;
  const isWorking = runName === 'working' || runName === 'stopping';
  useEffect(() => field.current!.focus({ preventScroll: true }), [chat]);
  const send = () => void state.send();
  const give = (given: FileList | undefined) => {
    if (!given?.length) return false;
    state.files.value = [...files, ...giveFiles(given)];
    return true;
  };
  return (
    <form
      class="composer"
      onSubmit={(event) => {
        event.preventDefault();
        send();
      }}
      onDragOver={(event) => {
        if (event.dataTransfer?.types.includes('Files')) event.preventDefault();
      }}
      onDrop={(event) => {
        if (give(event.dataTransfer?.files)) event.preventDefault();
      }}
    >
      <GivenFiles
        files={files}
        onRemove={(id) => (state.files.value = files.filter((one) => one.id !== id))}
      />
      <textarea
        ref={field}
        rows={1}
        aria-label="Message"
        placeholder={isWorking ? 'Tell the agent while it works' : 'What should change?'}
        value={draft}
        onInput={({ currentTarget }) => (state.draft.value = currentTarget.value)}
        onPaste={(event) => {
          if (give(event.clipboardData?.files)) event.preventDefault();
        }}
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
        <input
          ref={chooser}
          type="file"
          hidden
          multiple
          accept={acceptedFiles}
          onChange={({ currentTarget }) => {
            give(currentTarget.files ?? undefined);
            currentTarget.value = ''; // else the same file couldn't be chosen again
          }}
        />
        <button
          type="button"
          title="Give the agent photos, pictures or PDFs"
          onClick={() => chooser.current!.click()}
        >
          Attach
        </button>
        {isWorking && (
          <button type="button" disabled={runName === 'stopping'} onClick={() => void state.stop()}>
            Stop
          </button>
        )}
        <button
          type="submit"
          class="main"
          disabled={!(draft.trim() || files.length > 0) || !chosen || !chat}
        >
          Send
        </button>
      </div>
    </form>
  );
}
