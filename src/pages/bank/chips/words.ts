/** What a bank's chip says. */

import type { BankConnectionSummary } from '#core/bank/entity';
import { SERVICE_NAME } from '#shared/addresses';
import { parseStamp } from '#shared/stamps';
import { joinPresent } from '#shared/text';
import { momentWords } from '../session-pill/words';
import type { BankChip, BankConnection, ChipAction } from './model';

export const ACTION_WORDS: Record<ChipAction, string> = {
  refresh: 'Refresh',
  authorise: 'Authorise again…',
  connect: 'Connect…',
  'signin-code': 'Sign in with a code…',
  signin: 'Sign in…',
  statement: 'Statement…',
  edit: 'Edit…',
  'forget-login': 'Forget my saved login…',
  disconnect: 'Disconnect…',
  remove: 'Remove…',
};

const STATE_WORDS = { connected: '', signin: 'Not live', setup: 'Not connected', disconnected: 'Disconnected' };

export function toConn(summary: BankConnectionSummary, canAdd: boolean): BankConnection {
  const { mcId, kind, label, primary, state, totals, ledgerAt, lease, ownership, savedLogin } = summary;
  const { source, accounts, cards, transactions } = summary;
  // Adding Revolut makes its record before any key is given. Such a record may go again while nothing has filled it.
  const isUnfilled = source === 'none' && accounts.length + cards.length + transactions === 0 && !ledgerAt;
  // What belongs to the whole company lies with its primary.
  const droppable = canAdd && !primary && kind === 'revolut' && state === 'setup' && isUnfilled;
  return { mcId, kind, label, primary, state, totals, ledgerAt, lease, ownership, savedLogin, droppable };
}

/** The words, followed by the time when it is known. */
export function withAsOf(words: string, stamp: string | null): string {
  const time = parseStamp(stamp);
  return Number.isNaN(time) ? words : `${words} · as of ${momentWords(time)}`;
}

interface ChipFacts {
  ledgerAt: string | null;
  /** The bank did not answer the last live read in time. */
  wasLate: boolean;
  readOnly: boolean;
  supportEmail: string;
}

export interface ChipWords {
  dot: BankChip['dot'];
  dotLabel: string;
  /** Empty when nothing needs saying. */
  state: string;
  offersCode: boolean;
  title: string;
}

export function chipWords(chip: BankChip, { ledgerAt, wasLate, readOnly, supportEmail }: ChipFacts): ChipWords {
  const notLive = chip.state === 'connected' && wasLate;
  const dotLabel = notLive ? 'Not live — the bank did not answer in time; this Mac’s copy is shown' : chip.stateWord;
  const offersCode = chip.codeLogin && chip.state !== 'connected';
  const title = joinPresent([
    chip.name,
    dotLabel,
    chip.viewOnly && withAsOf(readOnly ? 'view only' : `view only · from ${SERVICE_NAME}`, ledgerAt),
    chip.elsewhere && 'connected on another Mac',
    chip.ownershipTag && `${chip.ownershipTag.text} — write to ${supportEmail}`,
  ]);
  return {
    dot: notLive ? 'warn' : chip.dot,
    dotLabel,
    state: chip.viewOnly || offersCode ? '' : STATE_WORDS[notLive ? 'signin' : chip.state],
    offersCode,
    title: `${title} — click to show only this bank`,
  };
}
