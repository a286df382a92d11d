/*
 * Renders the status twice from one list: as a live region for screen readers, and as visible
 * lines whose words are hidden from them while the buttons stay reachable.
 */
import type { Status, StatusText } from './status.ts';

/** Screen readers say the sentence that changes, but not each second that passes, and also what others see elsewhere. */
export function StatusLine({ status }: { readonly status: Status }) {
  // The other ids are numbers, so “model” can't clash with them as a key. Stable keys keep
  // unchanged paragraphs in place, and they aren't said again.
  const texts = [{ id: 'model', ...status.ofModel.value }, ...status.ofOthers.value];
  return (
    <>
      <div class="spoken" role="status" aria-atomic="false">
        {texts.map(({ id, message, spoken = message, warnings = [] }) => (
          <p key={id}>{[spoken, ...warnings].join(' ')}</p>
        ))}
      </div>
      <div class="status">
        {texts.map((text) => (
          <Line key={text.id} text={text} />
        ))}
      </div>
    </>
  );
}

function Line({ text: { message, actions = [], warnings = [] } }: { readonly text: StatusText }) {
  return (
    <div>
      <span aria-hidden="true">{message}</span>
      {warnings.map((warning) => (
        <p key={warning} class="warning" aria-hidden="true">
          {warning}
        </p>
      ))}
      {actions.map(({ title, run }) => (
        <button key={title} type="button" onClick={run}>
          {title}
        </button>
      ))}
    </div>
  );
}
