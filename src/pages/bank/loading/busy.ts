/** Telling the person that a bank is being asked. */
import { fillCountLine } from '#pages/ledger/list';
import { endActivity, setActivity } from '#pages/sync/activity';
import { bankPhrase } from '#shared/bank-kinds';
import { SECOND_MS } from '#shared/days';
import { controls } from '../frame/markup';
import { paintFresh } from '../session-pill';
import { bankNameOf, bankState } from '../state';

const WATCHDOG_MS = 180 * SECOND_MS;

export function askingWords(count: number, bankName: string): string {
  return `Asking ${count === 1 ? bankPhrase(bankName) : `${count} banks`}…`;
}

/** Begins a refresh run, which takes the busy state over from any earlier one. */
export function beginRefresh(): number {
  bankState.refreshSeq += 1;
  return bankState.refreshSeq;
}

export function showBankActivity(label: string): void {
  setActivity('bank', { label }, WATCHDOG_MS);
}

export function setBankBusy(run: number, busy: boolean, words = askingWords(1, bankNameOf())): void {
  if (run !== bankState.refreshSeq) return;
  showBusy(busy ? words : '');
  const company = bankState.companyLabel && ` for ${bankState.companyLabel}`;
  if (busy) showBankActivity(`${words.replace(/…$/, '')}${company} — you can keep working`);
  else endActivity('bank');
}

/** Marks the tab as busy, or with empty words as idle. The activity centre's task is not touched. */
export function showBusy(words: string): void {
  const busy = words !== '';
  bankState.bankBusy = busy;
  bankState.busyWords = words;
  for (const control of [controls().refresh, controls().fresh]) control.classList.toggle('is-busy', busy);
  document.getElementById('bank-progress')?.toggleAttribute('hidden', !busy);
  const count = document.getElementById('bank-count');
  if (count) fillCountLine(count);
  paintFresh();
}
