/*
 * Renders the history as days with groups of revisions, below a header with the state, saving and
 * undo, and below the offers that need a decision. The rows come from `history.list`: `Search`
 * changes what that list is wanted to hold, `More` makes it longer, and `Panel` renders again as
 * its signals change. While the project is on no branch, `NoBranch` takes the place of all this.
 * Reading that fails is reported through `history.tellUnread`.
 */
import { useSignal } from '@preact/signals';
import { useEffect, useRef } from 'preact/hooks';
import { NoBranch } from '../branches/no-branch.tsx';
import { UndoButton } from '../branches/return-here.tsx';
import type { PanelProps } from '../panels.ts';
import type { ProjectHistory } from '../project/project-history.ts';
import { daysOf } from './groups.ts';
import { IgnoredFiles } from './ignored-files.tsx';
import { LargeFilesOffer } from './large-files.tsx';
import type { Wanted } from '../project/revision-list.ts';
import { Group } from './revision.tsx';
import { authorOf } from '../project/revision-words.ts';

/**
 * With `undefined` as the locale, the dates follow the language settings of the environment.
 */
const dates = new Intl.DateTimeFormat(undefined, { dateStyle: 'full' });

/** People type faster than a long history is looked through. */
const searchMilliseconds = 200;

export function Panel({ workspace }: PanelProps) {
  const { history } = workspace;
  const { value: rows } = history.list.rows;
  if (history.isOnNoBranch.value) {
    return (
      <div id="history">
        <NoBranch history={history} />
      </div>
    );
  }
  // Names appear once the loaded rows have two different authors. Before the rows are there the
  // set is empty, so this is false.
  const hasAuthors = new Set(rows?.map(authorOf)).size > 1;
  // A group's key is its oldest save, as a newer save joins at the front: the element, its focus
  // and its open state survive that. `More` has the number of rows as its key, so each longer list
  // gets a fresh one.
  return (
    <div id="history">
      <header>
        <span class="state">{history.words.value.long}</span>
        <button type="button" onClick={() => void history.save()}>
          Save now
        </button>
        <UndoButton history={history} />
      </header>
      <LockOffer history={history} />
      <LargeFilesOffer workspace={workspace} />
      <IgnoredFiles history={history} />
      <Search history={history} />
      {rows &&
        daysOf(rows).map(({ at, groups }, index) => (
          <section key={index}>
            <h2>{dates.format(at)}</h2>
            <ol>
              {groups.map((group) => (
                <Group
                  key={group.at(-1)!.revisionId}
                  group={group}
                  hasAuthor={hasAuthors}
                  workspace={workspace}
                />
              ))}
            </ol>
          </section>
        ))}
      {history.list.hasMore.value && <More key={rows?.length} history={history} />}
    </div>
  );
}

function Search({ history }: { readonly history: ProjectHistory }) {
  const { list } = history;
  const { search = '', path } = list.wanted.value;
  const isNarrowed = search !== '' || path !== undefined; // a history without any saves was not searched
  // Holds what is typed at the moment, while `list.wanted` follows after the pause. It starts from
  // the search that is in force, so a panel that is opened again shows it.
  const text = useSignal(search);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const want = (wanted: Wanted) => {
    // Drops a search that still waits for its pause. Otherwise it would run after “Show all files”
    // and bring the narrowing to one file back.
    clearTimeout(timer.current);
    list.want(wanted).catch((error: unknown) => history.tellUnread(error));
  };
  // Spread into each search, so that typing keeps the narrowing to one file.
  const file = path === undefined ? {} : { path };
  return (
    <div class="search">
      <input
        type="search"
        placeholder="Search files, titles, versions and people"
        aria-label="Search the history"
        value={text.value}
        onInput={({ currentTarget: { value } }) => {
          text.value = value;
          clearTimeout(timer.current);
          // Spaces alone count as no search. Other text is passed on as it was typed, untrimmed.
          const ask = () => want(value.trim() ? { ...file, search: value } : file);
          // Each key starts the pause anew, so “gear” typed with less than 200 ms between the keys
          // asks once.
          timer.current = setTimeout(ask, searchMilliseconds);
        }}
      />
      {path !== undefined && (
        <p>
          Changes of {path}{' '}
          <button type="button" onClick={() => want(search ? { search } : {})}>
            Show all files
          </button>
        </p>
      )}
      {isNarrowed && list.rows.value?.length === 0 && <p>Nothing found.</p>}
    </div>
  );
}

/** Reads further rows once the end of the list comes into sight. */
function More({ history }: { readonly history: ProjectHistory }) {
  const end = useRef<HTMLParagraphElement>(null);
  useEffect(() => {
    const observer = new IntersectionObserver(
      ([entry]) => {
        if (!entry?.isIntersecting) return;
        // One instance reads once, or scrolling about would ask again while the rows are on their
        // way. The next reading is up to the new instance that `Panel` mounts when the list has
        // grown.
        observer.disconnect();
        history.list.readMore().catch((error: unknown) => history.tellUnread(error));
      },
      { rootMargin: '600px' }, // so that nobody waits for them
    );
    observer.observe(end.current!);
    return () => observer.disconnect();
  }, [history]);
  return <p ref={end}>…</p>;
}

/** Git itself never removes the lock of a program that was killed. */
function LockOffer({ history }: { readonly history: ProjectHistory }) {
  // The offer lasts as long as the status tells since when saving waits, and the same value goes
  // back with the request.
  const since = history.status.value?.waiting?.since;
  if (since === undefined) return null;
  return (
    <p class="hint">
      If no other program works on this project any more, its lock was left behind.{' '}
      <button type="button" onClick={() => void history.ask({ type: 'removeLock', since })}>
        Remove the lock
      </button>
    </p>
  );
}
