/*
 * Compiles the alternatives of a choice once and returns a check that picks one of them for each
 * record. Both forms look up the chosen name, report a single finding when the choice itself is
 * faulty, and otherwise leave the judgement to the check of the chosen type.
 */
import { getOwn, type PlainRecord } from '@zorlen/core';
import { shown } from '../findings.ts';
import type { SchemaCompiler } from './compile-schema.ts';
import { checkMember, report, type ValueCheck } from './instance-run.ts';
import type { RecordCheck } from './record-checks.ts';

/**
 * The check of a choice. A tagged one has a single member named after what was chosen; an inline one is
 * itself what was chosen and names it in its selector member.
 */
export function choiceCheck(schema: PlainRecord, { compile }: SchemaCompiler): RecordCheck {
  // A map finds no inherited members, so a value that chooses "toString" is unknown unless the
  // schema declares that name.
  const choices = new Map<unknown, ValueCheck>();
  for (const [name, choice] of Object.entries(schema['choices'] as Record<string, PlainRecord>)) {
    choices.set(name, compile(choice));
  }
  const selector = getOwn(schema, 'selector') as string | undefined;
  return selector === undefined ? taggedCheck(choices) : inlineCheck(choices, selector);
}

function taggedCheck(choices: ReadonlyMap<unknown, ValueCheck>): RecordCheck {
  return (record, run, names) => {
    const [name] = names;
    if (name === undefined) {
      report(run, 'INSTANCE_CHOICE_NO_MATCH', `it chooses none of ${listOf(choices)}`);
      return;
    }
    // This comes before the lookup, so a second member is refused whether or not its name is a
    // known choice.
    if (names.length > 1) {
      report(run, 'INSTANCE_CHOICE_MULTIPLE_MATCHES', 'it has more than the one member it chooses');
      return;
    }
    const check = choices.get(name);
    // Faults of the chosen value are placed under its member: { circle: '' } fails at /circle when
    // circle is a number.
    if (check !== undefined) checkMember(check, record, name, run);
    else report(run, 'INSTANCE_CHOICE_UNKNOWN', `${shown(name)} is none of ${listOf(choices)}`);
  };
}

function inlineCheck(choices: ReadonlyMap<unknown, ValueCheck>, selector: string): RecordCheck {
  return (record, run) => {
    if (!Object.hasOwn(record, selector)) {
      report(run, 'INSTANCE_CHOICE_SELECTOR_MISSING', `${shown(selector)} is missing`);
      return;
    }
    const name = record[selector];
    if (typeof name !== 'string') {
      report(run, 'INSTANCE_CHOICE_SELECTOR_NOT_STRING', `${shown(selector)} is no text`);
      return;
    }
    const check = choices.get(name);
    if (check === undefined) {
      report(run, 'INSTANCE_CHOICE_UNKNOWN', `${shown(name)} is none of ${listOf(choices)}`);
      return;
    }
    // The chosen check gets this same record, selector included, so the selector has to be noted
    // before that check runs. A Circle without additional properties is expected to accept {
    // shape: 'circle', area: 1, radius: 1 } although it declares no shape.
    run.selectors.set(record, selector);
    check(record, run);
  };
}

function listOf(choices: ReadonlyMap<unknown, ValueCheck>): string {
  return [...choices.keys()].map(shown).join(', ');
}
