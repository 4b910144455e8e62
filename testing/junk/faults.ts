/** Calls operations as a page would, and tells what no page should be answered. */

import type { Operations } from '#bridge/operations';
import { encode } from '#bridge/wire';
import { errorText } from '#shared/errors';
import { isRecord, record, text } from '#shared/values';
import type { TestCore } from '../core';
import { parameterNames } from './calls';
import { SUB_OPERATIONS } from './sub-operations';

/** The words of the language, the database and the file system, and what is left of a value that was not converted. */
const RAW_WORDS =
  /Cannot (read|destructure|convert|use|set propert|stringify)|is not (a function|iterable|defined|valid JSON)|must be (of type|a string)|Invalid (time value|URL|array length)|URI malformed|ByteString|Headers\.|SQLite|constraint failed|datatype mismatch|named parameter|parameter values|too complex|\bE(NOENT|ISDIR|NOTDIR|NAMETOOLONG|ACCES|EXIST)\b|\[object |\b(undefined|NaN)\b/;
/** A follow-up that nobody awaits fails only in the log. */
const LOGGED_FAULT =
  /(\[crash\]|Cannot (read|destructure|convert)|is not (a function|iterable)|SQLite|constraint failed).{0,200}/;
const LONGEST_SENTENCE = 500;
const FAULT_CLASSES = ['TypeError', 'RangeError', 'SyntaxError', 'ReferenceError', 'URIError', 'SqliteError'];

type Outcome = { value: unknown } | { error: unknown };

export interface Target {
  name: string;
  handler: Operations[string];
  parameters: string[];
}

/** These end the session whatever they are given, so the others of their table go first. */
const isSignOut = (name: string) => name.startsWith('sessionSignOut');

function wordsFault(words: string): string | null {
  if (words.length > LONGEST_SENTENCE) return `says ${words.length} characters`;
  return RAW_WORDS.test(words) ? `says "${words}"` : null;
}

function thrownFault(error: unknown): string | null {
  const isRefusal = error instanceof Error && error.message !== '' && !FAULT_CLASSES.includes(error.name);
  return isRefusal ? wordsFault(error.message) : `throws ${String(error).slice(0, LONGEST_SENTENCE)}`;
}

/** Many handlers catch what is thrown and answer its message, at the top or for each item of a list. */
function answerFault(answer: unknown): string | null {
  const parts = [answer, ...Object.values(record(answer))].flat().filter(isRecord);
  const sentences = parts.flatMap(({ error, message, detail, reason }) => [error, message, detail, reason].map(text));
  return sentences.map(wordsFault).find(Boolean) ?? null;
}

/** The handler is called without the bridge, behind which the class of an error would be lost. */
export async function outcomeOf(
  { host, clock }: Pick<TestCore, 'host' | 'clock'>,
  handler: Operations[string],
  args: unknown[],
): Promise<Outcome> {
  let outcome: Outcome = { error: new TypeError('It never answers.') };
  async function call(): Promise<void> {
    try {
      const value = await Reflect.apply(handler, undefined, [host.windows.pages()[0], ...args]);
      encode({ kind: 'answer', id: 0, value });
      outcome = { value };
    } catch (error) {
      outcome = { error };
    }
  }
  const called = call();
  await clock.settle();
  for (const popup of host.windows.popups) popup.close();
  await clock.run(called);
  return outcome;
}

/** What whoever called is told against it; empty after a success. */
export function refusalIn(outcome: Outcome): string {
  if ('error' in outcome) return errorText(outcome.error);
  const { error, reason, state, errors } = record(outcome.value);
  const refusals = [error, reason, record(state).note, ...[errors].flat().map((each) => record(each).error)];
  return refusals.map(text).join(' ').trim();
}

export async function faultOf(...call: Parameters<typeof outcomeOf>): Promise<string | null> {
  const outcome = await outcomeOf(...call);
  return 'error' in outcome ? thrownFault(outcome.error) : answerFault(outcome.value);
}

/** A few operations are tables in themselves. */
function subTargetsOf({ name, handler }: Target): Target[] {
  return Object.entries(SUB_OPERATIONS[name] ?? {}).map(([call, parameters]) => ({
    name: `${name}.${call}`,
    handler: (sender, ...args) => Reflect.apply(handler, undefined, [sender, call, ...args]),
    parameters,
  }));
}

export function targetsOf(table: Operations): Target[] {
  return Object.entries(table)
    .map(([name, handler]) => ({ name, handler, parameters: parameterNames(handler) }))
    .flatMap((target) => [target, ...subTargetsOf(target)])
    .sort((one, other) => Number(isSignOut(one.name)) - Number(isSignOut(other.name)));
}

/** What has gone wrong behind the calls since the log was so long; null when nothing has. */
export function loggedFault(log: string, since: number): string | null {
  return LOGGED_FAULT.exec(log.slice(since))?.[0] ?? null;
}
