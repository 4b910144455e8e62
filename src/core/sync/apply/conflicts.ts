/** Whether another device's entry may change anything here, by the conflict rule of its type. */
import type { LogEntry } from '#core/network/entry';
import type { SyncObjectRow } from '#core/sharing/objects';
import { type SyncType, syncType } from '#shared/log-types';
import { machineStateOfBody, machineStep } from '#shared/payment-states';
import { parseJson, recordOrNull, text, textOrNull } from '#shared/values';
import { BANK_WINS_SKIP, type EntryState, IMMUTABLE_SKIP, stateOf } from './result';

export interface Verdict {
  apply: boolean;
  note: string | null;
}

interface Case {
  entry: LogEntry;
  state: EntryState;
  rules: SyncType;
  /** The object as the log had it before this entry. */
  current: SyncObjectRow | null;
  /** The revision on which the change to the object was made that waits here to be sent; null when none does. */
  madeOn: number | null;
  /** This Mac reads the entry's bank itself. */
  leaseHere: boolean;
}

const APPLY: Verdict = { apply: true, note: null };

export function skip(note: string): Verdict {
  return { apply: false, note };
}

function unlessBehind({ entry, current }: Case): Verdict {
  return current && current.rev > entry.rev ? skip(`rev ${entry.rev} behind ${current.rev}`) : APPLY;
}

function decideLatest(facts: Case): Verdict {
  const { entry, current, madeOn } = facts;
  if (madeOn !== null && entry.rev <= madeOn) return skip(`rev ${entry.rev}: a change that waits here knew of it`);
  const earlier = current?.rev === entry.rev && (entry.seq ?? 0) < (current.seq ?? 0);
  return earlier ? skip(`rev ${entry.rev}: an earlier entry`) : unlessBehind(facts);
}

function decideImmutable({ entry, current }: Case): Verdict {
  if (!current) return APPLY;
  if (current.body_sha === entry.body_sha) return skip('same body');
  if (entry.type === 'doc' && entry.rev > current.rev) return { apply: true, note: 'metadata' };
  return skip(`${IMMUTABLE_SKIP}: a different body for the same id`);
}

function machineStateOf(type: string, body: EntryState, floor: string | null = null): string | null {
  return type === 'pay' ? machineStateOfBody(body, floor) : textOrNull(body?.state);
}

const UNKNOWN_TYPE = 'unknown type (2180)';

/** What of the entry only a later release can know; empty for one that this build can judge. */
export function unknownIn(entry: LogEntry): string {
  const rules = syncType(entry.type);
  if (!rules) return UNKNOWN_TYPE;
  const state = rules.conflict === 'state-machine' ? stateOf(entry) : null;
  return state?.state && machineStateOf(entry.type, state) === null ? `unknown state ${text(state.state)}` : '';
}

function decideMachine(facts: Case): Verdict {
  const { entry, state, rules, current } = facts;
  if (entry.op === 'delete') return APPLY;
  const order = rules.states ?? [];
  const from = machineStateOf(entry.type, recordOrNull(parseJson(current?.state)));
  const to = machineStateOf(entry.type, state, from);
  if (to === null || !order.includes(to)) return skip(`unknown state ${to ?? text(state?.state)}`);
  const terminal = rules.terminal?.length ? rules.terminal : undefined;
  const step = machineStep(order, from !== null && order.includes(from) ? from : null, to, terminal);
  if (!step.ok) return skip(step.why);
  return to === from ? unlessBehind(facts) : APPLY;
}

export function decide(facts: Case): Verdict {
  if (facts.current?.evt === facts.entry.evt) return skip('already applied');
  switch (facts.rules.conflict) {
    case 'append':
      return APPLY;
    case 'lww':
      return decideLatest(facts);
    case 'immutable':
      return decideImmutable(facts);
    case 'state-machine':
      return decideMachine(facts);
    case 'bank-wins':
      return facts.leaseHere ? skip(`${BANK_WINS_SKIP} — its rows are the truth here`) : unlessBehind(facts);
    default:
      return skip(`unknown conflict rule ${facts.rules.conflict}`);
  }
}
