/** A company's inbox as the network service answers it, and the last good answer for when there is no connection. */
import { log } from '#core/base/log';
import { currentPersonUid } from '#core/identity/session-store';
import { jsonSetting } from '#core/store/settings';
import { nowIso } from '#shared/clock';
import { errorText } from '#shared/errors';
import { type JsonRecord, record, records, textOrNull } from '#shared/values';
import type { InboxAnswer, InboxItem, InboxKind } from './records';

/** `done` and `answered` are there only when the service keeps them: what the person decided today, and what others did. */
export interface ParsedInbox extends InboxAnswer {
  done?: JsonRecord[];
  answered?: JsonRecord[];
}

export interface KeptInbox {
  answer: ParsedInbox;
  at: string;
  /** The items are this person's to decide, and nobody else's to see. */
  person: string | null;
}

function countOr(value: unknown, counted: number): number {
  if (typeof value === 'string') return /^-?\d+$/.test(value) ? Number(value) : counted;
  return typeof value === 'number' && Number.isFinite(value) ? value : counted;
}

/** The items pass to the pages as they came. */
function itemsIn(value: unknown): InboxItem[] {
  return records(value) as InboxItem[];
}

function decisionsIn(data: JsonRecord, name: 'done' | 'answered') {
  const rows = data[name];
  return Array.isArray(rows) ? { [name]: records(rows).filter(({ at }) => typeof at === 'string') } : null;
}

/** Null for what is no inbox. */
export function parseInbox(data: unknown): ParsedInbox | null {
  const raw = record(data);
  if (!Array.isArray(raw.items)) return null;
  const items = itemsIn(raw.items);
  const waiting_for_others = Array.isArray(raw.waiting_for_others)
    ? itemsIn(raw.waiting_for_others)
    : items.filter((item) => item.asked_by_me && !item.can_decide);
  const count = record(raw.count);
  const words = textOrNull(raw.words);
  const decide = items.filter((item) => item.can_decide).length;
  const others = waiting_for_others.filter((item) => !item.banner).length;
  return {
    items,
    waiting_for_others,
    count: {
      decide: countOr(count.decide, decide),
      waiting_for_others: countOr(count.waiting_for_others, others),
    },
    ...(words && { words }),
    ...decisionsIn(raw, 'done'),
    ...decisionsIn(raw, 'answered'),
  };
}

function setting(companyUid: string) {
  return jsonSetting<KeptInbox>(`inbox:${companyUid}`, (stored) => {
    const { answer, at, person } = record(stored);
    const parsed = parseInbox(answer);
    return parsed && typeof at === 'string' ? { answer: parsed, at, person: textOrNull(person) } : null;
  });
}

/** `person` is who was signed in when the service was asked. */
export function keepInbox(companyUid: string, answer: ParsedInbox, person: string | null): KeptInbox {
  const kept = { answer, at: nowIso(), person };
  try {
    setting(companyUid).set(kept);
  } catch (error) {
    log.warn(`[inbox] not kept: ${errorText(error, 100)}`);
  }
  return kept;
}

/** What the signed-in person was last shown. */
export function keptInbox(companyUid: string): KeptInbox | null {
  const kept = setting(companyUid).get();
  return kept?.person === currentPersonUid() ? kept : null;
}

export function keptItem(companyUid: string, kind: InboxKind, id: string): InboxItem | null {
  const items = keptInbox(companyUid)?.answer.items ?? [];
  return items.find((item) => item.kind === kind && item[kind] === id) ?? null;
}
