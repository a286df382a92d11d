import type { Status, StatusText } from './status.ts';

export function StatusLine({ status }: { readonly status: Status }) {
  return (
    <div class="status" role="status">
      <Line text={status.ofModel.value} />
      <Line text={status.ofOthers.value} />
    </div>
  );
}

function Line({ text: { message, action } }: { readonly text: StatusText }) {
  return (
    <div>
      {message}
      {action && (
        <button type="button" onClick={() => action.run()}>
          {action.title}
        </button>
      )}
    </div>
  );
}
