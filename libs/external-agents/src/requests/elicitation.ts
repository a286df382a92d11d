// Questions that agents ask in their own forms, as the chat asks the person, and back.

import type { CreateElicitationRequest, CreateElicitationResponse } from '@agentclientprotocol/sdk';
import { areAllAnswered, isQuestionAnswerValid, resolveAnswers } from '@zorlen/chat';
import type { Answers, Ask, Question } from '@zorlen/chat/questions';
import { getOwn, isPlainRecord, type PlainRecord } from '@zorlen/core';

/**
 * Made by `elicitationOf` and needed again by `elicitationResponseOf`: the answers name questions
 * and labels, and just `fields` leads from them back to the properties and values of the form.
 */
export interface Elicitation {
  readonly ask: Ask;
  /** What each question fills, by its id. */
  readonly fields: Readonly<Record<string, ElicitationField>>;
  /**
   * Settles what an agent hears when nothing was answered: a plain form is cancelled, the other
   * two are declined.
   */
  readonly dialect: 'form' | 'codex' | 'claude';
}

export interface ElicitationField {
  readonly key: string;
  readonly kind: 'text' | 'number' | 'boolean' | 'list';
  /** The values of the options, in their order. */
  readonly values: readonly (string | boolean)[];
  /** The property that takes what the person writes in place of choosing. */
  readonly textKey?: string;
}

const annotationKeys = ['type', 'title', 'description', 'default', '_meta'];
/**
 * What a property may carry besides the annotations, by its type. A key that isn't listed, such as
 * `pattern`, makes the property unsupported, and with it the whole form.
 */
const keysOfType: Readonly<Record<string, readonly string[]>> = {
  string: ['minLength', 'maxLength', 'format', 'enum', 'oneOf', 'enumNames'],
  number: ['minimum', 'maximum'],
  integer: ['minimum', 'maximum'],
  boolean: [],
  array: ['items', 'minItems', 'maxItems'],
};
const claudeOtherMarker = 'claude-code/otherAnswer';

/** Whether the chat can ask for it. */
export function supportedProperty(property: unknown): boolean {
  if (!isPlainRecord(property) || typeof property.type !== 'string') return false;
  const { type, items } = property;
  // Looks at own keys alone, so a type called "constructor" finds nothing inherited.
  const further = getOwn(keysOfType, type);
  if (!further || !hasOnly(property, [...annotationKeys, ...further])) return false;
  // `choicesOf` takes its options from one of the two, so a property with both is refused rather
  // than half shown.
  if (type === 'string') return !('enum' in property && 'oneOf' in property);
  if (type !== 'array') return true;
  if (!isPlainRecord(items) || !hasOnly(items, [...annotationKeys, 'enum', 'anyOf', 'enumNames'])) {
    return false;
  }
  // Items may leave out their type when `anyOf` lists the choices; `optionsOf` then checks each
  // choice to be a string.
  const isText = items.type === 'string' || (!('type' in items) && Array.isArray(items.anyOf));
  return isText && !('enum' in items && 'anyOf' in items);
}

function hasOnly(record: PlainRecord, keys: readonly string[]): boolean {
  return Object.keys(record).every((key) => keys.includes(key));
}

export interface ElicitationOption {
  readonly value: string;
  readonly title: string;
  readonly description?: string;
}

export function optionsOf(choices: unknown): ElicitationOption[] | undefined {
  if (!Array.isArray(choices)) return undefined;
  // A choice that is malformed or has an unknown key is left out, and the others stay. When none
  // is left the result is undefined, and `choicesOf` turns to `enum`.
  const options = choices.flatMap((choice: unknown): ElicitationOption | [] => {
    if (!isPlainRecord(choice) || !hasOnly(choice, [...annotationKeys, 'const'])) return [];
    const { const: value, title, description, type = 'string' } = choice;
    if (typeof value !== 'string' || type !== 'string') return [];
    return {
      value,
      title: typeof title === 'string' ? title : value,
      ...(typeof description === 'string' && { description }),
    };
  });
  return options.length > 0 ? options : undefined;
}

/** The question whose free answer the property takes. */
export function companionOf(property: unknown): string | undefined {
  const meta = isPlainRecord(property) && isPlainRecord(property._meta) ? property._meta : {};
  const { codex, [claudeOtherMarker]: claude } = meta;
  // A Codex marker has to say that it takes another answer or a note. For the Claude marker a
  // `questionId` is enough.
  const isOfCodex =
    isPlainRecord(codex) && (codex.isOtherAnswer === true || codex.role === 'user_note');
  const marker = isOfCodex ? codex : claude;
  const questionId = isPlainRecord(marker) ? marker.questionId : undefined;
  return typeof questionId === 'string' ? questionId : undefined;
}

/** The form as questions of the chat, or undefined where the chat can't show it. */
export function elicitationOf(
  request: CreateElicitationRequest,
  id: string,
): Elicitation | undefined {
  const schema = 'requestedSchema' in request ? request.requestedSchema : undefined;
  if (request.mode !== 'form' || !isPlainRecord(schema)) return undefined;
  const properties = isPlainRecord(schema.properties) ? Object.entries(schema.properties) : [];
  const required = Array.isArray(schema.required) ? schema.required : [];
  // One property that can't be shown refuses the form, since the person would otherwise answer a
  // part of it unknowingly.
  if (!properties.every(([, property]) => supportedProperty(property))) return undefined;
  // From the id of a question to the property that takes its free text. If `colour_other` names
  // `colour` as its question, the chat shows just `colour`, whose field gets `colour_other` as
  // `textKey`.
  const companions = new Map<string, string>();
  let dialect: Elicitation['dialect'] = 'form';
  for (const [key, property] of properties) {
    const questionId = companionOf(property);
    if (questionId === undefined) continue;
    companions.set(questionId, key);
    // The casts hold because `companionOf` found an id, which it reads from a `_meta` that is a
    // record.
    dialect = Object.hasOwn((property as PlainRecord)._meta as object, 'codex')
      ? 'codex'
      : 'claude';
  }
  const isCompanion = new Set(companions.values());
  const shown = properties.filter(([key]) => !isCompanion.has(key));
  // A form without properties, or with nothing but companions, leaves no question to ask.
  if (shown.length === 0) return undefined;
  const fields: Record<string, ElicitationField> = {};
  const questions = shown.map(([key, value]): Question => {
    const property = value as PlainRecord;
    const options = choicesOf(property);
    const textKey = companions.get(key);
    const isRequired = required.includes(key);
    fields[key] = {
      key,
      kind: kindOf(property.type as string),
      values: options.map((option) => option.value),
      ...(textKey !== undefined && { textKey }),
    };
    // The default becomes the recommended option; of a list, its first value does. Compared by the
    // original value, so `false` finds "No". A default that isn't among the options gives -1 and
    // recommends nothing.
    const recommended = options.findIndex((option) => option.value === firstOf(property.default));
    return {
      id: key,
      question: questionText(key, property, shown.length === 1 ? request.message : undefined),
      options: options.map(({ title, value: chosen }) => ({ label: title, value: String(chosen) })),
      ...(recommended >= 0 && { recommended }),
      ...((textKey === undefined || isRequired) && {
        field: { type: answerTypeOf(property.type, textKey), required: isRequired },
      }),
    };
  });
  return { ask: { id, questions }, fields, dialect };
}

function choicesOf(property: PlainRecord): {
  readonly title: string;
  readonly value: string | boolean;
}[] {
  const { type, oneOf, enum: values, enumNames, items } = property;
  if (type === 'boolean') {
    return [
      { title: 'Yes', value: true },
      { title: 'No', value: false },
    ];
  }
  if (type === 'array') {
    // The choices of a list are read as those of a single text: `anyOf` takes the place of
    // `oneOf`, and an `enum` of the items stays where it is.
    const { anyOf, ...inner } = items as PlainRecord;
    return choicesOf({ ...inner, type: 'string', oneOf: anyOf });
  }
  const titled = optionsOf(oneOf);
  if (titled) return titled;
  const names = Array.isArray(enumNames) ? enumNames : [];
  // `index` counts the values before any are dropped, so the names stay with their own values.
  return (Array.isArray(values) ? values : []).flatMap((value: unknown, index) => {
    if (typeof value !== 'string') return [];
    const name: unknown = names[index];
    return { value, title: typeof name === 'string' ? name : value };
  });
}

function questionText(key: string, property: PlainRecord, message: string | undefined): string {
  const { title, description } = property;
  // The message is passed in when the form has a single question. Texts that repeat each other
  // appear once, and the key stands in when all are blank.
  const texts = [message, title, description].filter(
    (text): text is string => typeof text === 'string' && text.trim() !== '',
  );
  return [...new Set(texts)].join('\n') || key;
}

function kindOf(type: string): ElicitationField['kind'] {
  if (type === 'number' || type === 'integer') return 'number';
  return type === 'array' ? 'list' : type === 'boolean' ? 'boolean' : 'text';
}

/** People write numbers as text, and where they may write, anything must be a valid answer. */
function answerTypeOf(
  type: unknown,
  textKey: string | undefined,
): NonNullable<Question['field']>['type'] {
  // A boolean without a companion stays a boolean, while a number, or a list with a companion, is
  // answered as a string.
  return textKey === undefined && (type === 'boolean' || type === 'array') ? type : 'string';
}

function firstOf(value: unknown): unknown {
  return Array.isArray(value) ? value[0] : value;
}

export function elicitationResponseOf(
  { ask, fields, dialect }: Elicitation,
  answers: Answers | undefined,
): CreateElicitationResponse {
  if (answers?.declined) return { action: 'decline' };
  const given = answers?.questions ?? {};
  // An answer must be valid for its question. One that is missing does harm just where the field
  // is required and no recommended option can step in.
  const isBroken = ask.questions.some((question) => {
    const answer = getOwn(given, question.id);
    if (answer) return !isQuestionAnswerValid(question, answer);
    return question.field?.required === true && question.recommended === undefined;
  });
  if (isBroken) return { action: 'cancel' };
  const resolved = resolveAnswers(ask, answers);
  // Nothing to fill in has two meanings. If all questions count as answered, the person has
  // skipped them, and the form is accepted empty; otherwise there was no full reply, and the
  // dialect decides.
  if (resolved.length === 0) {
    const isSkipped = answers !== undefined && areAllAnswered(ask, answers);
    if (isSkipped) return { action: 'accept', content: {} };
    return { action: dialect === 'form' ? 'cancel' : 'decline' };
  }
  const content: Record<string, string | number | boolean | string[]> = {};
  for (const { id, answer, value, source, text } of resolved) {
    const field = getOwn(fields, id);
    const question = ask.questions.find((one) => one.id === id);
    if (!field || !question) continue;
    const { key, kind, values, textKey } = field;
    // Written text never counts as a choice, even if it reads like a label: -1 finds no value
    // below. A chosen "No" has index 1 and gives back the boolean `false`, not its label.
    const chosen = text ? -1 : question.options.findIndex(({ label }) => label === answer);
    const option = values[chosen];
    if (option !== undefined) content[key] = kind === 'list' ? [String(option)] : option;
    else if (value !== undefined && kind !== 'number') content[key] = value as string;
    else if (kind === 'number') {
      // `Number('')` is 0, so a blank answer is turned into NaN first. "12" becomes 12, while a
      // blank or "abc" leaves the property out.
      const number = answer.trim() === '' ? Number.NaN : Number(answer);
      if (Number.isFinite(number)) content[key] = number;
    } else if (textKey === undefined) content[key] = answer;
    // From here on the companion is filled, beside whatever the property itself has received.
    if (textKey === undefined) continue;
    if (text) content[textKey] = answer;
    else if (source === 'recommended') {
      // Tells the agent that the choice was not the person's own; the chosen value still stands
      // under `key`.
      content[textKey] =
        `${answer} (no reply from the person in time; Qiv adopted the recommended option)`;
    }
  }
  return { action: 'accept', content };
}
