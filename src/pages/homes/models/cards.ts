/** What each company's card leads to, says and stands for in the order of the fleet. */
import type { FirstTime } from '#core/homes/records';
import { joinPresent, plural } from '#shared/text';
import type { HomeTone } from '../blocks/pieces';

/** How many companies or yachts a list shows before it is unfolded. */
export const FLEET_SHOWN = 8;

export const CARD_ACTION_WORDS = {
  pay: 'Pay',
  ask: 'Ask',
  check: 'Check',
  match: 'Match',
  mmsi: 'Add MMSI',
  bank: 'Open Banking',
  open: 'Open',
} as const;

export type CardActionKind = keyof typeof CARD_ACTION_WORDS;

export interface CardSignals {
  mcId: number;
  label: string;
  /** Invoices and approved payments. */
  toPay: number;
  /** Payments to ask the owner about, and why the first of them. */
  toAsk?: number;
  askKind?: FirstTime;
  toCheck: number;
  toMatch: number;
  /** Of the payment that is latest. */
  lateDays?: number;
  /** A bank was not read today. */
  bankStale: boolean;
  /** A yacht without a known place. */
  noPosition: boolean;
  vessel: boolean;
  hasMmsi: boolean;
}

export interface Chip {
  text: string;
  tone: HomeTone;
}

export function cardAction(signals: CardSignals): CardActionKind {
  if (signals.toPay) return 'pay';
  if (signals.toAsk) return 'ask';
  if (signals.toCheck) return 'check';
  if (signals.toMatch) return 'match';
  if (signals.vessel && !signals.hasMmsi) return 'mmsi';
  return signals.bankStale ? 'bank' : 'open';
}

/** Null when nothing is to be done. */
export function cardChip(signals: CardSignals): Chip | null {
  const { toPay, toAsk, askKind, toCheck, toMatch, lateDays = 0, bankStale } = signals;
  if (toPay) {
    const late = lateDays > 0 && `${plural(lateDays, 'day')} late`;
    return {
      text: joinPresent([`${toPay} to pay`, toAsk ? `${toAsk} to ask` : null, late]),
      tone: late ? 'warn' : 'rose',
    };
  }
  if (toAsk) return { text: `New ${askKind === 'amount' ? 'amount' : 'supplier'} · ask the owner`, tone: 'rose' };
  if (toCheck) return { text: `${toCheck} to check`, tone: 'warn' };
  if (toMatch) return { text: `${plural(toMatch, 'receipt')} to match`, tone: 'warn' };
  return bankStale ? { text: 'Bank not read today', tone: 'warn' } : null;
}

/** What needs a look first, the latest payment before anything else. */
export function orderFleet<Signals extends CardSignals>(
  list: readonly Signals[],
): (Signals & { attention: boolean; reasons: string[] })[] {
  return list
    .map((signals) => {
      const reasons = reasonsOf(signals);
      return { ...signals, attention: reasons.length > 0, reasons };
    })
    .sort((a, b) => compareRanks(rankOf(a), rankOf(b)) || a.label.localeCompare(b.label));
}

function reasonsOf({ toPay, toAsk, toCheck, toMatch, bankStale, noPosition }: CardSignals): string[] {
  const reasons = [
    toPay > 0 && `${toPay} to pay`,
    toAsk && `${toAsk} to ask the owner about`,
    toCheck > 0 && `${toCheck} to check`,
    toMatch > 0 && `${plural(toMatch, 'receipt')} to match`,
    bankStale && 'bank not read today',
    noPosition && 'no position',
  ];
  return reasons.filter((reason) => typeof reason === 'string');
}

/** Compared number by number, the smaller first. */
function rankOf({ toPay, toAsk = 0, toCheck, toMatch, lateDays = 0, bankStale, noPosition }: CardSignals): number[] {
  const ties = [-toPay, -toCheck];
  if (toPay + toAsk > 0) return [0, lateDays > 0 ? 0 : 1, -(toPay + toAsk), ...ties];
  if (toCheck > 0) return [1, 1, -toCheck, ...ties];
  if (toMatch > 0) return [2, 1, -toMatch, ...ties];
  if (bankStale) return [3, 1, 0, ...ties];
  return [noPosition ? 4 : 5, 1, 0, ...ties];
}

function compareRanks(left: readonly number[], right: readonly number[]): number {
  const place = left.findIndex((value, index) => value !== right[index]);
  return place < 0 ? 0 : (left[place] ?? 0) - (right[place] ?? 0);
}
