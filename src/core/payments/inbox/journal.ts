/** The bills that a person approved in the inbox from this Mac. It is one person's at a time. */
import { currentPersonUid } from '#core/identity/session-store';
import { bestEffort, jsonSetting } from '#core/store/settings';
import type { DoneItem } from './records';

const MOST_KEPT = 200;

const journal = () => bestEffort(jsonSetting<{ person: string; items: DoneItem[] }>('inbox:done'));

export function journalOf(person: string): DoneItem[] {
  const kept = journal().get();
  return kept?.person === person ? kept.items : [];
}

export function addToJournal(item: DoneItem): void {
  const person = currentPersonUid();
  if (!person) return;
  const others = journalOf(person).filter(({ kind, id }) => kind !== item.kind || id !== item.id);
  journal().set({ person, items: [...others, item].slice(-MOST_KEPT) });
}
