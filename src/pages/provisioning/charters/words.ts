/** What the screens of a charter's advance (the APA) share: its states in words, the facts around it, and what they ask for. */

import type { CharterCard } from '#core/budget/service/charters';
import { termsShort } from '#pages/budget/charter/advance/week-words';
import { btn, card, link, type Nodes, type ScreenNode, span } from '#pages/kit/screens/nodes';
import { SERVICE_NAME } from '#shared/addresses';
import type { Advance, ApaState, CharterDetail, CharterPeriod, Statement } from '#shared/provisioning/charter';
import { draftOf } from '#shared/provisioning/close-out';
import { capitalize, compareText } from '#shared/text';
import { isKeyOf } from '#shared/values';
import { dateLong, dayAndMonth, dayLong, dayTime, upToDateWords } from '#shared/written-days';
import { timeIn } from '#shared/zones';

export interface ApaFacts {
  company: string;
  tz: string;
  today: string;
  now: string;
  readAt: string;
  /** Shown from the copy that was kept at `readAt`. */
  offline: boolean;
  /** Why the person may not close an advance here; null when they may. */
  notYours: string | null;
  /** Why they may not send the charterer an invoice during the charter. */
  notInvoicing: string | null;
}

/** The sheets of a close. */
export type CloseSheetKind = 'send' | 'ack' | 'trueup';

/** What the controls of these screens ask for. */
export type ApaAct =
  | { a: 'trips' | 'close-sheet' | 'topup-sheet' | 'topup-invoice' }
  | { a: 'send' | 'ack' | 'refund' | 'trueup' }
  | { a: 'charter'; period: string }
  | { a: 'costs'; period: string; fy: string | undefined }
  | { a: 'order'; order: string }
  | { a: 'topup'; amountMinor: number }
  | { a: 'invoice'; id: number }
  | { a: 'sheet'; kind: CloseSheetKind }
  | { a: 'topay' | 'put-back'; bill: string };

export type ApaNode = ScreenNode<ApaAct>;

export const STATE_WORDS: Record<ApaState, string> = {
  planned: 'Planned',
  open: 'Open',
  statement_sent: 'Statement sent',
  acknowledged: 'Acknowledged',
  settling: 'Settling',
  settled: 'Settled',
  closed: 'Closed',
  true_up_sent: 'Statement 2 sent',
  true_up_acknowledged: 'Statement 2 acknowledged',
};

const STATE_TONE: Partial<Record<string, string>> = {
  open: 'rose',
  statement_sent: 'warn',
  acknowledged: 'warn',
  settling: 'warn',
  settled: 'ok',
  closed: 'ok',
  true_up_sent: 'warn',
  true_up_acknowledged: 'warn',
};

export const GROUPS = ['fuel', 'berthing', 'bar', 'food', 'agents', 'other'] as const;
export const GROUP_SHORT = {
  fuel: 'Fuel',
  berthing: 'Berths',
  bar: 'Bar',
  food: 'Food',
  agents: 'Agents',
  other: 'Other',
};

export function inOrder(charters: readonly CharterCard[]): CharterCard[] {
  return charters.toSorted((one, other) => compareText(one.period.starts_on, other.period.starts_on));
}

/** The state of an advance. One that has no record yet is planned. */
export function apaState(apa: { state: string } | null): string {
  return apa?.state || 'planned';
}

export function stateWords(state: string): string {
  return isKeyOf(state, STATE_WORDS) ? STATE_WORDS[state] : state;
}

export function stateTone(state: string): string {
  return STATE_TONE[state] ?? 'line';
}

/** "Tue 3 Jun – Mon 9 Jun" */
export function daysWords({ starts_on, ends_on }: Pick<CharterPeriod, 'starts_on' | 'ends_on'>): string {
  return `${dayLong(starts_on)} – ${dayLong(ends_on)}`;
}

export function nameOf({ name }: Pick<CharterPeriod, 'name'>, otherwise = 'Charter'): string {
  return name || otherwise;
}

export function currencyOf({ apa }: { apa: Pick<Advance, 'currency'> | null }): string {
  return apa?.currency || 'EUR';
}

/** Whether the charterer also pays for the crew's food. */
export function chargesCrewFood({ charter }: CharterPeriod): boolean {
  return charter?.terms !== 'myba_wmt' && charter?.crew_food?.charged === true;
}

export function isMyba({ charter }: CharterPeriod): boolean {
  return charter?.terms === 'myba_wmt' || charter?.terms === 'myba_other';
}

export function termsWords(period: CharterPeriod): string {
  const terms = isMyba(period) ? 'MYBA terms' : termsShort(period.charter?.terms);
  const food = chargesCrewFood(period) ? 'charged to the APA' : 'in the fee, not charged to the APA';
  return `${terms}: crew food is ${food}.`;
}

/** The first statement once it is sent, and until then the draft. */
export function statementOf(detail: CharterDetail): { statement: Statement; frozen: boolean } {
  const sent = detail.statements.find(({ seq }) => seq === 1) ?? detail.statement;
  return { statement: sent ?? detail.draft ?? draftOf(detail), frozen: Boolean(sent) };
}

export function brokerOf({ period }: CharterDetail, otherwise = 'the charterer'): string {
  return period.charter?.broker?.name || otherwise;
}

/** "Mon 19 Oct 2026 · 14:05" */
export function nowWords({ now, today, tz }: ApaFacts): string {
  return `${dateLong(today)} · ${timeIn(now, tz)}`;
}

/** Where a person says which costs of the charter's days the charterer pays. Null for whoever may not. */
export function chargedButton({ notYours }: ApaFacts, { period, fiscal_year }: CharterDetail): ApaNode | null {
  return notYours ? null : btn('What the APA pays…', { a: 'costs', period: period.qzid, fy: fiscal_year?.toString() });
}

/** How fresh the screen is, and a line under it when it is a kept copy. */
export function sourceWords({ readAt, offline, tz }: ApaFacts): { status: string; foot: string } {
  const read = `as read ${dayTime(readAt, tz)}`;
  if (!offline) return { status: upToDateWords(readAt), foot: '' };
  return { status: capitalize(read), foot: `${SERVICE_NAME} cannot be reached: this is the APA ${read}.` };
}

/** What the head of a close and that of a top-up share. */
export function headOf(facts: ApaFacts, { period }: CharterDetail) {
  const days = [period.starts_on, period.ends_on].map(dayAndMonth).join(' – ');
  return {
    crumbs: [`${facts.company} · Vessel`, 'Provisioning', 'Trips & APA', `${nameOf(period)} · ${days}`],
    actions: [link<ApaAct>('‹ Trips & APA', { a: 'trips' })],
    ...sourceWords(facts),
  };
}

/** One step of a close or of a top-up. */
export function stepCard(step: string, name: string, c: Nodes<ApaAct>): ApaNode {
  return card<ApaAct>([span(step, 'cd'), ' ', name], c, { label: `${step} ${name}` });
}
