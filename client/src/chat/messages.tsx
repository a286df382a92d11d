/*
 * Draws a chat as a scrolling list: the entries of its log, the answer being written, the words
 * that still wait for the agent, and a line about what goes on. The state comes from the signals
 * of the chat, and Messages decides how many entries are drawn and which one may offer to resume.
 * An answer that is both in the log and live is drawn once, by LiveAnswer, since Message leaves it
 * out. Both hand their blocks to Answer, which joins each tool call with its result, progress and
 * decision by the id of the call.
 */
import {
  summaryTextOf,
  type AssistantBlock,
  type ModelWait,
  type UserMessage,
} from '@zorlen/agent-host/contract';
import { useSignal } from '@preact/signals';
import { useEffect, useLayoutEffect, useMemo, useRef } from 'preact/hooks';
import type { Project } from '../project/project.ts';
import { reasonOf } from '../reason-of.ts';
import type { Workspace } from '../workspace/workspace.ts';
import { nameOfFile, SentFile } from './attachments.tsx';
import type { Chat } from './chat.ts';
import { EndInView } from './end-in-view.ts';
import { wordsOfEnd } from './failure-words.ts';
import { laidOver } from './live-answer.ts';
import { isWebAddress, Markdown, plainTextOf } from './markdown.tsx';
import { SavedTurn } from './saved-turn.tsx';
import { shownBuilds } from './shown-builds.ts';
import { Spoken } from './spoken.tsx';
import { AgentSignIn } from './sign-in.tsx';
import { ToolCall } from './tool-call.tsx';
import type { Entry } from './transcript.ts';

const SHOWN_AT_ONCE = 80; // entries; who wants to see more asks for them

interface MessagesProps {
  readonly chat: Chat;
  readonly workspace: Workspace;
  /** Whether the agent works in files that the person doesn't see. */
  readonly isElsewhere: boolean;
  readonly onResume: () => void;
}

/** What was said, with the newest in view as long as the person hasn't scrolled away from it. */
export function Messages({ chat, workspace, isElsewhere, onResume }: MessagesProps) {
  const place = useRef<HTMLDivElement>(null);
  // One for the whole life of the list, as it remembers whether the end is kept in view. It can
  // follow only from the effect below, once the element exists, and the signal ends that when the
  // list goes.
  const end = useMemo(() => new EndInView(), []);
  const shown = useSignal(SHOWN_AT_ONCE);
  const earlierBefore = useRef(0);
  useEffect(() => {
    const ending = new AbortController();
    end.follow(place.current!, ending.signal);
    return () => ending.abort();
  }, [end]);
  // Changes with each newly sent text. When the agent has taken the last one it becomes undefined,
  // and then the view is left alone.
  const sentId = chat.waitingWords.value.at(-1)?.id;
  // Whoever says something wants to see what comes of it. Any later, it could undo that they scroll up again.
  useLayoutEffect(() => {
    if (sentId !== undefined) end.show();
  }, [end, sentId]);

  const { value: entries = none } = chat.entries;
  const { value: run } = chat.run;
  // A saved turn can stand after the end of a run. It is passed over, or that end would lose its
  // button to resume.
  const last = entries.findLast(({ kind }) => kind !== 'saved');
  // How many of the oldest entries are left out: with 90 entries and 80 shown, 10. When two more
  // come while the end is kept in view, it is 12 and two rows leave at the top. For somebody who
  // reads further up it stays 10, and 82 rows are drawn, so nothing above them disappears. The
  // smaller number counts, so that the button can still bring in more: of 200 entries with 120
  // left out, it sets shown to 160, and 40 remain left out.
  const beyondShown = Math.max(0, entries.length - shown.value);
  // Whoever reads further up keeps what they read.
  const earlier = end.isKept ? beyondShown : Math.min(earlierBefore.current, beyondShown);
  earlierBefore.current = earlier;
  const isRunning = run.name === 'working' || run.name === 'stopping';
  const { value: results } = chat.results;
  const { name: branch } = workspace.history.status.value?.line ?? {};
  // Without a set, no call is marked as leading to a model.
  const builds = useMemo(
    () => (isElsewhere ? undefined : shownBuilds(entries, results, { isRunning, branch })),
    [entries, results, isRunning, isElsewhere, branch],
  );
  const doing = doingIn(chat);
  return (
    <>
      <Spoken chat={chat} doing={doing?.text ?? ''} />
      <div
        class="messages"
        ref={place}
        role="log"
        aria-label="Messages"
        aria-live="off"
        tabIndex={0}
      >
        <div class="all">
          {chat.entries.value?.length === 0 && chat.waitingWords.value.length === 0 && (
            <p class="hint">
              Ask for a change of the model, for a new part, or how something works. The agent reads
              and edits the files of this project.
            </p>
          )}
          {earlier > 0 && (
            <button
              type="button"
              onClick={() => (shown.value = entries.length - earlier + SHOWN_AT_ONCE)}
            >
              Show earlier messages
            </button>
          )}
          {entries.slice(earlier).map((entry) => (
            <Message
              key={`${entry.kind} ${entry.id}`}
              entry={entry}
              chat={chat}
              workspace={workspace}
              isRunning={isRunning}
              builds={builds}
              onResume={entry === last ? onResume : undefined}
            />
          ))}
          <LiveAnswer chat={chat} workspace={workspace} />
          {chat.waitingWords.value.map(({ id, text }) => (
            <p key={id} class="words waiting" title="The agent reads this before its next answer.">
              {text}
            </p>
          ))}
          {run.name === 'abandoned' && (
            <div class="end failed">
              <p>Qiv ended while the agent worked.</p>
              <button type="button" onClick={onResume}>
                Resume
              </button>
            </div>
          )}
          {doing && (
            <p class="doing" title={doing.reason}>
              {doing.text}
            </p>
          )}
        </div>
      </div>
    </>
  );
}

/**
 * One array for all drawings: a new one each time would make the memo of the builds work anew
 * while the entries are still loading.
 */
const none: readonly Entry[] = [];

interface MessageProps {
  readonly entry: Entry;
  readonly chat: Chat;
  readonly workspace: Workspace;
  readonly isRunning: boolean;
  /** The calls that lead to the model that they have built. */
  readonly builds?: ReadonlySet<string> | undefined;
  /** Only the last entry can be resumed. */
  readonly onResume: (() => void) | undefined;
}

function Message({ entry, chat, workspace, isRunning, builds, onResume }: MessageProps) {
  if (entry.kind === 'words') {
    return <Words message={entry.message} chat={chat} project={workspace.project} />;
  }
  if (entry.kind === 'answer') {
    // The rest of it is still being written.
    if (chat.live.value?.messageId === entry.id) return null;
    const { content } = entry.message;
    const around = { chat, workspace, isRunning, builds };
    return <Answer blocks={content} {...around} />;
  }
  if (entry.kind === 'summary') return <Summary message={entry.message} />;
  if (entry.kind === 'saved') return <SavedTurn turn={entry} workspace={workspace} />;
  const { state, failure } = entry;
  const { value: run } = chat.run;
  // A resumed run can go on under the same id, and its earlier end would then stand in the middle
  // of it.
  if (isRunning && run.name !== 'none' && run.runId === entry.runId) return null; // it goes on
  // An abandoned run isn't 'over', so it gets no button here. Messages draws one for it at the
  // foot of the list.
  const canResume = onResume && run.name === 'over' && run.canResume;
  return (
    <div class={`end ${state}`}>
      <p>{wordsOfEnd(entry)}</p>
      <AgentSignIn
        offer={failure?.details?.['login']}
        root={workspace.project.root}
        onSignedIn={canResume ? onResume : undefined}
      />
      {canResume && (
        <button type="button" onClick={onResume}>
          Resume
        </button>
      )}
    </div>
  );
}

/** Redrawn with each word, while the messages above stay as they are. */
function LiveAnswer({ chat, workspace }: Pick<MessageProps, 'chat' | 'workspace'>) {
  const { value: live } = chat.live;
  if (!live) return null;
  // The log may hold nothing of this answer yet, or only a part. laidOver then takes for each
  // place the block that knows more.
  const stored = chat.entries.value?.find(({ id }) => id === live.messageId);
  const blocks = laidOver(stored?.kind === 'answer' ? stored.message : undefined, live);
  return <Answer blocks={blocks} chat={chat} workspace={workspace} isRunning />;
}

interface AnswerProps extends Pick<MessageProps, 'chat' | 'workspace' | 'isRunning' | 'builds'> {
  readonly blocks: readonly AssistantBlock[];
}

/**
 * Blocks keep their places while an answer grows, so the index serves as the key, and a longer
 * text updates its element instead of replacing it.
 */
function Answer({ blocks, chat, workspace, isRunning, builds }: AnswerProps) {
  const { value: results } = chat.results;
  const { value: progress } = chat.progress;
  // Markdown draws again when its onLink changes. With a new function each time, every finished
  // block would be read anew with each word of the last one.
  const openLink = useMemo(
    () => (target: string) => {
      if (isWebAddress(target)) {
        workspace.openPanel('browser');
        void qivBrowser.command({ kind: 'new-tab', input: target });
      } else {
        // Whatever isn't an http or https address is taken as a path in the project: './src/a.ts'
        // and '/src/a.ts' both open 'src/a.ts', while '../a.ts' stays as it is.
        workspace.openFile(target.replace(/^\.?\//, ''));
      }
    },
    [workspace],
  );
  return (
    <div class="answer">
      {blocks.map((block, index) => {
        switch (block.type) {
          case 'text':
            return <Markdown key={index} text={block.text} onLink={openLink} />;
          case 'thinking':
            // A thought of nothing but spaces gives an empty string here, which draws nothing.
            return block.thinking.trim() && <Thought key={index} text={block.thinking} />;
          case 'toolCall':
            return (
              <ToolCall
                key={index}
                call={block}
                result={results.get(block.id)}
                progress={progress.get(block.id)}
                decision={chat.decisions.value.get(block.id)}
                isRunning={isRunning}
                leadsToModel={builds?.has(block.id) === true}
                chatId={chat.id}
                workspace={workspace}
              />
            );
          default:
            return null; // of a newer version
        }
      })}
    </div>
  );
}

/** In characters: more than three lines hold. All of a long thought would take long to draw anew with each word. */
const BEGINNING = 300;

/** Some models say only there what they are about to do. */
function Thought({ text }: { readonly text: string }) {
  const whole = text.trim();
  // Cut before it is read as Markdown, so the work stays small however long the thought is. 300
  // characters stay whole, 301 lose the last one and get the dots. The full text below is shown
  // with its signs, as it was written.
  const beginning = whole.length > BEGINNING ? `${whole.slice(0, BEGINNING)} …` : whole;
  return (
    <details class="thought">
      <summary>
        <span class="beginning">{plainTextOf(beginning)}</span>
        <span class="name">Thoughts</span>
      </summary>
      <p>{whole}</p>
    </details>
  );
}

/** The model has read it in place of what was said until then. */
function Summary({ message }: { readonly message: UserMessage }) {
  return (
    <details class="thought">
      <summary title="The agent reads this in place of what stands above.">Summary</summary>
      <p>{summaryTextOf(message)}</p>
    </details>
  );
}

/**
 * The type asks for a sentence for each cause, so a new cause doesn't compile without its words.
 */
const waits: Readonly<Record<ModelWait['cause'], string>> = {
  busy: 'The model’s server is busy.',
  faulty: 'The model’s server has a fault.',
  unreachable: 'The model’s server can’t be reached.',
  'broken-off': 'The connection with the model’s server broke off.',
};

/** What goes on when no words come. */
function doingIn(chat: Chat): { readonly text: string; readonly reason?: string } | undefined {
  // The order decides: stopping comes before a wait, since the next attempt no longer matters
  // then. An abandoned run says nothing here, because the list has a notice of its own for it.
  const { value: run } = chat.run;
  if (run.name === 'stopping') return { text: 'Stopping' };
  if (run.name === 'abandoned') return undefined;
  const { value: wait } = chat.wait;
  if (wait && run.name === 'working') {
    const time = new Date(wait.until).toLocaleTimeString();
    return {
      text: `${waits[wait.cause]} Qiv asks again at ${time}.`,
      reason: reasonOf(wait.reason),
    };
  }
  // Between sending and the start of the run, the waiting words are the only sign that something
  // happens. So they count as work even when no run has that state.
  const isBeginning = chat.waitingWords.value.length > 0;
  return run.name === 'working' || isBeginning ? { text: 'Working' } : undefined;
}

interface WordsProps {
  readonly message: UserMessage;
  readonly chat: Chat;
  readonly project: Project;
}

function Words({ message: { id, content }, chat, project }: WordsProps) {
  if (typeof content === 'string') return <p class="words">{content}</p>;
  const texts = content.flatMap((block) => (block.type === 'text' ? block.text : []));
  // Files are kept apart from the texts, because they are drawn above them and may have to be
  // named again below.
  const files = content.filter((block) => block.type === 'file-ref');
  const { value: leftOut } = chat.leftOut;
  // Only a message that is named in leftOut has unseen files. For a model that takes no pictures
  // these are its images alone: of a.png and b.pdf, just a.png is named. Otherwise the server has
  // refused the message's files, and both are.
  const unseen = leftOut?.messageIds.includes(id)
    ? files.filter(({ mimeType }) => !leftOut.takesNoPictures || mimeType.startsWith('image/'))
    : [];
  return (
    <>
      <div class="words">
        {files.length > 0 && (
          <div class="files">
            {files.map((block, index) => (
              <SentFile key={index} block={block} chatId={chat.id} project={project} />
            ))}
          </div>
        )}
        {texts.join('\n')}
      </div>
      {unseen.length > 0 && (
        <p class="unseen">
          The agent doesn’t see {unseen.map(nameOfFile).join(', ')}.{' '}
          {leftOut!.takesNoPictures
            ? 'Its model takes no pictures.'
            : 'The model’s server has refused that.'}
        </p>
      )}
    </>
  );
}
