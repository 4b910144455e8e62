/** The card with which the chat opens. */
import { isConfigured } from '#core/ai/credentials';
import { mayRead } from '#core/identity/access';
import { withCompany } from '#core/identity/company-context';
import { get } from '#core/store/managed-clients';
import { PROMISE } from '#shared/ask-words';
import { joinWords, plural } from '#shared/text';
import { longMonthText } from '#shared/written-days';
import { listChats } from './chats';
import { type AskCoverage, coverage } from './facts';
import { roleRefusal } from './tools';

/**
 * Taken from what askWelcome returns, so a field added there reaches the type without a second
 * edit.
 */
export type AskWelcome = Awaited<ReturnType<typeof askWelcome>>;

/**
 * Everything from the first separator on is cut, so 'Aurelia · Tolvik · EUR' gives 'Aurelia'. If
 * nothing is left, the legal name is used, then a neutral phrase.
 */
export function companyName(mcId: number): string {
  const client = get(mcId);
  return client?.label.replace(/ · .*$/s, '').trim() || client?.legal_name || 'this company';
}

function coverageSentence(company: string, { lines, from, documents, has }: AskCoverage): string {
  if (lines === 0) {
    return `There are no bank lines for ${company} on this Mac yet — when they arrive, I read every one. ${PROMISE}`;
  }
  // What the company lacks becomes an empty string, which the filter below removes before the
  // words are joined.
  const read = [
    `every one of its ${plural(lines, 'bank line')}${from ? ` since ${longMonthText(from)}` : ''}`,
    documents > 0 ? `its ${plural(documents, 'document')}` : '',
    has.budget ? 'the budget' : '',
    has.payroll ? 'payroll' : '',
    has.vat ? 'VAT' : '',
  ];
  return `I read ${joinWords(read.filter(Boolean))}. ${PROMISE}`;
}

export async function askWelcome(mcId: number) {
  const card = { company: companyName(mcId), ready: withCompany(mcId, isConfigured) };
  // The right is checked before coverage is read, so somebody without it gets zeros and a refusal
  // instead of real counts. Both branches return the same keys, so the card needs no special case.
  if (!mayRead(mcId, 'txn.read')) {
    const has = { budget: false, payroll: false, vat: false };
    return { ...card, lines: 0, since: null, documents: 0, has, sentence: roleRefusal('its transactions'), chats: [] };
  }
  const covered = await coverage(mcId);
  const { lines, from: since, documents, has } = covered;
  return {
    ...card,
    lines,
    since,
    documents,
    has,
    sentence: coverageSentence(card.company, covered),
    chats: listChats(mcId),
  };
}
