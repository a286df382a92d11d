/*
 * Shows a form for each question of the agent that is still open while its run works. The asks are
 * read from a file of the project whenever it changes, and those that already have a result in the
 * chat are left out. What the person fills in is kept in the chat and not in the form, and comes
 * back from there as the values of the fields. Sending writes the answers through the store of the
 * project.
 */
import { useSignal } from '@preact/signals';
import type { Answer, Ask, Question } from '@zorlen/chat/questions';
import { chatFiles, chatsDirectory } from '@zorlen/types';
import { useEffect } from 'preact/hooks';
import type { Project } from '../project/project.ts';
import { reasonOf } from '../reason-of.ts';
import { AskCard } from './ask-card.tsx';
import type { Chat } from './chat.ts';
import { giveAnswers, openAsks, questionsStoreOf } from './open-questions.ts';

interface QuestionsProps {
  readonly chat: Chat;
  readonly project: Project;
}

/** What the agent wants to know, for as long as it waits for the answers. */
export function Questions({ chat, project }: QuestionsProps) {
  const asks = useSignal<readonly Ask[]>([]);
  const { value: run } = chat.run;
  const isWorking = run.name === 'working';
  useEffect(() => {
    // Nothing is followed between runs. What follow returns is handed to the effect as its
    // cleanup, so it is run when the run ends or the chat changes.
    if (!isWorking) return undefined;
    const file = `${chatsDirectory}/${chat.id}/${chatFiles.questions}`;
    return project.follow(file, async () => {
      // A record that can't be read is told to the agent, which has to go on without it.
      asks.value = await openAsks(questionsStoreOf(project), chat.id, () => false).catch(() => []);
    });
  }, [chat, project, isWorking, asks]);
  // Stands after the hooks, which have to run in the same order each time. It also hides asks that
  // are left over from an earlier run.
  if (!isWorking) return null;
  const { value: results } = chat.results;
  // Results come without a change to the file, so they are compared here, on each render, and the
  // reading above is told that no call is over.
  const open = asks.value.filter(({ id }) => !results.has(id));
  return open.map((ask) => <AskForm key={ask.id} ask={ask} chat={chat} project={project} />);
}

function AskForm({ ask, chat, project }: QuestionsProps & { readonly ask: Ask }) {
  // Undefined as long as nothing is filled in for this ask, which keeps the Answer button off.
  const answers = chat.filledIn.value.get(ask.id);
  const problem = useSignal('');
  const isSending = useSignal(false);
  // Declining writes no answers at all, just the flag. Otherwise, questions that were left open
  // are marked as skipped: with two questions and only the first filled in, the second goes out as
  // skipped.
  const send = async (declined: boolean) => {
    isSending.value = true;
    try {
      const store = questionsStoreOf(project);
      if (declined) {
        const { answerAsk } = await import('@zorlen/chat/questions');
        const none = { questions: {}, declined };
        await answerAsk(store, { chatId: chat.id, askId: ask.id, answers: none });
      } else await giveAnswers(store, chat.id, [ask], chat.filledIn.value);
    } catch (error) {
      problem.value = reasonOf(error);
      // Only a failure turns the buttons on again. After a success they stay off until the ask
      // leaves the list, so it can't be sent twice.
      isSending.value = false;
    }
  };
  // Programs wait for ever when what they need is left open.
  const isIncomplete = ask.questions.some(({ id, field }) => field?.required && !answers?.[id]);
  const heard = ask.questions.flatMap(({ question, options }) => [
    question,
    options.map(({ label }) => label).join(', '),
  ]);
  return (
    <AskCard heard={heard}>
      <form
        onSubmit={(event) => {
          event.preventDefault();
          void send(false);
        }}
      >
        {ask.questions.map((question) => (
          <QuestionField
            key={question.id}
            question={question}
            answer={answers?.[question.id]}
            onAnswer={(answer) => chat.fillIn(ask.id, question.id, answer)}
          />
        ))}
        <p class="problem" role="alert">
          {problem.value}
        </p>
        <footer>
          <button type="button" disabled={isSending.value} onClick={() => void send(true)}>
            Don’t answer
          </button>
          <button type="submit" class="main" disabled={isSending.value || !answers || isIncomplete}>
            Answer
          </button>
        </footer>
      </form>
    </AskCard>
  );
}

interface FieldProps {
  readonly question: Question;
  readonly answer: Answer | undefined;
  readonly onAnswer: (answer: Answer | undefined) => void;
}

function QuestionField({ question, answer, onAnswer }: FieldProps) {
  const { id, question: text, options, recommended, field } = question;
  // Questions whose field has a type other than string can be answered by their options alone. An
  // answer is either a choice or a text, so typing clears the chosen option and choosing empties
  // the text. Text of nothing but spaces counts as no answer, while other text is kept untrimmed,
  // so that a space can be typed between words.
  const takesWords = !field || field.type === 'string';
  return (
    <fieldset>
      <legend>{text}</legend>
      {options.map(({ label }, index) => (
        <label key={label}>
          <input
            type="radio"
            name={id}
            checked={answer !== undefined && 'choice' in answer && answer.choice === label}
            onChange={() => onAnswer({ choice: label })}
          />
          {label}
          {index === recommended && <small>recommended</small>}
        </label>
      ))}
      {takesWords && (
        <input
          type="text"
          aria-label={text}
          placeholder={options.length > 0 ? 'Something else' : 'Your answer'}
          value={answer && 'text' in answer ? answer.text : ''}
          onInput={({ currentTarget: { value } }) =>
            onAnswer(value.trim() ? { text: value } : undefined)
          }
        />
      )}
    </fieldset>
  );
}
