import { closeNotice, notice } from './state.ts';

export function NoticeBar() {
  const { message, action } = notice.value ?? {};
  return (
    <div id="notice" role="alert">
      {message && (
        <>
          <p>{message}</p>
          {action && (
            <button
              type="button"
              onClick={() => {
                closeNotice();
                action.run();
              }}
            >
              {action.title}
            </button>
          )}
          <button type="button" onClick={closeNotice}>
            Close
          </button>
        </>
      )}
    </div>
  );
}
