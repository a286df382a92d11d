/*
 * Checks the answers to an ask's questions and turns them into what the agent gets. Answers are
 * looked up by question id, and one validity check serves both the results and the question
 * whether everything is answered. The recommended option steps in only for a question that has no
 * answer at all. How the ask ended is then read from where the results came from, so it has to be
 * worked out after them.
 */
import type { Answer, Answers, Ask, AskOutcome, Question } from './ask.ts';

type Value = (Answer & { readonly value: unknown })['value'];

/** An answer as the agent gets it. */
export interface ResolvedAnswer {
  /** The question's id. */
  readonly id: string;
  readonly answer: string;
  readonly value?: Value;
  /** "recommended" when the person left the question open. */
  readonly source: 'person' | 'recommended';
  /** Whether the person wrote the answer in place of choosing an option. */
  readonly text?: true;
}

export function isQuestionAnswerValid(question: Question, answer: Answer | undefined): boolean {
  if (!answer) return false;
  const { options, field } = question;
  // A skip is valid unless the field is required, so a question without a field can be skipped
  // too.
  if ('skipped' in answer) return !field?.required;
  if ('value' in answer) return field !== undefined && isOfType(field.type, answer.value);
  if ('choice' in answer) return options.some(({ label }) => label === answer.choice);
  // The person's own words need more than blanks, and fit only a question without a field or with
  // a string field.
  return answer.text.trim() !== '' && (field === undefined || field.type === 'string');
}

/** The answers in the order of the questions. Those without a usable answer are left out. */
export function resolveAnswers(ask: Ask, answers: Answers | undefined): ResolvedAnswer[] {
  return ask.questions.flatMap((question): ResolvedAnswer | [] => {
    const given = answerTo(question, answers);
    // A given answer that is skipped or invalid gives nothing; the recommendation does not take
    // its place.
    return given ? resolveGiven(question, given) : resolveRecommended(question);
  });
}

/** How an ask ended, from what was answered until then. */
export function askOutcomeOf(ask: Ask, answers: Answers | undefined): AskOutcome {
  if (answers?.declined) return 'declined';
  const resolved = resolveAnswers(ask, answers);
  // With no results, valid skips alone still count as 'answered', while a question without a valid
  // answer makes it 'cancelled'.
  if (resolved.length === 0) return areAllAnswered(ask, answers) ? 'answered' : 'cancelled';
  const recommended = resolved.filter(({ source }) => source === 'recommended');
  if (recommended.length === 0) return 'answered';
  // Two recommended results out of two give 'defaulted', one out of two 'partial'.
  return recommended.length === resolved.length ? 'defaulted' : 'partial';
}

export function areAllAnswered({ questions }: Ask, answers: Answers | undefined): boolean {
  return questions.every((question) =>
    isQuestionAnswerValid(question, answerTo(question, answers)),
  );
}

function answerTo({ id }: Question, answers: Answers | undefined): Answer | undefined {
  const { questions = {} } = answers ?? {};
  // Only own keys count, so an id such as "toString" does not find an inherited member.
  return Object.hasOwn(questions, id) ? questions[id] : undefined;
}

function resolveGiven(question: Question, given: Answer): ResolvedAnswer | [] {
  const { id } = question;
  if ('skipped' in given || !isQuestionAnswerValid(question, given)) return [];
  if ('choice' in given) return { id, answer: given.choice, source: 'person' };
  if ('text' in given) return { id, answer: given.text, source: 'person', text: true };
  const { value } = given;
  return { id, answer: questionValueText(value), value, source: 'person' };
}

function resolveRecommended({ id, options, recommended, field }: Question): ResolvedAnswer | [] {
  const option = recommended === undefined ? undefined : options[recommended];
  if (!option) return [];
  const { label } = option;
  if (!field) return { id, answer: label, source: 'recommended' };
  const raw = option.value ?? label;
  // An option "red" becomes ["red"] for an array field, and for a boolean field whatever isn't
  // "true" becomes false. Text for a number field is not converted, so the check below drops it.
  const value = field.type === 'array' ? [raw] : field.type === 'boolean' ? raw === 'true' : raw;
  return isOfType(field.type, value) ? { id, answer: label, value, source: 'recommended' } : [];
}

function questionValueText(value: Value): string {
  return Array.isArray(value) ? value.join(', ') : String(value);
}

function isOfType(type: NonNullable<Question['field']>['type'], value: Value): boolean {
  if (type === 'array') return Array.isArray(value);
  if (type === 'integer') return Number.isInteger(value);
  return typeof value === type;
}
