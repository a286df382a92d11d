import { closeNotice, notice } from './state.ts';

export function NoticeBar() {
  const { message, actions = [] } = notice.value ?? {};
  return (
    <div id="notice" role="alert">
      {message && (
        <>
          <p>{message}</p>
          {actions.map(({ title, run }) => (
            <button
              type="button"
              key={title}
              onClick={() => {
                closeNotice();
                run();
              }}
            >
              {title}
            </button>
          ))}
          <button type="button" onClick={closeNotice}>
            Close
          </button>
        </>
      )}
    </div>
  );
}
